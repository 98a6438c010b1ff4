import { expect, test } from 'vitest';
import { bookWith } from '../book/testing';
import { renewSegment } from './renew-segment';

const CARD = '# 锚点卡\n- 版本：3\n\n## 一句话简介\n渡口少年\n\n## 主线节点\n';
const OLD = '# 分段规划 第031-060章\n- 锚点版本：2\n';

test('a plan of an older anchor card is made anew for its own chapters, and kept as a copy', async () => {
  const written: Record<string, string> = {};
  const files: Record<string, string> = {
    '立项规划/锚点卡.md': CARD,
    '立项规划/分段规划/第001-030章.md': '前面的',
    '立项规划/分段规划/第031-060章.md': OLD,
    '正文/第030章.md': '渡口',
    '章节结算/第030章-摘要.md': '# 第 30 章结算',
    // Its chapter was deleted.
    '章节结算/第031章-摘要.md': '# 第 31 章结算',
  };
  const { invoke } = bookWith(files, {
    'file:read': ({ path }: { path: string }) => {
      if (path in files) return { text: files[path] };
      throw Object.assign(new Error('没有'), { code: 'NOT_FOUND' });
    },
    'file:write': ({ path, text }: { path: string; text: string }) => {
      written[path] = text;
      return {};
    },
  });
  const handed: string[] = [];
  const work = {
    invoke,
    hand: (prompt: string) => void handed.push(prompt),
    now: () => new Date(0),
  };
  const copy = await renewSegment(work, 'w', '渡口', '第031-060章.md');
  expect(written).toEqual({ [copy]: OLD });
  expect(handed[0]).toContain('第31–60章');
  expect(handed[0]).toContain('- 锚点版本：3');
  expect(handed[0]).toContain('`立项规划/分段规划/第001-030章.md`：上一段的规划');
  expect(handed[0]).toContain('第030章-摘要.md');
  expect(handed[0]).not.toContain('第031章-摘要.md');
});

import { expect, test } from 'vitest';
import { markOutdatedPending, OUTDATED_PENDING_MESSAGE } from '../../common/chapter-review';
import { parseGrowthLadder } from '../book/growth-ladder';
import { normalizeSettle } from '../book/settlement';
import { parseSettleRaw, settleProblems, settleUnusable } from './settle-result';

const LADDER = parseGrowthLadder('## 力量（P）\n- P1 · 凡人\n- P2 · 炼气\n## 角色\n- 林风 · 定位：主角');
const GOOD = '{"chapter":7,"summary":"雨停了"}';

test('a settlement is read from whatever the assistant wraps it in', () => {
  expect(parseSettleRaw(`好的：\n\`\`\`json\n${GOOD}\n\`\`\`\n完成`, null)).toMatchObject({
    ok: true,
    result: { chapter: 7, summary: '雨停了' },
    dropped: false,
  });
  expect(parseSettleRaw('没有结果', null)).toEqual({ ok: false, error: '不是合法 JSON' });
  expect(parseSettleRaw(markOutdatedPending(GOOD), null)).toEqual({
    ok: false,
    error: OUTDATED_PENDING_MESSAGE,
  });
});

const NOTHING = '结果里没有认出任何结算内容（至少要有 summary 或 hookOps）';
const P9 = '{"growth":{"positions":{"P":"P9"}}}';

test.each([
  [GOOD, null],
  ['{"summary":"写到一', '不是合法 JSON'],
  [P9, NOTHING],
  [markOutdatedPending(GOOD), OUTDATED_PENDING_MESSAGE],
])('%j as a result: %s', (text, error) => expect(settleUnusable(text, LADDER)).toBe(error));

test('what an unattended run must not apply is named', () => {
  const hooks = ['abcdef-1', 'abcdef-2'].map((id) => ({ id, title: id }));
  const result = normalizeSettle({
    chapter: 8,
    summary: ' ',
    hookOps: {
      upsert: [
        { hookId: 'abcdef' },
        { hookTitle: '新的' },
        { hookId: 'x' },
        { hookTitle: 'y' },
        { hookId: 'z' },
      ],
      newHookCandidates: [{ title: ' 新的 ' }],
    },
  });
  expect(settleProblems(result, 9, hooks)).toEqual([
    '结算结果标的是第 8 章，不是第 9 章',
    '结算结果里没有本章摘要（下一章会少这一章的前情）',
    '4 条伏笔操作在台账里对不上：abcdef、x、y 等',
  ]);
  expect(settleProblems(normalizeSettle({ summary: '好' }), 9, hooks)).toEqual([]);
});

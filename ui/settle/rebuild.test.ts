import { expect, test } from 'vitest';
import { parseGrowthLadder } from '../book/growth-ladder';
import type { Invoke } from '../state/request';
import { verifyEvidence } from './evidence';
import { clipChapter, estimateBatches, takeNextBatch } from './rebuild-batch';
import { buildRebuildPrompt, plannedForRebuild } from './rebuild-prompt';
import { parseRebuildResult } from './rebuild-result';
import {
  applyBatch,
  buildReview,
  flip,
  growthReviewRows,
  pendingCountOf,
  toggleGrowth,
} from './rebuild-review';

const LADDER = parseGrowthLadder('## 力量（P）\n- P1 · 凡人\n- P2 · 炼气\n## 角色\n- 林风 · 定位：主角');

async function cut(texts: readonly string[], budget?: number) {
  const read: number[] = [];
  const pending = texts.map((text, at) => ({ ch: at + 1, path: '', name: '', id: '', size: null, text }));
  const { batch, empty } = await takeNextBatch(
    pending,
    async ({ ch, text }) => {
      read.push(ch);
      return text;
    },
    budget,
  );
  return { taken: batch.map(({ ch }) => ch), empty, read: read.length, batch };
}

test('a batch holds as many chapters as fit, and reads no further than it must', async () => {
  const nine = '九'.repeat(9000);
  expect(await cut([nine, nine, nine, nine])).toMatchObject({ taken: [1, 2], read: 3 });
  expect(await cut(Array(12).fill('短'))).toMatchObject({ taken: [1, 2, 3, 4, 5, 6, 7, 8, 9, 10], read: 10 });
  expect(await cut(['\uFEFF \r\n', nine])).toMatchObject({ taken: [2], empty: [1] });
  const { batch, taken } = await cut(['长'.repeat(40_000), '短']);
  expect(taken).toEqual([1, 2]);
  expect(batch[0]).toMatchObject({ truncated: true });
  expect(batch[0]?.text).toHaveLength(40_000);
  expect(clipChapter('长'.repeat(40_000)).sent).toBe(
    `${'长'.repeat(11_200)}\n\n（……本章过长，中间约 24,000 字已省略……）\n\n${'长'.repeat(4800)}`,
  );
  expect(estimateBatches(Array(12).fill({ size: null }), 20_000)).toBe(3);
});

test.each<[quote: string | undefined, state: string]>([
  ['“你来晚了”他说', 'verified'],
  ['你来 晚了!\n他说', 'verified'],
  ['你来早了，他说', 'unverified'],
  ['你来晚', 'unverified'],
  [' ', 'none'],
  [undefined, 'none'],
])('the quote %j is %s', (quote, state) => {
  expect(verifyEvidence(quote, '「你来晚了！」他说。')).toBe(state);
});

test('planned hooks of a batch: those inside first, those without a chapter last', () => {
  const planned = [14, 13, 2, null, 12].map((at) => ({
    id: '',
    title: `${at}`,
    plantedChapter: at,
    dueChapter: null,
    detail: '',
  }));
  const { shown, omitted } = plannedForRebuild(planned, 5, 10);
  expect([shown.map(({ title }) => title), omitted]).toEqual([['12', '2', '13', 'null'], 1]);
});

test('the prompt of a batch shows a form that can be filled, and marks what was cut', () => {
  const chapter = { ch: 3, path: '', name: '第003章.md', text: '', sent: '雨夜', truncated: true };
  const build = (ladder: typeof LADDER) =>
    buildRebuildPrompt({
      chapters: [chapter, { ...chapter, ch: 5, truncated: false }],
      hooks: [],
      canon: [],
      ladder,
      recaps: [{ chapter: 2, text: '# 第 2 章结算\n## 摘要\n他走了。' }],
      resultPath: '导入重建/a.json',
    });
  const prompt = build(LADDER);
  const [, form = ''] = /```json\n([\s\S]*?)\n```/.exec(prompt) ?? [];
  const filled = JSON.parse(form.replace(/"dueChapter": [^",}]+/g, '"dueChapter": 1'));
  expect(filled.chapters).toMatchObject([
    { chapter: 3, hookOps: { upsert: [{}] }, openLoops: [{ evidence: '原文依据' }], growthEvidence: {} },
  ]);
  for (const text of [
    '需要给出的章：第 3、5 章。',
    '### 第 2 章（已结算）\n## 摘要\n他走了。',
    '### 第 3 章（第003章.md，过长已截取头尾）\n雨夜\n\n=====\n\n### 第 5 章（第003章.md）\n雨夜',
    '19. growth.positions',
  ]) {
    expect(prompt).toContain(text);
  }
  expect(build(null)).not.toContain('growth');
});

test('a result is read in every form that an assistant gives it', () => {
  const chapters =
    '[{"chapter":7,"summary":"甲"},{"chapter":7,"summary":"乙"},{"chapter":9},{"chapter":"8"}]';
  for (const raw of [chapters, `{"chapters":${chapters}}`, `写好了\n\`\`\`json\n${chapters}\n\`\`\``]) {
    const { byChapter, missing, extra } = parseRebuildResult(raw, [7, 8]);
    expect([byChapter.get(7)?.summary, missing, extra]).toEqual(['甲', [8], [9]]);
  }
  expect(parseRebuildResult('{"chapter":12}', [12]).missing).toEqual([]);
  expect(() => parseRebuildResult('没有', [1])).toThrow('不是合法 JSON');
});

const TEXT = '林风拾起残卷，卷上只有半行字。他踏入了炼气之境。';
const batch = [11, 12].map((ch) => ({
  ch,
  path: `${ch}.md`,
  name: '',
  text: TEXT,
  sent: '',
  truncated: false,
}));

const RESULT = parseRebuildResult(
  JSON.stringify([
    {
      chapter: 11,
      summary: '拾到残卷',
      hookOps: {
        upsert: [{ hookTitle: '残卷', action: 'advance' }],
        newHookCandidates: [
          { title: '残卷', evidence: '卷上只有半行字' },
          { title: '假的', evidence: '从没写过的一句' },
        ],
      },
      growth: { positions: { P: 'P2' }, resources: { gain: ['残卷'] } },
      growthEvidence: { positions: '他踏入了炼气之境' },
    },
    {
      chapter: 12,
      summary: '',
      hookOps: { upsert: [{ hookTitle: '残卷', action: 'resolve' }] },
      canonUpdates: [{ matchTitle: '炼气', summary: '一境' }],
      growth: { positions: { P: 'P7' } },
      growthEvidence: { positions: '他踏入了炼气之境' },
    },
  ]),
  [11, 12],
);

test('only what the text proves is ticked, and a chapter may build on the one before it', () => {
  const rows = buildReview(batch, RESULT, [], LADDER);
  expect(rows).toMatchObject([
    {
      ev: { news: ['verified', 'unverified'], growth: { positions: 'verified', resources: 'none' } },
      opOk: [false],
      sel: { newIdx: new Set([0]), opIdx: new Set(), growth: { positions: true, resources: false } },
    },
    { opOk: [true], sel: { opIdx: new Set([0]), canonIdx: new Set([0]) }, growthBadId: { positions: true } },
  ]);
  expect(rows.map((row) => growthReviewRows(row).map(({ text, disabled }) => [text, disabled]))).toEqual([
    [
      ['P2', false],
      ['残卷', false],
    ],
    [['P7', true]],
  ]);
  expect(pendingCountOf(rows)).toBe(3);
  flip(rows[0]!, 'newIdx', 1);
  flip(rows[0]!, 'thrillIdx', 0);
  expect(pendingCountOf(rows)).toBe(4);
  toggleGrowth(rows[0]!, 'resources');
  toggleGrowth(rows[1]!, 'positions');
  expect(rows.map(({ sel }) => sel.growth)).toMatchObject([{ resources: true }, { positions: false }]);
  expect(buildReview(batch, RESULT, [], null)[0]).toMatchObject({ result: { growth: null } });
});

test('a second write-back does only what the first one could not', async () => {
  const rows = buildReview(batch, RESULT, [], LADDER);
  const files = new Map<string, string>();
  const asked: string[] = [];
  const answers: Readonly<Record<string, (arg: never) => unknown>> = {
    'hooks:create': ({ title }: { title: string }) => ({ id: `id-${title}`, title }),
    'hooks:list': () => ({ items: [] }),
    'hooks:resolve': ({ id }: { id: string }) => ({ id }),
    'knowledge:entry-create': () => ({ id: 'e1' }),
    'file:read': ({ path }: { path: string }) => {
      if (!files.has(path)) throw Object.assign(new Error('没有'), { code: 'NOT_FOUND' });
      return { text: files.get(path) };
    },
    'file:write': ({ path, text }: { path: string; text: string }) => void files.set(path, text),
  };
  const request = (async (channel: string, arg: never) => {
    asked.push(channel);
    return answers[channel]?.(arg);
  }) as Invoke;
  const hooks: { id: string; title: string }[] = [];
  let base: string | null = null;
  let questions = 0;
  const apply = () =>
    applyBatch(rows, {
      request,
      workspaceId: 'w',
      hooks,
      canonBase: null,
      canonEntries: [],
      growthLadder: LADDER,
      ensureCanon: async () => {
        questions += 1;
        return base;
      },
    });

  expect(await apply()).toEqual({
    tally: { created: 1, resolved: 1, advanced: 0, canon: 0, failed: 1 },
    settled: [11],
    canonBase: null,
  });
  expect(files.get('章节结算/第011章-摘要.md')).toContain('## 成长\n- 位置：P2 炼气');
  expect(pendingCountOf(rows)).toBe(1);

  asked.length = 0;
  base = 'canon';
  expect(await apply()).toMatchObject({ tally: { created: 0, resolved: 0, canon: 1, failed: 0 } });
  expect(asked.filter((channel) => channel.startsWith('hooks:'))).toEqual([]);
  expect([pendingCountOf(rows), questions]).toEqual([0, 2]);
});

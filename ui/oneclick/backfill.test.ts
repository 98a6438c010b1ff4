import { expect, test } from 'vitest';
import { fileToWrite } from '../../stand-ins/service/gateway/sample-model';
import { parseGrowthLadder } from '../book/growth-ladder';
import { ANCHOR_PATH, LADDER_PATH } from '../book/layout';
import { collectBackfillRows, parseGrowthBackfill, verifyBackfill } from './backfill';
import {
  buildAnchorBackfillPrompt,
  buildGrowthBackfillPrompt,
  buildLadderBackfillPrompt,
} from './backfill-prompts';

const LADDER_TEXT = '## 力量（P）\n- P1 · 凡人\n- P2 · 炼气\n## 角色\n- 林风 · 定位：主角';
const LADDER = parseGrowthLadder(LADDER_TEXT)!;
const TEXT = '他踏入了炼气之境，怀里多了一枚玉佩。';

const QUOTE = '他踏入了炼气之境';
const entry = (chapter: number, growth: object, evidence: object) => ({ chapter, growth, evidence });

test('only growth that the chapter proves is kept, and the rest says why it went', () => {
  const raw = JSON.stringify({
    chapters: [
      entry(1, { positions: { P: 'P2' } }, { positions: QUOTE.slice(0, 7) }),
      entry(
        2,
        {
          positions: { P: 'P2' },
          breakthrough: { from: 'P2', to: 'P3', foreshadowed: true },
          resources: { gain: ['玉佩'] },
        },
        { positions: QUOTE, breakthrough: QUOTE },
      ),
      entry(3, {}, {}),
      entry(9, { positions: { P: 'P2' } }, {}),
    ],
  });
  const expected = [1, 2, 3, 4];
  const texts = new Map(expected.map((ch) => [ch, TEXT]));
  const { rows, dropped } = verifyBackfill(parseGrowthBackfill(raw, expected), texts, LADDER);
  expect(rows).toMatchObject([
    { ch: 2, facts: { positions: { P: 'P2' }, breakthrough: null, resources: { gain: [] } } },
  ]);
  expect(dropped.map(({ ch, part, reason }) => [ch, part, reason])).toEqual([
    [1, 'positions', '依据对不上'],
    [2, 'breakthrough', '阶段编号不在阶梯里'],
    [2, 'resources', '没给依据'],
    [3, 'chapter', '没给依据'],
    [4, 'chapter', '结果里没有这章'],
    [9, 'chapter', '结果里没有这章'],
  ]);
  expect(parseGrowthBackfill('读不出来', [1])).toMatchObject({ missing: [1], extra: [] });
});

test('a run gives one row for each chapter, from the job that came first', async () => {
  const result = (stage: string) =>
    JSON.stringify([30, 31].map((ch) => entry(ch, { positions: { P: stage } }, { positions: QUOTE })));
  const files: Record<string, string> = {
    [LADDER_PATH]: LADDER_TEXT,
    a: result('P1'),
    b: result('P2'),
    '30.md': TEXT,
    '31.md': TEXT,
  };
  const job = (resultPath: string, chapters: number[], status = 'done') => ({
    kind: 'growth-batch',
    status,
    resultPath,
    chapters,
  });
  const run = {
    jobs: [job('a', [31], 'skipped'), job('b', [30, 31]), job('gone', [30]), job('a', [30], 'pending')],
    backfill: { targets: [30, 31].map((ch) => ({ ch, bodyPath: `${ch}.md` })) },
  };
  const read = async (_workspaceId: string, path: string) => files[path] ?? null;
  const { rows } = await collectBackfillRows('w', run, { read });
  expect(rows.map(({ ch, facts }) => [ch, facts.positions.P])).toEqual([
    [30, 'P2'],
    [31, 'P1'],
  ]);
  files[LADDER_PATH] = LADDER_TEXT.replace('主角', '配角');
  expect(await collectBackfillRows('w', run, { read })).toEqual({ rows: [], dropped: [] });
});

test('each prompt names the one file that the assistant is to write', () => {
  const book = {
    title: '夜雨',
    today: '2026-01-02',
    summaryPaths: ['章节结算/第001章-摘要.md'],
    tailPaths: [],
  };
  const anchor = buildAnchorBackfillPrompt({ ...book, synopsis: '' });
  expect(anchor).toContain('待作者确认：简介由助手归纳');
  expect(anchor).toContain(`写入 \`${ANCHOR_PATH}\`，仅缺失时创建）\n# 锚点卡\n- 版本：1\n`);
  expect(anchor).toContain('\n\n## 修订记录\n- 2026-01-02 · ');
  expect(anchor).toContain('计划章数未提供，');
  const ladder = buildLadderBackfillPrompt({
    ...book,
    presetId: null,
    anchor: null,
    latest: 87,
    exists: false,
    genre: null,
    targetChapters: 200,
  });
  expect(ladder).toContain('把第 001–第 87 章按实际剧情分成连续阶段');
  expect(ladder).toContain('不超过计划章数（全书计划 200 章）。');
  const growth = buildGrowthBackfillPrompt({
    title: '夜雨',
    ladder: LADDER,
    protagonist: '林风',
    resultPath: '导入重建/成长.json',
    chapters: [{ ch: 3, path: '正文/第003章.md' }],
  });
  expect([anchor, ladder, growth].map(fileToWrite)).toEqual([ANCHOR_PATH, LADDER_PATH, '导入重建/成长.json']);
});

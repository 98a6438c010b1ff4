import { expect, test } from 'vitest';
import { parseAnchorCard } from './anchor-card';
import type { ChapterMood, Level } from './ledgers';
import { buildMainLine, buildPlaces, buildTracks } from './story-tracks';
import { buildRows, buildTension, digestSummary, tensionScore } from './storyline';

const summary = (...sections: string[]) =>
  digestSummary(['# 第 1 章结算', '- 结算时间： 2026-01-02 ', ...sections].join('\n'));

test('a digest holds the first paragraph of the summary and what the ledgers recorded', () => {
  const digest = summary(
    '## 摘要',
    '',
    '林舟入宗，',
    '得残卷。',
    '',
    '第二段',
    '## 爽点',
    '- 【打脸·中】亮剑',
    '- 【夺宝·小】残卷',
  );
  expect(digest).toMatchObject({ summary: '林舟入宗， 得残卷。', settledAt: '2026-01-02', thrill: 2 });
  expect(digestSummary('## 摘要\n## 爽点')).toMatchObject({ summary: '', settledAt: '', thrill: 0 });
});

test.each([
  ['缓', 1, 0, 2],
  ['压', 2, 1, 7],
  ['紧', 3, 3, 10],
  [null, 1, 1, 3.5],
  [null, 1, 0, null],
] as const)('tension of %s at level %i with thrill %i', (tone, level, thrill, score) => {
  const mood: ChapterMood | null = tone && { tone, level: level as Level, note: '' };
  expect(tensionScore(mood, thrill)).toBe(score);
});

test('one row for every chapter file, with what is known of the chapter', () => {
  const file = (ch: number, name: string, size: number | null) => ({
    id: name,
    path: name,
    name,
    ch,
    size,
    dir: '',
  });
  const digests = new Map([
    [2, summary('## 本章推进', '- 主线：推进｜节点：N1', '## 情绪', '- 【扬·中】喜')],
  ]);
  const rows = buildRows({
    chapters: [file(2, '第002章_雨夜.md', 10), file(2, '第002章 旧.md', null), file(1, '第001章.md', 6)],
    settled: new Set([2]),
    audited: new Set([1, 2]),
    pending: new Set([1, 2]),
    digests,
  });
  expect(rows.map(({ ch, title, words, state, pending }) => [ch, title, words, state, pending])).toEqual([
    [1, '', 2, 'audited', true],
    [2, '雨夜', 3, 'settled', false],
    [2, '旧', 0, 'settled', false],
  ]);
  expect(rows[1]).toMatchObject({ advance: 'main', node: 'N1', tension: 5.5 });
  expect(buildTension(rows, digests)).toEqual([{ ch: 2, score: 5.5, tone: '扬', level: 2, thrill: 0 }]);
});

const CARDS = [
  { name: '苏瑶', aliases: [] },
  { name: '林舟', aliases: ['小舟'] },
];
const STORY = new Map([
  [3, summary('## 人物状态', '- 林舟｜位置：后山 。', '- 路人｜位置：后山')],
  [1, summary('## 人物状态', '- 小舟｜位置：后山｜目标：活下去', '- 路人｜状态：受伤')],
  [2, summary('## 人物状态', '- 林舟｜状态：昏迷', '- 苏瑶｜位置：大殿')],
]);

test('characters are followed under the name on their card', () => {
  const tracks = buildTracks(STORY, CARDS);
  expect(tracks.map(({ name, appearances }) => [name, appearances])).toEqual([
    ['苏瑶', [2]],
    ['林舟', [1, 2, 3]],
    ['路人', [1, 3]],
  ]);
  expect(tracks[1]!.latest).toMatchObject({ chapter: 3, condition: '昏迷', goal: '活下去', knows: '' });
});

test('a place is the same place however it is punctuated', () => {
  expect(buildPlaces(STORY, CARDS)).toEqual([
    { name: '后山', first: 1, last: 3, chapters: [1, 3], who: ['林舟', '路人'] },
    { name: '大殿', first: 2, last: 2, chapters: [2], who: ['苏瑶'] },
  ]);
});

test.each([
  ['第10-19章', 14, 50],
  ['第10-19章', 30, 99],
  ['第10-19章', 3, 0],
  ['待定', 14, 0],
])('the open node of %s at chapter %i', (range, chapter, pct) => {
  const card = parseAnchorCard(
    `## 主线节点\n- [x] N1 · 待定 · 入宗\n- [ ] N2 · ${range} · 夺丹\n- [ ] N3 · 待定 · 下山`,
  );
  const line = buildMainLine(card, new Map(), chapter)!;
  expect(line.nodes.map((node) => [node.state, node.pct])).toEqual([
    ['done', 100],
    ['current', pct],
    ['todo', 0],
  ]);
  expect([line.done, line.total]).toEqual([1, 3]);
});

import { expect, test } from 'vitest';
import { radarResultPath } from '../book/layout';
import { DEFAULT_RADAR_INPUT, daysSinceLast, radarDateOf, radarFiles, seedFromCandidate } from './radar';
import { buildRadarPrompt } from './radar-prompt';
import { normalizeRadar, radarProblems } from './radar-result';

const DAY = '2026-03-01';
const promptFor = (input: object) =>
  buildRadarPrompt({ ...DEFAULT_RADAR_INPUT, ...input }, '选题雷达/x-雷达.json', DAY);

test.each([
  [0, 5],
  [Number.NaN, 5],
  [1, 3],
  [2.5, 3],
  [7, 7],
  [9, 8],
])('a count of %d asks for %i topics', (count, topics) => {
  expect(promptFor({ count })).toContain(`**${topics} 个原创选题方向**`);
});

test('the prompt says what the author wants, and only that', () => {
  const bare = promptFor({ material: ' \n' });
  expect(bare).toContain('## 作者的偏好\n（作者没填偏好');
  expect(bare).toContain('可能为空）\n（没有）');
  expect(bare).toContain('"usedWeb": false');
  const full = promptFor({
    platform: '起点中文网',
    avoid: ' 后宫 ',
    allowWeb: true,
    material: '榜'.repeat(12_001),
  });
  expect(full).toContain('## 作者的偏好\n- 目标平台：起点中文网\n- 红线（不想写 / 不能写）：后宫\n\n');
  expect(full).toContain(`${'榜'.repeat(12_000)}\n（……材料过长，已截取前 12000 字……）`);
  expect(full).toContain('"usedWeb": "true 或 false（如实）"');
});

const radar = (value: object) => normalizeRadar({ honesty: ['只看了材料'], ...value });
const topic = { logline: 'a', hook: 'b', risks: ['c'], differentiator: 'd' };
const signal = { trend: 't', source: '推断', confidence: '低' };

test('an answer of any shape is read, and what is empty falls away', () => {
  for (const value of ['x', [], null]) {
    expect(normalizeRadar(value)).toMatchObject({ signals: [], candidates: [], scope: { usedWeb: null } });
  }
  const { signals, candidates } = normalizeRadar({
    signals: [{ trend: 3 }, { trend: ' ' }, 'x'],
    candidates: [
      { title: ' 《甲》 ', comps: [{ why: 'y' }, { kind: 'k' }], risks: ['', 'r'] },
      { hook: 'h' },
    ],
  });
  expect(signals.map(({ trend }) => trend)).toEqual(['3']);
  expect(candidates).toMatchObject([{ title: '甲', comps: [{ kind: 'k', why: '' }], risks: ['r'] }]);
});

test.each([
  ['nothing at all', {}, false, ['没有任何候选选题', /^没有任何趋势依据/]],
  ['too few', { candidates: [topic], signals: [signal] }, false, [/^只有 1 个候选/]],
  [
    'the web, they say',
    { candidates: [topic, topic, topic], signals: [signal], scope: { usedWeb: true } },
    true,
    [/^结果声称联网检索过/],
  ],
  [
    'honestly without the web',
    { candidates: [topic, topic, topic], signals: [signal], scope: { usedWeb: false } },
    true,
    [/^你开了联网/],
  ],
  [
    'sure without a source',
    { candidates: [topic, topic, topic], signals: [{ trend: 't', confidence: '高' }], honesty: [] },
    false,
    [/^有 1 条趋势标了「高」把握/, '有 1 条趋势没有写来源', /^没有写调研边界/],
  ],
  [
    'a sound result',
    {
      candidates: [topic, topic, topic],
      signals: [{ trend: 't', source: '见 HTTPS://a.cn/1', confidence: '高' }],
      scope: { usedWeb: true },
    },
    true,
    [],
  ],
])('honesty: %s', (_, value, askedWeb, expected) => {
  const { overall } = radarProblems(radar(value), askedWeb);
  expect(overall).toEqual(
    expected.map((one) => (typeof one === 'string' ? one : expect.stringMatching(one))),
  );
});

test('every later namesake points to the first one', () => {
  const named = { ...topic, title: '甲' };
  const { byCandidate } = radarProblems(radar({ candidates: [{ title: '乙' }, named, named, named] }));
  expect([...byCandidate]).toEqual([
    [0, ['缺一句话卖点', '缺开篇钩子', '没写风险', '没写差异点']],
    [2, ['与第 2 个候选同名']],
    [3, ['与第 2 个候选同名']],
  ]);
});

test('a candidate becomes a topic for the planning', () => {
  const [candidate] = radar({
    candidates: [{ ...topic, title: '长'.repeat(50), risks: ['c', 'e'] }],
  }).candidates;
  expect(seedFromCandidate(candidate!)).toEqual({
    title: '长'.repeat(40),
    hint: '一句话卖点：a｜开篇钩子：b｜差异点：d｜要规避的风险：c；e',
  });
});

test('results are dated by their names', () => {
  const at = new Date(2026, 1, 3, 4, 5, 6, 7);
  expect(radarDateOf(radarResultPath(at))).toEqual(at);
  expect(radarDateOf('20260203-0405-雷达.json')).toEqual(new Date(2026, 1, 3, 4, 5));
  for (const wrong of ['20260230-0405', '20260203-2405', '20261303-0405', '20260203-0460', 'x']) {
    expect(radarDateOf(`${wrong}-雷达.json`)).toBeNull();
  }
  const names = ['x-雷达.json', '20260101-0000-雷达.json', '20260120-0000-雷达.json'];
  expect(daysSinceLast(names, new Date(2026, 1, 2, 23).getTime())).toBe(13);
  expect(daysSinceLast(names, new Date(2026, 0, 1).getTime())).toBe(0);
  expect(daysSinceLast(['x'])).toBeNull();
});

test('the history holds results alone, the newest first', () => {
  const file = (path: string) => ({ type: 'file', path, name: path.slice(path.lastIndexOf('/') + 1) });
  const folder = (path: string, ...children: object[]) => ({ type: 'dir', path, name: path, children });
  const tree = [
    folder(
      '选题雷达',
      file('选题雷达/20260101-0000-雷达.json'),
      file('选题雷达/说明.md'),
      folder('选题雷达/旧', file('选题雷达/旧/20260201-000000000-雷达.json')),
    ),
    file('20260301-0000-雷达.json'),
  ];
  expect(radarFiles(tree as never).map(({ name }) => name)).toEqual([
    '20260201-000000000-雷达.json',
    '20260101-0000-雷达.json',
  ]);
});

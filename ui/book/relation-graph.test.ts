import { expect, test } from 'vitest';
import type { CharacterCard, Tier } from './characters';
import { layoutEdgeLabels } from './edge-labels';
import { parseGrowthLadder } from './growth-ladder';
import type { CharacterState } from './ledgers';
import { layoutGraph } from './relation-graph';
import { filterEdges, ladderEdges, mergeEdges, neighbors, type RelationEdge, settleEdges } from './relations';

const card = (name: string, tier: Tier = 'support', aliases: string[] = []) =>
  ({ name, tier, aliases }) as unknown as CharacterCard;

const CARDS = [
  card('林风', 'lead', ['小风', '风']),
  card('苏雪', 'major'),
  card('苏雪儿'),
  card('魔尊', 'villain'),
];

const linksOf = (...links: string[]) =>
  parseGrowthLadder(['## 人际关系', ...links.map((link) => `- ${link}`)].join('\n'))!.relations.links;

const told = (name: string, relation: string) => ({
  facts: { characters: [{ name, relation } as CharacterState] },
});

test('planned relations name two characters', () => {
  const { edges, skipped } = ladderEdges(
    linksOf(
      '小风 ↔ 苏雪 · 类型：同门师姐弟关系很好 · 起点：陌生 · 走向：相知',
      '林风——魔尊',
      '林风',
      '林风-小风',
      '林风↔人物',
    ),
    CARDS,
  );
  expect(edges.map(({ a, b, label, plan }) => [a, b, label, plan])).toEqual([
    ['林风', '苏雪', '同门师姐弟关系…', '陌生 → 相知'],
    ['林风', '魔尊', '关系', ''],
  ]);
  expect(skipped).toBe(3);
});

test.each([
  ['林风', '与苏雪结盟。', [['林风', '苏雪', '结盟']]],
  ['苏雪', '小风', [['苏雪', '林风', '有交集']]],
  ['苏雪', '风中独行', []],
  ['路人（甲）', '被魔尊收服', [['路人', '魔尊', '收服']]],
  // The longer name is another character.
  ['林风', '救下苏雪儿', [['林风', '苏雪儿', '救下']]],
])('%s: %s', (name, relation, expected) => {
  const edges = settleEdges(new Map([[3, told(name, relation)]]), CARDS);
  expect(edges.map(({ a, b, label }) => [a, b, label])).toEqual(expected);
});

test('the latest chapter words a relation, the ladder keeps its plan', () => {
  const settled = settleEdges(
    new Map([
      [7, told('苏雪', '与林风决裂')],
      [3, told('林风', '与苏雪结盟')],
    ]),
    CARDS,
  );
  const planned = ladderEdges(linksOf('林风↔苏雪 · 起点：陌生', '魔尊↔苏雪'), CARDS).edges;
  const merged = mergeEdges(planned, settled);
  expect(merged).toEqual([
    { a: '林风', b: '苏雪', label: '决裂', source: 'both', chapter: 7, note: '与林风决裂', plan: '陌生' },
    { a: '魔尊', b: '苏雪', label: '关系', source: 'ladder', chapter: null, note: '', plan: '' },
  ]);
  expect(filterEdges(merged, CARDS, 'settle')).toHaveLength(1);
  expect(filterEdges(merged, CARDS, 'main')).toHaveLength(2);
  expect(filterEdges(merged, CARDS.slice(0, 2), 'main')).toHaveLength(1);
  expect(neighbors(merged, '苏雪')).toEqual(new Set(['林风', '魔尊']));
});

const edge = (a: string, b: string, label = '同门'): RelationEdge => ({
  a,
  b,
  label,
  source: 'ladder',
  chapter: null,
  note: '',
  plan: '',
});

const placesOf = (...edges: RelationEdge[]) =>
  Object.fromEntries(layoutGraph(CARDS, edges).nodes.map(({ name, x, y }) => [name, [x, y]]));

test('rings around the lead, the next ring for the next group that has members', () => {
  expect(placesOf(edge('林风', '魔尊'), edge('林风', '路人'))).toEqual({
    林风: [320, 280],
    魔尊: [320, 120],
    路人: [320, 30],
  });
  expect(placesOf(edge('林风', '路人'))).toEqual({ 林风: [320, 280], 路人: [320, 120] });
  const leads = layoutGraph([card('甲', 'lead'), card('乙', 'lead')], [edge('甲', '乙')]).nodes;
  expect(leads.map(({ x, y }) => [x, y]).sort()).toEqual([
    [320, 220],
    [320, 340],
  ]);
  expect(layoutGraph(CARDS, [])).toEqual({ width: 640, height: 560, nodes: [], edges: [], hidden: 0 });
});

test('thirty characters are drawn, and every label keeps clear of the canvas border', () => {
  const edges = Array.from({ length: 40 }, (_, at) => edge('林风', `路人${at}`));
  const graph = layoutGraph(CARDS, edges);
  expect([graph.nodes.length, graph.edges.length, graph.hidden]).toEqual([30, 29, 11]);
  expect(graph.nodes[0]).toMatchObject({ name: '林风', known: true, degree: 40, r: 22 });
  for (const { x, y } of layoutEdgeLabels(graph)) {
    expect(x).toBeGreaterThanOrEqual(4 + 15);
    expect(x).toBeLessThanOrEqual(636 - 15);
    expect(y).toBeGreaterThanOrEqual(18);
  }
});

test('labels of lines that cross avoid each other, and one without room stays on its line', () => {
  const drawn = (label: string, x1: number, y1: number, x2: number, y2: number) => ({
    ...edge('a', 'b', label),
    x1,
    y1,
    x2,
    y2,
  });
  const graph = { width: 640, height: 560, nodes: [], hidden: 0 };
  const [first, second, wide] = layoutEdgeLabels({
    ...graph,
    edges: [
      drawn('同门', 100, 300, 500, 300),
      drawn('宿敌', 300, 100, 300, 500),
      drawn('长'.repeat(60), 0, 0, 100, 0),
    ],
  });
  expect(first).toEqual({ x: 300, y: 295 });
  expect(Math.abs(second!.x - 300) >= 30 || Math.abs(second!.y - 295) >= 20).toBe(true);
  expect(wide).toEqual({ x: 50, y: -5 });
});

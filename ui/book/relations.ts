/** Who has to do with whom: as the growth ladder plans it and as settled chapters tell it. */

import { type CharacterCard, cardName, type Tier } from './characters';
import type { LadderRecord } from './growth-ladder';
import { type SummaryFacts, shortLine } from './ledgers';

type Cards = readonly Pick<CharacterCard, 'name' | 'aliases'>[];

export interface RelationEdge {
  readonly a: string;
  readonly b: string;
  readonly label: string;
  /** Planned on the growth ladder, told by a settlement, or both. */
  readonly source: 'ladder' | 'settle' | 'both';
  /** The chapter that tells it. */
  readonly chapter: number | null;
  /** How the settlement words it. */
  readonly note: string;
  /** Where the ladder has it begin and go. */
  readonly plan: string;
}

const LABEL_MAX = 8;
const NOTE_MAX = 60;

const compareNames = new Intl.Collator('zh-CN').compare;
const inOrder = (a: string, b: string) => [a, b].sort(compareNames) as [string, string];
const pairKey = ({ a, b }: RelationEdge) => inOrder(a, b).join('|');

/** From every name of a character to the one on its card. */
function nameIndex(cards: Cards): Map<string, string> {
  const index = new Map<string, string>();
  for (const { name, aliases } of cards) {
    for (const each of [name, ...aliases.filter((alias) => alias.length >= 2)]) {
      if (!index.has(each)) index.set(each, name);
    }
  }
  return index;
}

/** The names in "林风 ↔ 苏雪"; null when the text does not name two. */
function splitPair(text: string): [string, string] | null {
  const separator = /\s*(?:↔|⇄|<->|<—>|——|—|－|-)\s*/.exec(text);
  if (!separator) return null;
  const a = cardName(text.slice(0, separator.index));
  const b = cardName(text.slice(separator.index + separator[0].length));
  return a && b ? [a, b] : null;
}

interface LadderEdges {
  readonly edges: readonly RelationEdge[];
  /** Records that do not name two characters. */
  readonly skipped: number;
}

export function ladderEdges(links: readonly LadderRecord[], cards: Cards): LadderEdges {
  const index = nameIndex(cards);
  const edges = links.flatMap(({ name, fields }): RelationEdge[] => {
    const [a, b] = (splitPair(name) ?? []).map((each) => index.get(each) ?? each);
    if (!a || !b || a === b) return [];
    const { 类型, 关系, 起点, 走向 } = fields;
    const plan = [起点, 走向].filter(Boolean).join(' → ');
    return [
      {
        a,
        b,
        label: shortLine(类型 || 关系 || '关系', LABEL_MAX),
        source: 'ladder',
        chapter: null,
        note: '',
        plan: shortLine(plan, NOTE_MAX),
      },
    ];
  });
  return { edges, skipped: links.length - edges.length };
}

/** The names that a text holds, and the text without them. */
function takeNames(text: string, longestFirst: readonly string[]) {
  const found: string[] = [];
  let rest = text;
  for (const name of longestFirst) {
    if (!rest.includes(name)) continue;
    found.push(name);
    // The gap stays: what stood on both sides of a name is no name.
    rest = rest.replaceAll(name, '\n');
  }
  return { found, rest: rest.replaceAll('\n', '') };
}

const labelOf = (rest: string) =>
  shortLine(rest.replace(/^[与和跟对向被同把给]+/, '').replace(/[。！？；;，,、]+$/, ''), LABEL_MAX) ||
  '有交集';

/** What the settled chapters tell; of one pair the latest. */
export function settleEdges(
  digests: ReadonlyMap<number, { readonly facts: Pick<SummaryFacts, 'characters'> }>,
  cards: Cards,
): RelationEdge[] {
  const index = nameIndex(cards);
  const names = [...index.keys()].sort((a, b) => b.length - a.length);
  const edges = new Map<string, RelationEdge>();
  for (const [chapter, { facts }] of [...digests].sort(([a], [b]) => a - b)) {
    for (const { name, relation } of facts.characters) {
      const a = index.get(name) ?? (cardName(name) || name);
      const { found, rest } = takeNames(relation, names);
      for (const b of found.map((each) => index.get(each)!)) {
        if (a === b) continue;
        const note = shortLine(relation, NOTE_MAX);
        const edge: RelationEdge = { a, b, label: labelOf(rest), source: 'settle', chapter, note, plan: '' };
        edges.set(pairKey(edge), edge);
      }
    }
  }
  return [...edges.values()];
}

/** One edge for each pair, by name. */
export function mergeEdges(
  ladder: readonly RelationEdge[],
  settled: readonly RelationEdge[],
): RelationEdge[] {
  const merged = new Map(ladder.map((edge) => [pairKey(edge), edge]));
  for (const edge of settled) {
    const planned = merged.get(pairKey(edge));
    merged.set(pairKey(edge), planned ? { ...edge, source: 'both', plan: planned.plan } : edge);
  }
  return [...merged.values()]
    .map((edge) => {
      const [a, b] = inOrder(edge.a, edge.b);
      return { ...edge, a, b };
    })
    .sort((x, y) => compareNames(x.a, y.a) || compareNames(x.b, y.b));
}

export type EdgeFilter = 'all' | 'settle' | 'main';

/** The tier of a name; without a card it is a supporting character's. */
export const tierByName = (cards: readonly Pick<CharacterCard, 'name' | 'tier'>[]) => {
  const tiers = new Map(cards.map(({ name, tier }) => [name, tier]));
  return (name: string): Tier => tiers.get(name) ?? 'support';
};

export function filterEdges<Edge extends RelationEdge>(
  edges: readonly Edge[],
  cards: readonly Pick<CharacterCard, 'name' | 'tier'>[],
  mode: EdgeFilter,
): Edge[] {
  if (mode === 'all') return [...edges];
  if (mode === 'settle') return edges.filter(({ source }) => source !== 'ladder');
  const tierOf = tierByName(cards);
  const isMain = (name: string) => ['lead', 'major', 'villain'].includes(tierOf(name));
  return edges.filter(({ a, b }) => isMain(a) && isMain(b));
}

/** Everyone who shares an edge with a name. */
export const neighbors = (edges: readonly Pick<RelationEdge, 'a' | 'b'>[], name: string): Set<string> =>
  new Set(edges.flatMap(({ a, b }) => (a === name ? [b] : b === name ? [a] : [])));

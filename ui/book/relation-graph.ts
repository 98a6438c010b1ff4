/** The characters of a book on rings around its lead, with their relations as lines. */

import { type CharacterCard, TIER_ORDER, type Tier } from './characters';
import { type RelationEdge, tierByName } from './relations';

const GRAPH_W = 640;
const GRAPH_H = 560;
export const MAX_NODES = 30;

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface RelationNode extends Point {
  readonly name: string;
  readonly tier: Tier;
  /** The name has a card. */
  readonly known: boolean;
  readonly r: number;
  /** How many relations it has. */
  readonly degree: number;
}

/** From `a` at (x1, y1) to `b` at (x2, y2). */
export interface DrawnEdge extends RelationEdge {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

export interface RelationGraph {
  readonly width: number;
  readonly height: number;
  readonly nodes: readonly RelationNode[];
  readonly edges: readonly DrawnEdge[];
  /** Characters that found no room. */
  readonly hidden: number;
}

const RINGS = [160, 250] as const;
/** The ring of several leads. */
const LEAD_RING = 60;

const NODE_RADIUS: Readonly<Record<Tier, number>> = {
  lead: 22,
  major: 16,
  villain: 16,
  support: 12,
  group: 12,
};

// Never -0, which would be another number in the phone's file.
const toTenth = (value: number) => Math.round(value * 10) / 10 + 0;

/** The first at the top, the others clockwise. */
function placeOnRing(names: readonly string[], radius: number): [string, Point][] {
  return names.map((name, index) => {
    const angle = -Math.PI / 2 + (index * 2 * Math.PI) / names.length;
    const x = toTenth(GRAPH_W / 2 + radius * Math.cos(angle));
    return [name, { x, y: toTenth(GRAPH_H / 2 + radius * Math.sin(angle)) }];
  });
}

export function layoutGraph(
  cards: readonly Pick<CharacterCard, 'name' | 'tier'>[],
  edges: readonly RelationEdge[],
): RelationGraph {
  const degrees = new Map<string, number>();
  for (const name of edges.flatMap(({ a, b }) => [a, b])) degrees.set(name, (degrees.get(name) ?? 0) + 1);

  const tierOf = tierByName(cards);
  const collator = new Intl.Collator('zh-CN');
  const rank = (name: string) => TIER_ORDER.indexOf(tierOf(name));
  const byTier = (a: string, b: string) => rank(a) - rank(b);
  const byDegree = (a: string, b: string) => degrees.get(b)! - degrees.get(a)!;
  const isLead = (name: string) => tierOf(name) === 'lead';
  const ranked = [...degrees.keys()].sort(
    (a, b) =>
      Number(isLead(b)) - Number(isLead(a)) || byDegree(a, b) || byTier(a, b) || collator.compare(a, b),
  );
  const shown = ranked.slice(0, MAX_NODES);

  const ringOf = (...tiers: readonly Tier[]) =>
    shown
      .filter((name) => tiers.includes(tierOf(name)))
      .sort((a, b) => byTier(a, b) || byDegree(a, b) || collator.compare(a, b));
  const leads = ringOf('lead');
  const others = [ringOf('major', 'villain'), ringOf('support', 'group')].filter(({ length }) => length > 0);
  const places = new Map([
    ...placeOnRing(leads, leads.length > 1 ? LEAD_RING : 0),
    ...others.flatMap((names, index) => placeOnRing(names, RINGS[index]!)),
  ]);

  const known = new Set(cards.map(({ name }) => name));
  return {
    width: GRAPH_W,
    height: GRAPH_H,
    nodes: shown.map((name) => ({
      name,
      tier: tierOf(name),
      known: known.has(name),
      ...places.get(name)!,
      r: NODE_RADIUS[tierOf(name)],
      degree: degrees.get(name)!,
    })),
    edges: edges.flatMap((edge) => {
      const [from, to] = [places.get(edge.a), places.get(edge.b)];
      return from && to ? [{ ...edge, x1: from.x, y1: from.y, x2: to.x, y2: to.y }] : [];
    }),
    hidden: ranked.length - shown.length,
  };
}

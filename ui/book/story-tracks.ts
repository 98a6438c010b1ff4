/** Where the characters of a book go, and how far its main line has come. */

import { type AnchorCard, type AnchorNode, currentNode } from './anchor-card';
import type { CharacterCard } from './characters';
import type { Advance, CharacterState } from './ledgers';
import { byChapter, type Digests } from './storyline';

type Cards = readonly Pick<CharacterCard, 'name' | 'aliases'>[];

/** The name on a character's card, whichever of the names was recorded. */
const normalizedName = (name: string, cards: Cards): string =>
  cards.find((card) => card.name === name || card.aliases.includes(name))?.name ?? name;

/** The states of all chapters in order, under the names of the cards. */
const statesOf = (digests: Digests, cards: Cards) =>
  byChapter(digests).flatMap(([chapter, { facts }]) =>
    facts.characters.map((state) => ({ ...state, chapter, name: normalizedName(state.name, cards) })),
  );

export interface CharacterTrack {
  readonly name: string;
  readonly appearances: readonly number[];
  /** What was last recorded, each field for itself. */
  readonly latest: Omit<CharacterState, 'name'> & { readonly chapter: number };
  /** Every change of place. */
  readonly route: readonly { readonly chapter: number; readonly location: string }[];
}

export function buildTracks(digests: Digests, cards: Cards): CharacterTrack[] {
  const tracks = new Map<string, CharacterTrack>();
  for (const { name, chapter, ...state } of statesOf(digests, cards)) {
    const { appearances = [], latest, route = [] } = tracks.get(name) ?? {};
    const { location } = state;
    const hasMoved = location !== '' && location !== route.at(-1)?.location;
    tracks.set(name, {
      name,
      appearances: appearances.at(-1) === chapter ? appearances : [...appearances, chapter],
      latest: {
        chapter,
        location: location || latest?.location || '',
        condition: state.condition || latest?.condition || '',
        goal: state.goal || latest?.goal || '',
        knows: state.knows || latest?.knows || '',
        relation: state.relation || latest?.relation || '',
      },
      route: hasMoved ? [...route, { chapter, location }] : route,
    });
  }
  const withCard = cards.flatMap(({ name }) => tracks.get(name) ?? []);
  return [...new Set([...withCard, ...tracks.values()])];
}

export interface PlaceRow {
  readonly name: string;
  readonly first: number;
  readonly last: number;
  readonly chapters: readonly number[];
  readonly who: readonly string[];
}

const PLACES_MAX = 50;

/** A place however it was punctuated. */
const placeName = (location: string) =>
  location
    .replace(/\s+/g, ' ')
    .replace(/[。，、；;,.\s]+$/, '')
    .trim();

/** The places of the story, those of the most chapters first. */
export function buildPlaces(digests: Digests, cards: Cards): PlaceRow[] {
  const places = new Map<string, { readonly chapters: Set<number>; readonly who: Set<string> }>();
  for (const { name, chapter, location } of statesOf(digests, cards)) {
    const place = placeName(location);
    if (place === '') continue;
    const { chapters, who } = places.get(place) ?? { chapters: new Set(), who: new Set() };
    places.set(place, { chapters: chapters.add(chapter), who: who.add(name) });
  }
  return [...places]
    .map(([name, { chapters, who }]) => ({
      name,
      first: Math.min(...chapters),
      last: Math.max(...chapters),
      chapters: [...chapters],
      who: [...who],
    }))
    .sort(
      (a, b) =>
        b.chapters.length - a.chapters.length || a.first - b.first || a.name.localeCompare(b.name, 'zh-CN'),
    )
    .slice(0, PLACES_MAX);
}

export interface MainLineNode extends Pick<AnchorNode, 'id' | 'text' | 'from' | 'to'> {
  readonly state: 'done' | 'current' | 'todo';
  /** How much of its chapters is written. */
  readonly pct: number;
}

export interface MainLineProgress {
  readonly nodes: readonly MainLineNode[];
  readonly done: number;
  readonly total: number;
  /** What the newest settled chapters did for the main line. */
  readonly strip: readonly { readonly ch: number; readonly advance: Advance; readonly node: string | null }[];
}

const STRIP_MAX = 30;

/** An open node is never complete, however far its chapters have run over. */
function percentAt({ from, to }: AnchorNode, chapter: number): number {
  if (from === null || to === null || to < from) return 0;
  const percent = Math.round(((chapter - from + 1) / (to - from + 1)) * 100);
  return Math.min(99, Math.max(0, percent));
}

/** Null for a book whose anchor card has no nodes. */
export function buildMainLine(
  card: AnchorCard | null,
  digests: Digests,
  currentChapter: number,
): MainLineProgress | null {
  if (!card || card.nodes.length === 0) return null;
  const current = currentNode(card);
  return {
    nodes: card.nodes.map((node): MainLineNode => {
      const { id, text, from, to } = node;
      const about = { id, text, from, to };
      if (node.done) return { ...about, state: 'done', pct: 100 };
      if (node !== current) return { ...about, state: 'todo', pct: 0 };
      return { ...about, state: 'current', pct: percentAt(node, currentChapter) };
    }),
    done: card.nodes.filter(({ done }) => done).length,
    total: card.nodes.length,
    strip: byChapter(digests)
      .flatMap(([ch, { facts }]) =>
        facts.progress ? [{ ch, advance: facts.progress.advance, node: facts.progress.node }] : [],
      )
      .slice(-STRIP_MAX),
  };
}

/** A digest of a book's characters, relations, main line and chapters, short enough for the phone's status page. */

import { head } from '../../common/text';
import { type CharacterCard, TIER_LABEL, type Tier } from '../book/characters';
import type { RelationEdge } from '../book/relations';
import type { BookResources } from '../book/resources';
import type { CharacterTrack, MainLineNode } from '../book/story-tracks';
import type { ChapterRow } from '../book/storyline';
import { chapterStateText } from '../book/storyline';

export interface ResourceBlock {
  readonly v: 1;
  readonly filesKnown: boolean;
  readonly summaryWindow?: BookResources['summaryWindow'];
  readonly counts: {
    readonly characters: number;
    readonly places: number;
    readonly settled: number;
    readonly mainDone: number;
    readonly mainTotal: number;
  };
  readonly characters: readonly {
    readonly name: string;
    readonly tier: Tier;
    readonly tierLabel: string;
    readonly role: string;
    readonly latest: string;
    readonly appearances: number;
  }[];
  readonly relations: readonly Pick<RelationEdge, 'a' | 'b' | 'label' | 'source' | 'chapter'>[];
  readonly mainLine: readonly {
    readonly id: string;
    readonly text: string;
    readonly range: string;
    readonly state: MainLineNode['state'];
    readonly pct: number;
  }[];
  readonly tension: readonly { readonly ch: number; readonly score: number | null }[];
  readonly chapters: readonly {
    readonly ch: number;
    readonly nodeId: string;
    readonly path: string;
    readonly title: string;
    readonly state: string;
    readonly words: number;
    readonly summary: string;
  }[];
  readonly places: readonly {
    readonly name: string;
    readonly first: number;
    readonly last: number;
    readonly who: number;
  }[];
}

export const rangeText = ({ from, to }: Pick<MainLineNode, 'from' | 'to'>): string =>
  from === null || to === null ? '待定' : `第${from}-${to}章`;

const clip = (text: string, max: number) => {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > max ? `${head(line, max - 1)}…` : line;
};

/** Where a character was last, and how; empty for one who was never seen. */
export const latestText = (track: CharacterTrack | undefined): string =>
  track
    ? [`第 ${track.latest.chapter} 章`, track.latest.location, track.latest.condition]
        .filter(Boolean)
        .join(' · ')
    : '';

/** From a character's name to what the settled chapters tell of it. */
export const tracksByName = ({
  tracks,
}: Pick<BookResources, 'tracks'>): ReadonlyMap<string, CharacterTrack> =>
  new Map(tracks.map((track) => [track.name, track]));

/** What every account of a book's resources begins with. */
export function resourceHead(
  resources: BookResources,
): Pick<ResourceBlock, 'v' | 'filesKnown' | 'summaryWindow' | 'counts'> {
  const { filesKnown, summaryWindow, canon, places, rows, mainLine } = resources;
  return {
    v: 1,
    filesKnown,
    ...(summaryWindow ? { summaryWindow } : {}),
    counts: {
      characters: canon.characters.length,
      places: places.length,
      settled: rows.filter(({ state }) => state === 'settled').length,
      mainDone: mainLine?.done ?? 0,
      mainTotal: mainLine?.total ?? 0,
    },
  };
}

export const newestFirst = (rows: readonly ChapterRow[]): ChapterRow[] =>
  rows.toSorted((one, other) => other.ch - one.ch);

export function resourceBlock(resources: BookResources): ResourceBlock {
  const { canon, relations, mainLine, tension, rows, places } = resources;
  const tracks = tracksByName(resources);
  const characterRow = ({ name, tier, roleText }: CharacterCard) => ({
    name,
    tier,
    tierLabel: TIER_LABEL[tier],
    role: clip(roleText, 24),
    latest: clip(latestText(tracks.get(name)), 60),
    appearances: tracks.get(name)?.appearances.length ?? 0,
  });
  return {
    ...resourceHead(resources),
    characters: canon.characters.slice(0, 12).map(characterRow),
    relations: relations
      .slice(0, 24)
      .map(({ a, b, label, source, chapter }) => ({ a, b, label, source, chapter })),
    mainLine: (mainLine?.nodes ?? []).slice(0, 8).map((node) => ({
      id: node.id,
      text: clip(node.text, 80),
      range: rangeText(node),
      state: node.state,
      pct: node.pct,
    })),
    tension: tension.slice(-60).map(({ ch, score }) => ({ ch, score })),
    chapters: newestFirst(rows)
      .slice(0, 10)
      .map((row) => ({
        ch: row.ch,
        nodeId: row.nodeId,
        path: row.path,
        title: row.title,
        state: chapterStateText(row),
        words: row.words,
        summary: clip(row.summary, 60),
      })),
    places: places.slice(0, 10).map(({ name, first, last, who }) => ({ name, first, last, who: who.length })),
  };
}

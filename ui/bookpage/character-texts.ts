/** How the book page speaks of characters and of what is known of them. */

import type { CharacterCard } from '../book/characters';
import { filesElsewhere } from '../book/files-elsewhere';
import type { RelationEdge } from '../book/relations';
import { isLimited, lacksCharacters, lacksSummaries } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import type { CharacterTrack } from '../book/story-tracks';

export const sourceLabel = ({ source }: CharacterCard): string => {
  if (source.kind === 'ladder') return '成长阶梯';
  return source.multi ? '九步规划 · 人物' : '设定集';
};

export const RELATION_SOURCE: Readonly<Record<RelationEdge['source'], string>> = {
  ladder: '成长阶梯',
  settle: '章节结算推出',
  both: '两边都有',
};

/** All relations of a name, and who is at the other end of each. */
export const relationsOf = <Edge extends Pick<RelationEdge, 'a' | 'b'>>(
  edges: readonly Edge[],
  name: string,
): { readonly edge: Edge; readonly other: string }[] =>
  edges.flatMap((edge) =>
    edge.a === name ? [{ edge, other: edge.b }] : edge.b === name ? [{ edge, other: edge.a }] : [],
  );

export const lacksRelations = (res: BookResources): boolean => lacksCharacters(res) || lacksSummaries(res);

/** Where a character was last seen; nothing without a settled chapter that says so. */
export function trackText(track: CharacterTrack | undefined, res: BookResources): string {
  const isLacking = lacksSummaries(res);
  if (!track) {
    if (isLacking) return '出场记录暂时读不全';
    return res.filesKnown ? '还没有结算记到' : filesElsewhere(res.workspaceId, '出场记录');
  }
  const { appearances, latest } = track;
  const place = [latest.location, latest.condition].filter(Boolean).join(' · ');
  return [
    `出场 ${appearances.length} 章${isLacking ? '（记录不完整）' : ''}`,
    `第 ${latest.chapter} 章`,
    ...(place ? [place] : []),
  ].join(' · ');
}

export const routeText = (route: CharacterTrack['route']): string =>
  route.map(({ chapter, location }) => `第 ${chapter} 章 ${location || '—'}`).join(' → ');

export function findCharacters(cards: readonly CharacterCard[], search: string): readonly CharacterCard[] {
  const wanted = search.trim().toLowerCase();
  if (wanted === '') return cards;
  return cards.filter(({ name, aliases }) =>
    [name, ...aliases].some((each) => each.toLowerCase().includes(wanted)),
  );
}

/** Why no character can be added now; nothing when one can. `canonBase`: undefined while it could not be read. */
export function whyNotAdd(res: BookResources | null, readFailed: boolean, canonBase: unknown): string {
  if (res && isLimited(res, ['character'])) return '人物设定超过读取上限，请在知识库中检查并添加';
  if (readFailed || (res && lacksCharacters(res))) return '人物数据读取不完整，刷新后才能检查是否重名';
  if (canonBase === undefined) return '暂时读不到这本书的设定集，请点页头刷新';
  if (canonBase === null) {
    return '这本书还没有设定集：先做九步规划，或在「章节结算」里结算一章（会自动建）';
  }
  return '';
}

/** Where a book's protagonist stands, as its statistics tell it. */

import type { AnchorCard } from './anchor-card';
import type { GrowthPosition, GrowthState } from './book-stats';
import { AXIS_NAME, findProtagonist, type GrowthLadder } from './growth-ladder';
import {
  detailMissing,
  followBreakthroughs,
  nextStageOf,
  resolveStage,
  type StageInfo,
  type StagePositions,
} from './growth-stage';
import { upgradeStreak } from './ledger-stats';
import type { GrowthFacts } from './ledgers';

interface GrowthRow {
  readonly chapter: number;
  readonly facts: GrowthFacts | null;
}

function positionsOf({ ladders }: GrowthLadder, positions: StagePositions): GrowthPosition[] {
  const stages = ladders.flatMap((axis) => axis.stages);
  return Object.entries(positions).map(([prefix, id]) => {
    const axis = ladders.find((each) => each.prefix === prefix)?.axis;
    return {
      label: axis ? AXIS_NAME[axis] : prefix,
      id,
      name: stages.find((stage) => stage.id === id)?.name ?? '',
    };
  });
}

/** The newest chapter whose settlement placed the protagonist, where one did. */
function basisOf(
  info: StageInfo | null,
  tracked: readonly GrowthFacts[],
  chapters: readonly number[],
): GrowthState['basis'] {
  const settled = Object.entries(info?.sources ?? {}).flatMap(([prefix, source]) =>
    source === 'settle' ? [prefix] : [],
  );
  const at = tracked.findIndex(({ positions }) => settled.some((prefix) => positions[prefix]));
  const chapter = chapters[at];
  return chapter === undefined ? { kind: 'timeline' } : { kind: 'settle', chapter };
}

interface Planned {
  readonly ladderText: string | null;
  readonly ladder: GrowthLadder | null;
  readonly card: Pick<AnchorCard, 'version'> | null;
}

/** `newestFirst`: the growth that the settled chapters recorded. */
export function growthState(
  { ladderText, ladder, card }: Planned,
  currentChapter: number,
  newestFirst: readonly GrowthRow[],
): GrowthState {
  const tracked = followBreakthroughs(newestFirst.flatMap(({ facts }) => facts ?? []));
  const chapters = newestFirst.flatMap(({ chapter, facts }) => (facts ? chapter : []));
  const info = ladder && resolveStage(ladder, currentChapter, tracked);
  const { cur, next } = info?.power ?? {};
  return {
    known: true,
    has: ladder !== null && findProtagonist(ladder) !== null,
    file: ladderText !== null,
    stale: Boolean(ladder && card && ladder.anchorVersion > 0 && ladder.anchorVersion < card.version),
    stage: cur ? { id: cur.id, name: cur.name, endsAt: info?.endsAt ?? null } : null,
    positions: info ? positionsOf(ladder, info.positions) : [],
    basis: basisOf(info, tracked, chapters),
    timeline: info?.timeline ? { id: info.timeline.id, rangeText: info.timeline.rangeText } : null,
    next: next ? nextStageOf(next) : null,
    ...(ladder ? { ladderVersion: ladder.version, ladderAnchorVersion: ladder.anchorVersion } : {}),
    detailMissing: info ? detailMissing(ladder, info.positions) : [],
    upgradeStreak: upgradeStreak(newestFirst),
  };
}

/** What a plan takes along into every step: reference bases, writing methods and agreed conclusions. */

import type { KnowledgeBase } from '../../common/records/knowledge';
import type { SkillItem } from '../../common/records/library';
import type { NovelPlan } from '../../common/records/plan';

export interface PlanContext {
  readonly appliedBaseIds: readonly string[];
  readonly appliedSkillIds: readonly string[];
  /** The author's conclusions. */
  readonly decisions: string;
}

/** What there is to choose from. */
export interface PlanShelf {
  readonly personalBases: readonly KnowledgeBase[];
  readonly officialBases: readonly KnowledgeBase[];
  readonly skills: readonly SkillItem[];
  /** It has been read: what is not in it is gone. */
  readonly isShelfRead: boolean;
  readonly resourcesError: string | null;
}

export const emptyShelf: PlanShelf = {
  personalBases: [],
  officialBases: [],
  skills: [],
  isShelfRead: false,
  resourcesError: null,
};

export const contextOf = (plan: NovelPlan | null): PlanContext => ({
  appliedBaseIds: plan?.appliedReferenceBaseIds ?? [],
  appliedSkillIds: plan?.appliedSkillIds ?? [],
  decisions: plan?.decisions ?? '',
});

const sameSet = (one: readonly string[], other: readonly string[]) =>
  [...one].sort().join() === [...other].sort().join();

/** What of it the plan does not have yet. */
export function contextChanges(plan: NovelPlan | null, context: PlanContext) {
  const saved = contextOf(plan);
  const resourcesDirty =
    plan !== null &&
    !(
      sameSet(context.appliedBaseIds, saved.appliedBaseIds) &&
      sameSet(context.appliedSkillIds, saved.appliedSkillIds)
    );
  const decisionsDirty = plan !== null && context.decisions.trim() !== saved.decisions;
  return { resourcesDirty, decisionsDirty, contextDirty: resourcesDirty || decisionsDirty };
}

export const ownReferences = (bases: readonly KnowledgeBase[]): KnowledgeBase[] =>
  bases.filter(({ isOwn, kind, enabled }) => isOwn && kind === 'reference' && enabled);

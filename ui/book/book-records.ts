/** Which of the service's records belong to a book. */

import type { KnowledgeBase } from '../../common/records/knowledge';
import type { NovelPlanSummary } from '../../common/records/plan';

/** The book's setting collection; null for a book without one. */
export const canonBaseOf = <Base extends Pick<KnowledgeBase, 'kind' | 'workspaceId'>>(
  bases: readonly Base[],
  workspaceId: string | null,
): Base | null =>
  bases.find((base) => workspaceId !== null && base.kind === 'canon' && base.workspaceId === workspaceId) ??
  null;

/** The planning record that the author works on: the latest, as soon as it is begun anew. */
export const currentPlanOf = <Plan extends NovelPlanSummary>(plans: readonly Plan[]): Plan | null =>
  plans[0] ?? null;

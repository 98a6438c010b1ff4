/** What the pages of the shelf show of other subjects: loaded when it is first seen. */

import { type ComponentType, lazy, Suspense } from 'react';

function joined<Props extends object>(
  load: () => Promise<{ readonly default: ComponentType<Props> }>,
): ComponentType<Props> {
  // As a plain component: the type of a lazy one does not take props that are still unknown here.
  const Screen = lazy(load) as unknown as ComponentType<Props>;
  return (props) => (
    <Suspense>
      <Screen {...props} />
    </Suspense>
  );
}

export const NovelPlanWizard = joined(() => import('../planning/NovelPlanWizard'));
export const BookPlanningDrawer = joined(() => import('../planning/BookPlanningDrawer'));
export const HookLedgerPanel = joined(() => import('../planning/HookLedgerPanel'));
export const HookPlanPanel = joined(() => import('../planning/HookPlanPanel'));

export const BlueprintDrawer = joined(() => import('../blueprint/BlueprintDrawer'));

export const ShortStoryHome = joined(() => import('../short/ShortStoryHome'));
export const ShortStoryDrawerHost = joined(() => import('../short/ShortStoryDrawerHost'));

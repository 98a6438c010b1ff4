/** The planning screens that open over the book page; each is loaded when it is first opened. */

import { type ComponentType, lazy, Suspense } from 'react';

function onDemand<Props extends object>(
  load: () => Promise<{ readonly default: ComponentType<Props> }>,
): ComponentType<Props> {
  const Screen = lazy(load) as unknown as ComponentType<Props>;
  return (props) => (
    <Suspense>
      <Screen {...props} />
    </Suspense>
  );
}

export const BookPlanningDrawer = onDemand(() => import('../planning/BookPlanningDrawer'));
export const HookLedgerPanel = onDemand(() => import('../planning/HookLedgerPanel'));
export const HookPlanPanel = onDemand(() => import('../planning/HookPlanPanel'));

// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { NovelPlan } from '../../common/records/plan';
import { BookPlanningCenter } from './BookPlanningCenter';
import BookPlanningDrawer from './BookPlanningDrawer';

// The bridge and React's act flag are put on the global object, so each test must leave it as it
// was.
afterEach(() => vi.unstubAllGlobals());

/**
 * The step is completed but still listed for review, the state in which the confirm button is
 * offered.
 */
const planOf = (id: string) =>
  ({
    id,
    step: 1,
    products: {},
    reviewSteps: ['world'],
    steps: [{ key: 'world', index: 0, title: '世界观', category: 'world', completed: true }],
  }) as unknown as NovelPlan;

test('a confirmed review changes only the plan that is still shown', async () => {
  // Each advance call puts its own resolver here, so the test decides when the service answers.
  let answer = () => {};
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    invoke: async (channel: string, { id = '' } = {}) =>
      channel === 'knowledge:plan-advance'
        ? new Promise((done) => {
            answer = () => done({ ...planOf(id), reviewSteps: [] });
          })
        : [],
  });
  const page = document.createElement('div');
  const root = createRoot(page);
  const onPlanChange = vi.fn();
  // Rendering into the same root updates the mounted component instead of making a new one, as
  // when the author switches plans.
  const show = (id: string) =>
    act(async () =>
      root.render(
        <BookPlanningCenter
          workspaceId="w"
          plan={planOf(id)}
          onPlanChange={onPlanChange}
          onSelect={() => {}}
        />,
      ),
    );
  const confirm = () =>
    act(async () =>
      [...page.querySelectorAll('button')].find((one) => one.textContent === '标为已核对')!.click(),
    );

  await show('old');
  await confirm();
  // The plan changes while the request for the old one is still open. Its late answer carries the
  // old id and must not reach the page.
  await show('new');
  await act(async () => answer());
  expect(onPlanChange).not.toHaveBeenCalled();

  // The same steps without a switch do report the change, so the silence above is not just a dead
  // button.
  await confirm();
  await act(async () => answer());
  expect(onPlanChange).toHaveBeenCalledWith(expect.objectContaining({ id: 'new', reviewSteps: [] }));
  act(() => root.unmount());
});

test('a review that is confirmed in the drawer is told to the page below it', async () => {
  const plan = planOf('p');
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    invoke: async (channel: string) => {
      if (channel === 'knowledge:plan-list') return { items: [plan] };
      if (channel === 'knowledge:plan-get') return plan;
      if (channel === 'knowledge:plan-advance') return { ...plan, reviewSteps: [] };
      // The tree channel is answered with a plain list and the others with an object holding
      // items.
      return channel === 'node:tree' ? [] : { items: [] };
    },
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const onChanged = vi.fn();
  await act(async () =>
    root.render(
      <BookPlanningDrawer workspaceId="w" bookTitle="夜雨" onClose={() => {}} onChanged={onChanged} />,
    ),
  );
  const button = () =>
    [...document.querySelectorAll('button')].find((one) => one.textContent === '标为已核对');
  // The drawer fetches its plans after it is mounted, so the button may appear only later.
  await vi.waitFor(() => expect(button()).toBeDefined());
  await act(async () => button()!.click());
  expect(onChanged).toHaveBeenCalledOnce();
  // The answer has no steps left to review, so the button must go.
  expect(button()).toBeUndefined();
  act(() => root.unmount());
});

import { expect, test } from 'vitest';
import { blankHook, blankThrill, type HookPlan, type PlanThrill } from '../book/plan-rows';
import { rebasePlan } from './rebase-plan';

const thrill = (note: string, chapter = 1): PlanThrill => blankThrill({ note, chapter });
const [a, b, x, y] = ['a', 'b', 'x', 'y'].map((note) => thrill(note)) as [
  PlanThrill,
  PlanThrill,
  PlanThrill,
  PlanThrill,
];
const plan = (...thrills: PlanThrill[]): HookPlan => ({ hooks: [], thrills });

test.each([
  ['saved', { base: plan(a), sent: plan(a, x), now: plan(a, x) }, plan(a, x), 'ax'],
  ['saved while another was written', { base: plan(a), sent: plan(a), now: plan(a, x) }, plan(a), 'ax'],
  [
    'refused, for the file had changed',
    { base: plan(a), sent: plan(a, x), now: plan(a, x) },
    plan(a, y),
    'axy',
  ],
  ['a removal that failed', { base: plan(a, b), sent: plan(a), now: plan(a) }, plan(a, b), 'ab'],
  ['removed elsewhere', { base: plan(a, b), sent: plan(a, b, x), now: plan(a, b, x) }, plan(a), 'ax'],
] as const)('thrills: %s', (_, versions, loaded, notes) => {
  const { thrills } = rebasePlan(loaded, versions);
  expect(thrills.map(({ note }) => note).join('')).toBe(notes);
});

test('a hook that was planted meanwhile leaves the table unless its author has changed it', () => {
  const [kept, gone] = [
    { ...blankHook({ title: '残卷' }), id: '1' },
    { ...blankHook({ title: '玉佩' }), id: '2' },
  ];
  const base = { hooks: [kept, gone], thrills: [] };
  const sent = { hooks: [{ ...kept, question: '谁？' }, gone], thrills: [] };
  const { hooks } = rebasePlan({ hooks: [], thrills: [] }, { base, sent, now: sent });
  expect(hooks).toHaveLength(1);
  expect(hooks[0]).toMatchObject({ title: '残卷', question: '谁？' });
  expect(hooks[0]).not.toHaveProperty('id');
});

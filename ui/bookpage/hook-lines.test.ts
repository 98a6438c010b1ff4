import { expect, test } from 'vitest';
import { type HookItem, hookLines, readHookItems } from './hook-lines';

const hook = (kind: string, status: string, plantedChapter?: number): HookItem => ({
  id: `${kind} ${status} ${plantedChapter}`,
  workspaceId: 'W',
  title: '',
  detail: '',
  kind,
  status,
  entryIds: [],
  ...(plantedChapter && { plantedChapter }),
});

test('each kind has one line, those with the most open hooks first', () => {
  const lines = hookLines([
    hook('item', 'planned'),
    hook('threat', 'planted', 30),
    hook('threat', 'planted', 7),
    hook('threat', 'resolved'),
    hook('unheard of', 'planted'),
    hook('plot', 'resolved'),
    hook('promise', 'planted', 2),
    hook('mystery', 'lost'),
  ]);
  expect(lines.map(({ kind, planted, pct, oldestPlanted }) => [kind, planted, pct, oldestPlanted])).toEqual([
    ['threat', 2, 33, 7],
    ['plot', 1, 50, null],
    ['promise', 1, 0, 2],
    ['mystery', 0, null, null],
    ['item', 0, null, null],
  ]);
});

test('what the service leaves out of a hook is not missing', () => {
  const [read] = readHookItems({ items: [{ id: '1', title: '船票', status: 'planted', detail: null }] });
  expect(read).toMatchObject({ detail: '', kind: 'plot', entryIds: [] });
  expect(readHookItems({ items: [] })).toEqual([]);
});

test.each([
  ['no list', {}],
  [
    'a chapter in words',
    { items: [hook('plot', 'planted'), { ...hook('plot', 'planted'), plantedChapter: '九' }] },
  ],
  ['a link that is no id', { items: [{ ...hook('plot', 'planted'), entryIds: [3] }] }],
  ['nothing in place of a hook', { items: [null] }],
])('an answer with %s is refused as a whole', (_, answer) => {
  expect(() => readHookItems(answer)).toThrow('伏笔列表数据格式错误');
});

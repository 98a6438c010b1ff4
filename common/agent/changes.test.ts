import { describe, expect, it } from 'vitest';
import {
  type ChangeDescription,
  type ChangeEntry,
  countChangeLines,
  describeWrite,
  mergeChange,
  parseTodos,
  type WriteCall,
  withoutFormerPlaces,
} from './changes';

describe('the to-do list of a turn', () => {
  it('takes what is usable out of a call', () => {
    const todos = [
      { content: ' 写第一章 ', status: 'in_progress', activeForm: ' 正在写 ' },
      { content: '  ', status: 'pending' },
      null,
      { content: '审稿', status: 'done', activeForm: ' ' },
    ];
    expect(parseTodos({ todos })).toEqual([
      { content: '写第一章', status: 'in_progress', activeForm: '正在写' },
      { content: '审稿', status: 'pending' },
    ]);
  });

  it('looks at the first 50 items, and tells an empty list from none', () => {
    const items = Array.from({ length: 60 }, (_, at) => ({ content: at === 0 ? '' : `第 ${at} 项` }));
    expect(parseTodos({ todos: items })).toHaveLength(49);
    expect(parseTodos({ todos: [] })).toEqual([]);
    expect(parseTodos({})).toBeNull();
  });
});

it('counts lines as a diff does', () => {
  expect(['', '一', '一\n二', '一\n二\n', '\n', 7, undefined].map(countChangeLines)).toEqual([
    0, 1, 2, 2, 1, 0, 0,
  ]);
});

const structuredPatch = [
  { oldStart: 1, oldLines: 2, newStart: 1, lines: [' 甲', '-乙', 5, '+丙'] },
  { oldStart: 9 },
];
const WRITES: readonly (readonly [string, Partial<WriteCall>, ChangeDescription])[] = [
  [
    'a new file without a report',
    { input: { content: '一\n二\n' }, result: 'File created.' },
    { op: 'create', additions: 2, deletions: 0, diff: '+一\n+二' },
  ],
  [
    'an empty new file',
    { input: { content: '' }, result: '已创建' },
    { op: 'create', additions: 0, deletions: 0 },
  ],
  [
    'the runtime’s own counts',
    { input: { content: '一\n二' }, display: { additions: 3, deletions: 1, structuredPatch } },
    { op: 'edit', additions: 3, deletions: 1, diff: '@@ -1,2 +1,0 @@\n 甲\n-乙\n+丙' },
  ],
  [
    'a report with one count only',
    { input: { new_string: '一\n二', old_string: '三' }, display: { additions: 9, structuredPatch } },
    { op: 'edit', additions: 2, deletions: 1, diff: '@@ -1,2 +1,0 @@\n 甲\n-乙\n+丙' },
  ],
  [
    'several edits',
    { input: { edits: [{ new_string: '一\n二', old_string: '三' }, { old_string: '四\n五' }, null] } },
    { op: 'edit', additions: 2, deletions: 3 },
  ],
  ['an overwritten file', { input: { content: '一\n二' } }, { op: 'edit', additions: 2, deletions: 0 }],
  ['a result that only sounds like it', { result: 'recreated' }, { op: 'edit', additions: 0, deletions: 0 }],
];

it.each(WRITES)('describes a write: %s', (_, call, change) => {
  expect(describeWrite({ name: 'Write', input: {}, result: '', ...call })).toEqual(change);
});

it('keeps the diff of a new file short, whatever its lines hold', () => {
  const describe = (content: string) =>
    describeWrite({ name: 'Write', input: { content }, result: '已创建' }).diff!;
  expect(describe('字\n'.repeat(100)).split('\n')).toHaveLength(40);
  expect(describe('字'.repeat(9_000))).toBe(`+${'字'.repeat(5_999)}\n…（已截断）`);
});

describe('the changes of one file', () => {
  const change = (path: string, fields: Partial<ChangeEntry> = {}): ChangeEntry => ({
    path,
    op: 'edit',
    additions: 1,
    deletions: 2,
    ...fields,
  });

  it('become one entry in its place, new for good once it was created', () => {
    const list = [change('a.md', { op: 'create', diff: '+甲' }), change('b.md')];
    const merged = mergeChange(list, change('a.md', { diff: '-甲' }));
    expect(merged).toEqual([
      { path: 'a.md', op: 'create', additions: 2, deletions: 4, diff: '+甲\n⋯\n-甲' },
      change('b.md'),
    ]);
    expect(mergeChange(merged, change('b.md'))[1]).toEqual({ ...change('b.md'), additions: 2, deletions: 4 });
    expect(mergeChange(merged, change('c.md'))).toHaveLength(3);
  });

  it('stay one entry wherever the file is moved', () => {
    const moved = (from: string, path: string) => change(path, { additions: 0, deletions: 0, from: [from] });
    const list = [
      change('a.md'),
      moved('a.md', 'b.md'),
      change('a.md', { op: 'create' }),
      moved('b.md', 'c.md'),
    ];
    const merged = list.reduce(mergeChange, []);
    expect(merged).toEqual([change('a.md', { op: 'create' }), change('c.md', { from: ['a.md', 'b.md'] })]);
    const touched = ['a.md', 'b.md', 'c.md', '命令写的.md'];
    expect(withoutFormerPlaces(touched, merged)).toEqual(['a.md', 'c.md', '命令写的.md']);
  });

  it('show a diff of limited length', () => {
    const half = 'x'.repeat(3_500);
    const [entry] = mergeChange([change('a.md', { diff: half })], change('a.md', { diff: half }));
    expect(entry!.diff).toBe(`${half}\n⋯\n${'x'.repeat(2_497)}\n…（已截断）`);
  });
});

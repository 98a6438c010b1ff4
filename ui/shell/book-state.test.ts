// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { resolveWriteWorkspace } from './book-state';

const workspaces = [{ id: 'A' }, { id: 'B' }];

test.each([
  { what: 'the tab’s book', from: { scopeBookId: 'B', boundId: 'A' }, to: 'B', isBound: true },
  {
    what: 'no book, when the tab’s book is gone',
    from: { scopeBookId: 'X', boundId: 'A' },
    to: null,
    isBound: false,
  },
  { what: 'the chosen book', from: { boundId: 'B', shelfFirstId: 'A' }, to: 'B', isBound: true },
  {
    what: 'the shelf’s first, when the chosen one is gone',
    from: { boundId: 'X', shelfFirstId: 'A' },
    to: 'A',
    isBound: false,
  },
  { what: 'the current workspace', from: { currentId: 'B' }, to: 'B', isBound: false },
  { what: 'nothing', from: {}, to: null, isBound: false },
])('$what', ({ from, to, isBound }) => {
  expect(resolveWriteWorkspace({ workspaces, ...from })).toEqual({ workspaceId: to, isBound });
});

// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { clearDisposable } from './storage';

test('clearing the cache keeps what the author typed, runs and profiles', () => {
  const kept = [
    'nimbra.bookProfile.w1',
    'nimbra.bookProfileSync.dirty',
    'nimbra.cw.manualDraft.w1.3',
    'nimbra.cw.intent.w1.3',
    'nimbra.oneClick.v1:w1',
    'nimbra.blueprint.notes.w1',
    'novel-plan-chat:w1:p1',
    // Without a network this alone leads to the books in the folders of this computer.
    'nimbra.offline.v1.workspaces',
  ];
  const cleared = [
    'nimbra.sidebar.more',
    'nimbra.promptLibrary.v1',
    'nimbra:splash-skin',
    'nimbra.bookPage.tab.w1',
    'nimbra.cw.side',
  ];
  for (const key of [...kept, ...cleared]) localStorage.setItem(key, 'x');
  clearDisposable();
  expect(Object.keys(localStorage).sort()).toEqual(kept.sort());
});

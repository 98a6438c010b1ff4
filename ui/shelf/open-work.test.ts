// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { getWriteWorkspaceId, setWriteWorkspaceId } from '../book/book-profile';
import type { NextActionKey } from '../book/next-action';
import { useApp } from '../state/app-store';
import { doNext } from './open-work';

beforeEach(() => {
  setWriteWorkspaceId('written');
  useApp.setState({ routeHint: null });
});

test.each<[NextActionKey, route: string, written: string, mode?: string]>([
  // The plan of the page's own book, not of the one that is written elsewhere.
  ['plan', 'write', 'own', 'plan'],
  ['hooks', 'write', 'own', 'hooks'],
  ['rebuild', 'settle', 'written', 'batch'],
  ['thrill', 'chapter', 'written'],
])('the next step %s is done on the page %s', (key, route, written, mode) => {
  doNext('own', key);
  const { route: shown, routeHint } = useApp.getState();
  expect([shown, getWriteWorkspaceId(), routeHint?.mode]).toEqual([route, written, mode]);
});

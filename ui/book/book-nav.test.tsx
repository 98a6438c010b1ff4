// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { setPinnableRoutes, setTabRoutes } from '../state/tabs';
import { useBookNav } from './book-nav';
import { setWriteWorkspaceId } from './book-profile';
import { BookScopeContext } from './book-scope';

function Page({ nav }: { nav: { go?: (route: string) => void } }) {
  nav.go = useBookNav().go;
  return null;
}

afterEach(() => vi.unstubAllGlobals());

const IN_OTHER = { tabKey: 'chapter@other', bookId: 'other' };

test.each([
  { from: 'a page of the written book', scope: null, open: ['third'], to: 'settle@written' },
  { from: 'a page beside a tab that follows it', scope: null, open: ['third', null], to: 'settle' },
  { from: "another book's tab", scope: IN_OTHER, open: ['third'], to: 'settle@other' },
])('the way from $from leads to the same book', async ({ scope, open, to }) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  setTabRoutes(['dashboard', 'settle']);
  setPinnableRoutes(['settle']);
  setWriteWorkspaceId('written');
  const workspaces = ['third', 'other', 'written'].map((id) => ({ id, name: id }));
  const tabs = open.map((bookId) => ({
    key: bookId ? `settle@${bookId}` : 'settle',
    route: 'settle',
    bookId,
  }));
  useApp.setState({ workspaces, tabs } as never);

  const nav: Parameters<typeof Page>[0]['nav'] = {};
  const root = createRoot(document.createElement('div'));
  const page = (
    <BookScopeContext value={scope}>
      <Page nav={nav} />
    </BookScopeContext>
  );
  await act(async () => root.render(page));
  await act(async () => nav.go?.('settle'));
  expect(useApp.getState().activeTab).toBe(to);
  act(() => root.unmount());
});

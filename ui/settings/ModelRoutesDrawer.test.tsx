// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadBookProfile, saveBookProfile } from '../book/book-profile';
import { useApp } from '../state/app-store';
import { loadGlobalRoutes, saveGlobalRoutes } from '../state/model-routes';
import { ModelRoutesDrawer } from './ModelRoutesDrawer';

const BOOK = 'book';
const ref = { providerId: 'p', modelId: 'lab/writer' };
const gone = { providerId: 'old', modelId: 'm' };
const provider = { id: 'p', name: '山居', enabled: true, hasKey: true, models: [{ id: 'lab/writer' }] };
let root: Root;
let closed: number;

beforeEach(() => {
  localStorage.clear();
  closed = 0;
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', { invoke: async () => ({ providers: [provider], defaultModel: null }) });
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  act(() => root.unmount());
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

const open = (workspaceId?: string) =>
  act(async () => root.render(<ModelRoutesDrawer workspaceId={workspaceId} onClose={() => (closed += 1)} />));

const press = (name: string) =>
  act(async () => {
    const all = [...document.querySelectorAll<HTMLButtonElement>('button')];
    const named = all.find((one) => (one.getAttribute('aria-label') ?? one.textContent)?.startsWith(name));
    if (!named) throw new Error(`There is no button "${name}"`);
    named.click();
  });

const route = async (stage: string, to: string) => {
  await press(`${stage} 用的助手`);
  await press(to);
};

test('one save stores what was set for the book and for all books; a lost assistant stays until it is changed', async () => {
  saveBookProfile(BOOK, { title: '夜雨', modelRoutes: { audit: gone } });
  await open(BOOK);
  await route('写正文', '山居 · lab/writer');
  await press('全局默认');
  await route('修订', '山居 · lab/writer');
  await press('保存');
  expect(loadBookProfile(BOOK).modelRoutes).toEqual({ audit: gone, write: ref });
  expect(loadGlobalRoutes()).toEqual({ revise: ref });
  expect(useApp.getState().toast?.text).toBe('助手分工已保存：3 个步骤有分工');
  expect(closed).toBe(1);
});

test('an emptied book has no routes any more, and cancelling stores nothing', async () => {
  saveBookProfile(BOOK, { modelRoutes: { write: ref } });
  saveGlobalRoutes({ plan: ref });
  await open(BOOK);
  await press('清空本书分工');
  await press('取消');
  expect(loadBookProfile(BOOK).modelRoutes).toEqual({ write: ref });
  await press('保存');
  expect(loadBookProfile(BOOK)).not.toHaveProperty('modelRoutes');
  expect(loadGlobalRoutes()).toEqual({ plan: ref });
});

test('without a book only the routes of all books can be set', async () => {
  await open();
  await press('本书');
  await route('写正文', '山居 · lab/writer');
  await press('保存');
  expect(loadGlobalRoutes()).toEqual({ write: ref });
});

test('what could not be stored is not called saved, and stays on screen', async () => {
  await open(BOOK);
  await route('写正文', '山居 · lab/writer');
  const storage = localStorage;
  const refuse = () => {
    throw new Error('QuotaExceeded');
  };
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: refuse, removeItem: refuse });
  await press('保存');
  vi.stubGlobal('localStorage', storage);
  expect(useApp.getState().toast).toMatchObject({ kind: 'err' });
  expect(closed).toBe(0);
  await press('保存');
  expect(loadBookProfile(BOOK).modelRoutes).toEqual({ write: ref });
});

// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { keepUnsaved, placeOf } from '../state/unsaved';
import KnowledgeCenter from './KnowledgeCenter';

afterEach(() => vi.unstubAllGlobals());

test('what was typed comes back before the settings of a book are opened, however late', async () => {
  let isDown = true;
  const own = { isOwn: true, contentBytes: 0, entryCount: 0 };
  const bases = [
    { ...own, id: 'notes', name: '笔记', kind: 'reference' },
    { ...own, id: 'canon', name: '设定', kind: 'canon', workspaceId: 'book' },
  ];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      if (isDown) throw { code: 'NETWORK', message: '断开' };
      return { items: channel === 'knowledge:bases' ? bases : [] };
    },
  });
  const draft = { title: '渡口', body: '三更以后没有船。', tags: '', category: 'world' };
  keepUnsaved(placeOf(null, 'knowledge-entry'), { baseId: 'notes', detail: null, draft });
  useApp.setState({ knowledgeTarget: { workspaceId: 'book' } });

  const shown = document.createElement('div');
  const root = createRoot(shown);
  const press = (name: string) =>
    act(async () => [...shown.querySelectorAll('button')].find((one) => one.textContent === name)!.click());
  await act(async () => root.render(<KnowledgeCenter />));
  isDown = false;
  await press('重试');
  expect(shown.querySelector('textarea')?.value).toBe(draft.body);
  expect(shown.textContent).toContain('请先保存或取消当前编辑，再打开所选设定。');

  await press('取消');
  await press('放弃修改');
  expect(useApp.getState().knowledgeTarget).toBeNull();
  expect(shown.querySelector('[aria-pressed=true][title]')?.getAttribute('title')).toBe('设定');
  await act(async () => root.unmount());
});

const [BASES, ROWS, ENTRY] = ['knowledge:bases', 'knowledge:entries', 'knowledge:entry-get'];

test.each([
  ['知识库暂时读不到', null, [BASES, ROWS]],
  ['暂时读不到这本书的设定集', { workspaceId: 'book', entryId: 'ferry' }, [BASES, ROWS, ENTRY]],
  ['设定条目暂时读不到', { workspaceId: 'book', entryId: 'ferry' }, [ROWS, ENTRY]],
  ['正文暂时读不到', { workspaceId: 'book', entryId: 'ferry' }, [ENTRY]],
])('%s: once the service is back that is read again, and nothing else', async (notice, target, again) => {
  let failing = again[0];
  let asked: string[] = [];
  const entry = { id: 'ferry', title: '渡口', content: '三更以后没有船。', tags: [], updatedAt: '1' };
  const base = { id: 'canon', name: '设定', kind: 'canon', workspaceId: 'book', isOwn: true };
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      asked.push(channel);
      if (channel === failing) throw { code: 'NETWORK', message: '断开' };
      if (channel === ENTRY) return entry;
      return { items: [channel === BASES ? { ...base, contentBytes: 24, entryCount: 1 } : entry] };
    },
  });
  useApp.setState({ wsState: 'connecting', knowledgeTarget: target });
  const shown = document.createElement('div');
  const root = createRoot(shown);
  await act(async () => root.render(<KnowledgeCenter />));
  expect(shown.textContent).toContain(notice);

  failing = undefined;
  asked = [];
  await act(async () => useApp.setState({ wsState: 'online' }));
  expect(shown.textContent).not.toContain('读不到');
  expect(asked).toEqual(again);
  await act(async () => root.unmount());
});

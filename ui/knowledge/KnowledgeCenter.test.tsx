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

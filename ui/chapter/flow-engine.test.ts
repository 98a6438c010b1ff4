import { expect, test } from 'vitest';
import { createChapterFlow } from './flow-engine';
import type { ChapterFlowInput } from './flow-state';

test('whoever hands a chapter over while the book still changes is not ignored, and gets what it holds by now', async () => {
  const hooks: { readonly title: string; readonly status: string }[] = [];
  const changes = [
    () => flow.actions.saveIntent('船来了'),
    () => {
      hooks.push({ title: '断剑', status: 'planted' });
      flow.actions.invalidatePack();
    },
  ];
  const invoke = async (channel: string) => {
    if (channel !== 'hooks:list') return [];
    const items = [...hooks];
    changes.shift()?.();
    return { items };
  };
  const deps = { invoke, on: () => () => {}, onCatalogueChange: () => () => {}, showToast: () => {} };
  const model = { chapters: [], settled: new Set(), currentChapter: 0, latest: null };
  const book = { workspaceId: 'w', workspace: null, profile: {}, model, genes: [], research: [] };
  const input = { ...book, materialsStatus: 'ready' } as unknown as ChapterFlowInput;
  const flow = createChapterFlow(deps as never, input);
  const end = flow.start();
  expect(await flow.actions.assemble('audit')).toMatchObject({ hooks: [{ title: '断剑' }] });
  expect(flow.store.getState()).toMatchObject({ packBusy: false, pack: { hooks: [{ title: '断剑' }] } });
  end();
});

// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { Invoke } from '../state/request';
import { type CenterApp, createCenter } from './center';
import { centerChanges } from './center-changes';
import { keepDraft, resumeDraft } from './kept-draft';

const entry = {
  id: 'e',
  baseId: 'a',
  title: '渡口',
  content: '三更',
  tags: [],
  category: '',
  updatedAt: '1',
};
let stored = entry;

const invoke = (async (channel: string) => {
  if (channel === 'knowledge:bases') return { items: [{ id: 'z' }, { id: 'a', isOwn: true }] };
  if (channel === 'knowledge:entries') return { items: [stored] };
  return stored;
}) as Invoke;
const app = { clearKnowledgeTarget() {}, showToast: vi.fn(), handleError: vi.fn(), workspaces: [] };

/** The page as it stands each time that its tab is opened. */
async function openPage() {
  const deps = {
    invoke,
    app: () => app as unknown as CenterApp,
    writtenBookId: () => null,
    askText: async () => null,
  };
  const center = createCenter(deps);
  const resumed = await resumeDraft(center);
  const close = keepDraft(center);
  return { center, changes: centerChanges(center, deps), state: center.store.getState, resumed, close };
}

test('what was typed outlives the tab, and does not cover what came since', async () => {
  const first = await openPage();
  first.center.selectBase('a');
  first.center.selectEntry('e');
  await vi.waitFor(() => expect(first.state().detail).not.toBeNull());
  first.changes.startEdit();
  first.changes.setDraft({ body: '四更' });
  first.close();

  stored = { ...entry, content: '五更', updatedAt: '2' };
  const second = await openPage();
  expect(second.resumed).toBe(true);
  expect(second.state()).toMatchObject({ baseId: 'a', entryId: 'e', mode: 'edit', draft: { body: '四更' } });
  const confirm = vi.fn(async () => false);
  await second.changes.saveEdit(confirm);
  expect(confirm).toHaveBeenCalledOnce();

  await second.changes.cancel(async () => true);
  await vi.waitFor(() => expect(second.state().detail?.content).toBe('五更'));
  second.close();
  expect((await openPage()).resumed).toBe(false);
});

// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChangeEntry } from '../../common/agent/changes';
import type { RewindResult, RewindStep } from '../../common/agent/rewind';
import { AgentChangeSummary } from './AgentChangeSummary';

let box: HTMLElement;
let root: Root;
const onDone = vi.fn();
const onError = vi.fn();

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  box = document.createElement('div');
  root = createRoot(box);
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

/** The core's answers: what an undo would do, and how it went. */
const answer = (safe: readonly RewindStep[], apply: () => RewindResult) =>
  vi.stubGlobal('nimbra', {
    async invoke(channel: string) {
      return channel === 'local-agent:rewind-apply'
        ? apply()
        : { direction: 'undo', plan: { safe, unsafe: [] } };
    },
  });
const show = (changes: readonly ChangeEntry[], state: 'applied' | 'reverted' = 'applied') =>
  act(async () =>
    root.render(
      <AgentChangeSummary
        chatId="c"
        changes={changes}
        rewind={{ id: 'r', state }}
        busy={false}
        onReveal={() => {}}
        onDone={onDone}
        onError={onError}
      />,
    ),
  );
const buttons = () => [...box.querySelectorAll('button')];
const press = (text: string) =>
  act(async () =>
    buttons()
      .find(({ textContent }) => textContent === text)!
      .click(),
  );

test('an undo that put the files back and failed afterwards offers the way forward, not the same step again', async () => {
  answer([{ rel: 'a.md', action: 'restore' }], () => {
    throw { code: 'INTERNAL', message: '文件已写入，但…' };
  });
  const changes = [{ path: 'a.md', op: 'edit', additions: 1, deletions: 0 }] as const;
  await show(changes);
  await press('撤销');
  await press('撤销文件');
  expect(onError).toHaveBeenCalledWith('文件已写入，但…');
  await show(changes, 'reverted');
  expect(buttons().map(({ textContent }) => textContent)).toEqual(['1 个文件已更改+1 −0', '重新应用']);
});

test('a chapter that was moved goes back as one file, and is not told as deleted', async () => {
  const steps = [
    { rel: '新卷/第1章.md', action: 'delete' },
    { rel: '旧卷/第1章.md', action: 'restore' },
    { rel: '笔记.md', action: 'delete' },
  ] as const;
  answer(steps, () => ({ ok: true, state: 'reverted', restored: 1, deleted: 2 }));
  await show([
    { path: '新卷/第1章.md', op: 'edit', additions: 0, deletions: 0, from: ['旧卷/第1章.md'] },
    { path: '笔记.md', op: 'create', additions: 1, deletions: 0 },
  ]);
  await press('撤销');
  expect(box.textContent).toContain('可安全撤销 2');
  await press('撤销文件');
  expect(onDone).toHaveBeenCalledWith('已撤销：恢复 0 个文件，删除 1 个新建的文件，移回 1 个文件');
});

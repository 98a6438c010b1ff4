// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { CodedError } from '../../common/errors';
import { saveBookProfile } from '../book/book-profile';
import { REF_PLAN_PATH } from '../book/layout';
import { WS } from '../oneclick/testing';
import { useApp } from '../state/app-store';
import { serializeBlueprint } from './blueprint-file';
import { useBlueprintDrawer } from './drawer-store';
import { DrawerFrameContext } from './frame-context';
import { LaunchStep } from './LaunchStep';
import { ReferenceStart } from './ReferenceStart';
import type { ReferenceDraft } from './reference-draft';
import { useBlueprintRound } from './round-store';
import { makeBlueprint, makePlan } from './testing';

afterEach(() => vi.unstubAllGlobals());

/** Shows a step of a book that has these files. */
async function open(step: ReactNode, files: Record<string, string>) {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string, { path = '' } = {}) {
      if (channel !== 'file:read') return { items: [] };
      if (!(path in files)) throw new CodedError('NOT_FOUND', '没有这个文件');
      return { text: files[path], sha256: path };
    },
  });
  const page = document.createElement('div');
  const foot = page.appendChild(document.createElement('div'));
  const root = createRoot(page.appendChild(document.createElement('div')));
  await act(async () =>
    root.render(<DrawerFrameContext value={{ foot, hold: () => {} }}>{step}</DrawerFrameContext>),
  );
  const button = (name: string) =>
    [...page.querySelectorAll('button')].find(({ textContent }) => textContent === name);
  return { page, button, close: () => act(() => root.unmount()) };
}

test('the last blueprint is offered with its own length, and with the place where it stays', async () => {
  const workspace = { id: WS, name: '河灯', storageMode: 'local', localPath: '/河灯' };
  useApp.setState({ workspaces: [workspace] as never });
  saveBookProfile(WS, { isBook: true });
  useBlueprintDrawer.setState({ ws: WS, place: { step: 'launch', start: null, wanChars: 200 } });
  const blueprint = serializeBlueprint(makeBlueprint({ wanChars: 30 }));
  const { page, button, close } = await open(<LaunchStep />, { '立项规划/蓝图.json': blueprint });
  await vi.waitFor(() => expect(button('继续上次的')).toBeDefined());
  expect(page.textContent).toContain('上次的蓝图：整理我的设定，约 30 万字');
  expect(page.textContent).toContain('你改过的那份会留在「立项规划/蓝图草稿」里');
  close();
});

test('without its borrow plan, a failed blueprint is not offered to be made again', async () => {
  const draft: ReferenceDraft = {
    plan: makePlan(),
    summary: '渡口',
    warning: '',
    overall: '',
    genre: '悬疑',
    channel: '',
  };
  const failed = { task: 'blueprint', phase: 'failed', message: '少了书名', raw: '{"titles"', skills: [] };
  useBlueprintRound.setState({ rounds: { [WS]: failed as never } });
  const { button, close } = await open(<ReferenceStart ws={WS} bookTitle="河灯" />, {
    [REF_PLAN_PATH]: JSON.stringify(draft),
  });
  await vi.waitFor(() => expect(button('让它重做')?.disabled).toBe(false));
  await act(async () => button('换一本')!.click());
  expect(button('让它重做')).toBeUndefined();
  close();
});

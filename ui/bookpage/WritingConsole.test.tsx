// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { treeOf } from '../book/testing';
import { useOneClick } from '../oneclick/one-click-store';
import type { OneClickRun } from '../oneclick/run-model';
import { makeRun } from '../oneclick/testing';
import { useApp } from '../state/app-store';
import { WritingConsole } from './WritingConsole';

const START = new Date('2026-12-20T20:00:00').getTime();
const FILES: Record<string, string> = {};
let requests = 0;
let isDown = false;

const core = {
  on: () => () => {},
  async invoke(channel: string, arg: { path: string }) {
    requests += 1;
    if (isDown) throw { code: 'NETWORK', message: '断开' };
    return channel === 'node:tree' ? treeOf(FILES) : { text: FILES[arg.path] };
  },
};

const writing = (patch: Partial<OneClickRun> = {}) =>
  makeRun([{ kind: 'ch-write', ch: 12, title: '第 12 章 · 写正文', status: 'running', startedAt: START }], {
    mode: 'batch',
    state: 'running',
    startedAt: START,
    batch: { from: 11, count: 3 },
    ...patch,
  });

let root: Root;
const shown = document.createElement('div');
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const follow = (run: OneClickRun) => act(async () => useOneClick.getState().setRun(run));

beforeEach(async () => {
  vi.useFakeTimers({ now: START });
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', core);
  for (const path of Object.keys(FILES)) delete FILES[path];
  [requests, isDown] = [0, false];
  useApp.setState({ activeTab: 'book', workspaces: [{ id: 'book', hostIsMe: true }] as never });
  root = createRoot(shown);
  await act(async () => root.render(<WritingConsole workspaceId="book" title="夜雨" res={null} />));
});
afterEach(async () => {
  await act(async () => root.unmount());
  useOneClick.setState({ runs: {} });
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the chapter that is being written is read again and again, until the run stops', async () => {
  expect(shown.textContent).toBe('');
  await follow(writing());
  expect(shown.textContent).toContain('等助手写入第 12 章…');
  expect(shown.textContent).toContain('第 2 / 3 章');

  FILES['正文/第012章.md'] = '江 面\n起雾';
  await pass(5_000);
  expect(shown.textContent).toContain('第 12 章 · 4 字（按文件计）');
  FILES['正文/第012章.md'] = '江面起了大雾';
  await pass(5_000);
  expect(shown.textContent).toContain('第 12 章 · 6 字（按文件计） · 近 1 分钟 +2 字');

  isDown = true;
  await pass(5_000);
  expect(shown.textContent).toContain('暂时读不到最新正文，正在重试');
  expect(shown.textContent).toContain('江面起了大雾');

  await follow(writing({ state: 'paused' }));
  const before = requests;
  await pass(60_000);
  expect(requests).toBe(before);
  expect(shown.textContent).not.toContain('正在写的这一章');
});

test('nothing is read while another tab is in front, nor of a book on another computer', async () => {
  useApp.setState({ activeTab: 'dashboard' });
  await follow(writing());
  await pass(20_000);
  const workspaces = [{ id: 'book', hostIsMe: false }] as never;
  await act(async () => useApp.setState({ activeTab: 'book', workspaces }));
  await pass(20_000);
  expect(shown.textContent).toContain('当前：第 12 章 · 写正文');
  expect(requests).toBe(0);
});

test('a run that ended is one line after ten minutes', async () => {
  await follow(writing({ state: 'done', finishedAt: START }));
  await pass(9 * 60_000);
  expect(shown.textContent).toContain('已完成');
  expect(shown.textContent).not.toContain('最近一次');
  await pass(90_000);
  expect(shown.textContent).toBe('最近一次：按批连写 已完成（20:00）打开记录');
});

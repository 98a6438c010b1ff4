import { expect, test, vi } from 'vitest';
import { countChangedFiles, fetchBookStats, invalidateBookStats, isBookStatsFresh } from './book-stats';
import { readStatsOf } from './known-stats';
import { bookWith } from './testing';

const FIRST = '正文/第001章_夜.md';
const SUMMARY = '章节结算/第001章-摘要.md';
const CARD = '立项规划/锚点卡.md';

test('after a change what cannot have changed is neither read nor asked again', async () => {
  const files: Record<string, string> = {
    [FIRST]: '雨下了一夜。',
    '正文/第002章_渡口.md': '船来了。',
    [SUMMARY]: '## 摘要\n雨夜',
    [CARD]: '- 版本：1\n## 一句话简介\n少年等船',
    '立项规划/成长阶梯.md': '## 角色\n- 林舟 · 定位：主角',
    '立项规划/爽点计划.md': '- 第1章｜打脸·中｜亮剑',
    '立项规划/第7步-分卷分章.md': '第一卷',
  };
  const { reads, ...deps } = bookWith(files);
  const invoke = vi.fn(deps.invoke);
  const now = () => 0;
  /** What is read and asked for to count the book anew. */
  async function costs(change: () => void): Promise<unknown[]> {
    reads.length = 0;
    invoke.mockClear();
    change();
    await fetchBookStats('A', {}, { ...deps, invoke: invoke as typeof deps.invoke, now });
    expect(isBookStatsFresh('A', 1)).toBe(true);
    return [...reads, ...invoke.mock.calls.map(([channel]) => channel)].filter((one) => one !== 'node:tree');
  }
  const records = ['hooks:list', 'knowledge:bases', 'knowledge:plan-list'];
  expect((await costs(() => {})).length).toBeGreaterThan(5);

  const write = (path: string, text: string) => () => {
    files[path] = text;
    countChangedFiles('A', [path]);
  };
  expect(await costs(write(FIRST, '雨停了。'))).toEqual([]);
  expect(await costs(write(SUMMARY, '## 摘要\n雨停'))).toEqual([SUMMARY, ...records]);
  expect(await costs(write(CARD, '- 版本：2'))).toEqual([CARD, ...records]);
  // Written by this window, a plan is another one before the catalogue says so.
  expect(await costs(() => invalidateBookStats('A'))).toEqual(expect.arrayContaining([CARD, ...records]));
});

test('a silent service keeps no figure of the folder from its writer, and is heard when it answers', async () => {
  const { invoke: answers, ...deps } = bookWith({ [FIRST]: '雨下了一夜。' });
  let speak = () => {};
  const spoken = new Promise<void>((end) => {
    speak = end;
  });
  const invoke = (async (channel: 'hooks:list', arg: { workspaceId: string }) => {
    if (channel === 'hooks:list') await spoken;
    return answers(channel, arg);
  }) as typeof answers;
  const load = () => fetchBookStats('S', {}, { ...deps, invoke, now: () => 0 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const first = load();
  // The loader comes with the first book.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(3_000);
  vi.useRealTimers();
  const stats = await first;
  expect([stats.chapters, readStatsOf(stats).chapters, readStatsOf(stats).hooks]).toEqual([1, stats, null]);

  expect(isBookStatsFresh('S', 1)).toBe(true);
  speak();
  await expect.poll(() => isBookStatsFresh('S', 1)).toBe(false);
  const complete = await load();
  expect(readStatsOf(complete).hooks).toBe(complete);
  expect(isBookStatsFresh('S', 1)).toBe(true);
});

test('an answer that a change has overtaken counts for nobody, however late it comes', async () => {
  const { invoke: answers, ...deps } = bookWith({ [FIRST]: '雨下了一夜。' });
  const hook = { id: 'h', title: '玉佩', status: 'planted' };
  const speak: (() => void)[] = [];
  let hooks: object[] = [];
  const invoke = (async (channel: string, arg: object) => {
    if (channel !== 'hooks:list') return answers(channel as 'hooks:list', arg as { workspaceId: string });
    const items = hooks;
    if (speak.length === 0) await new Promise<void>((end) => speak.push(end));
    return { items };
  }) as typeof answers;
  const load = () => fetchBookStats('L', {}, { ...deps, invoke, now: () => 0 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const first = load();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  hooks = [hook];
  invalidateBookStats('L');
  await vi.advanceTimersByTimeAsync(3_000);
  vi.useRealTimers();
  await first;
  const second = load();
  setTimeout(speak[0]!, 50);
  expect((await second).hooks.planted).toBe(1);
});

test('an answer that comes while the folder is still read brings its figures, too', async () => {
  const { invoke: answers, ...deps } = bookWith({ [FIRST]: '雨下了一夜。', [SUMMARY]: '## 摘要\n雨夜' });
  const after = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const invoke = (async (channel: 'hooks:list', arg: { workspaceId: string }) => {
    if (channel === 'hooks:list') await after(2_500);
    return answers(channel, arg);
  }) as typeof answers;
  const readFile = async (id: string, path: string) => {
    await after(1_000);
    return deps.readFile(id, path);
  };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const first = fetchBookStats('R', {}, { ...deps, invoke, readFile, now: () => 0 });
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(readStatsOf(await first).hooks).toBeNull();
  expect(isBookStatsFresh('R', 1)).toBe(false);
});

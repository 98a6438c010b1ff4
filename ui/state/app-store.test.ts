// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

type Answer = unknown | ((payload: never) => unknown);

/** The core as a window sees it: each channel answers a value, or what its function makes of the payload. */
const answers: Record<string, Answer> = {};
const calls: { channel: string; payload: unknown }[] = [];

beforeEach(() => {
  for (const channel of Object.keys(answers)) delete answers[channel];
  calls.length = 0;
  Object.assign(answers, {
    'auth:restore': { authenticated: true, profile: { userId: 'u' }, keychain: 'os-keychain' },
    'settings:get': { settings: { theme: 'dark' }, keychain: 'os-keychain' },
    'workspace:list': [{ id: 'A' }, { id: 'B' }],
    'node:children': [],
  });
  vi.stubGlobal('nimbra', {
    async invoke(channel: string, payload: unknown) {
      calls.push({ channel, payload });
      const answer = answers[channel];
      if (answer === undefined) throw { code: 'INTERNAL', message: '' };
      return typeof answer === 'function' ? answer(payload) : answer;
    },
  });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
  location.hash = '';
});

/** A new window; its kind follows from its address. */
async function openWindow(hash = '') {
  vi.resetModules();
  location.hash = hash;
  await import('../window/nav');
  return (await import('./app-store')).useApp;
}

const fail =
  (code: string, message = '') =>
  () =>
    Promise.reject({ code, message });

/** Answers that a test gives in the order it likes. */
function heldBack(channel: string) {
  const held: { payload: unknown; answer: (value: unknown) => void; fail: (error: unknown) => void }[] = [];
  answers[channel] = (payload: unknown) =>
    new Promise((answer, refuse) => held.push({ payload, answer, fail: refuse }));
  return held;
}

const settled = () => new Promise((done) => setTimeout(done));

test('a start signs in, opens the first workspace and counts as booted', async () => {
  const app = await openWindow();
  await app.getState().boot();
  expect(app.getState()).toMatchObject({
    booted: true,
    authenticated: true,
    currentWorkspaceId: 'A',
    wsHome: false,
    settings: { theme: 'dark' },
  });
});

test.each([
  { channel: 'auth:restore', authenticated: false },
  { channel: 'settings:get', authenticated: true },
])('a start that fails at "$channel" is over all the same', async ({ channel, authenticated }) => {
  const app = await openWindow();
  answers[channel] = fail('TIMEOUT', '超时');
  await app.getState().boot();
  expect(app.getState()).toMatchObject({
    booted: true,
    authenticated,
    workspaces: [],
    toast: { kind: 'err', text: '超时' },
  });
});

test('a service that does not answer holds up no start: the books of this computer are there', async () => {
  const own = { id: 'A', hostIsMe: true, localPath: '/书' };
  answers['workspace:list'] = [own, { id: 'B' }];
  await (await openWindow()).getState().boot();

  vi.useFakeTimers();
  heldBack('agent:preset-query');
  const list = heldBack('workspace:list');
  const app = await openWindow();
  const start = app.getState().boot();
  await vi.advanceTimersByTimeAsync(10_000);
  await start;
  expect(app.getState()).toMatchObject({ booted: true, workspaces: [{ id: 'A' }], workspacesMissing: true });

  list[0]!.answer([own, { id: 'B' }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(app.getState()).toMatchObject({ workspaces: [{ id: 'A' }, { id: 'B' }], workspacesMissing: false });
});

test.each([
  [{ code: 'NOT_HOSTED', message: '模型不在本机' }, '助手不在本机（NOT_HOSTED）'],
  [
    { code: 'DAILY_TRAFFIC_EXCEEDED', message: 'x' },
    '今日传输流量已用完（美东时间 0 点重置）（DAILY_TRAFFIC_EXCEEDED）',
  ],
  [{ code: 'TIMEOUT', message: '超时' }, '超时'],
  [null, '请求失败'],
])('handleError %j', async (error, text) => {
  const app = await openWindow();
  app.getState().handleError(error);
  expect(app.getState().toast).toEqual({ kind: 'err', text });
});

test('signing out closes every page and drops what is still on its way', async () => {
  const app = await openWindow();
  await app.getState().boot();
  app.getState().openTab('chapter', { bookId: 'B' });
  const list = heldBack('workspace:list');
  const late = app.getState().refreshWorkspaces();
  await app.getState().logout();
  list[0]!.answer([{ id: 'A' }]);
  await late;
  expect(app.getState()).toMatchObject({ authenticated: false, workspaces: [], currentWorkspaceId: null });
  expect(app.getState().tabs.map(({ key }) => key)).toEqual(['dashboard']);
});

test('the window of a file keeps it through an expired sign-in and takes up the next one', async () => {
  const app = await openWindow('#doc?id=n1');
  await app.getState().boot();
  const file = { currentWorkspaceId: 'B', openNodeId: 'n1', openNodePath: '第1章.md', editorDirty: true };
  app.setState(file);
  app.getState().resetSession();
  expect(app.getState()).toMatchObject({ ...file, authenticated: false });

  await app.getState().resumeSession();
  expect(app.getState()).toMatchObject({ ...file, authenticated: true, openFileUnlisted: false });

  answers['workspace:list'] = [{ id: 'A' }];
  await app.getState().refreshWorkspaces();
  expect(app.getState()).toMatchObject({ ...file, openFileUnlisted: true });
});

test('a workspace that leaves the list gives way to the first one', async () => {
  const app = await openWindow();
  await app.getState().boot();
  app.getState().openWorkspace('B');
  answers['workspace:list'] = [{ id: 'C' }];
  await app.getState().refreshWorkspaces();
  expect(app.getState().currentWorkspaceId).toBe('C');
  answers['workspace:list'] = [];
  await app.getState().refreshWorkspaces();
  expect(app.getState()).toMatchObject({ currentWorkspaceId: null, nodes: [], wsHome: false });
});

test('a list that comes in parts is shown, and takes no workspace away', async () => {
  const app = await openWindow();
  await app.getState().boot();
  app.getState().openWorkspace('B');
  answers['workspace:list'] = () =>
    Promise.reject({ code: 'LIST_INCOMPLETE', message: '', detail: [{ id: 'C' }, { id: 'A' }] });
  await app.getState().refreshWorkspaces();
  expect(app.getState()).toMatchObject({ currentWorkspaceId: 'B', workspacesMissing: true });
  expect(app.getState().workspaces.map(({ id }) => id)).toEqual(['C', 'A', 'B']);
});

test('a list that was asked for before a book was made does not take it away again', async () => {
  const app = await openWindow();
  await app.getState().boot();
  const lists = heldBack('workspace:list');
  const early = app.getState().refreshWorkspaces();
  const late = app.getState().refreshWorkspaces();
  lists[1]!.answer([{ id: 'A' }, { id: 'new' }]);
  await late;
  app.getState().openWorkspace('new');
  lists[0]!.answer([{ id: 'A' }]);
  await early;
  expect(app.getState()).toMatchObject({
    currentWorkspaceId: 'new',
    workspaces: [{ id: 'A' }, { id: 'new' }],
  });
});

test('of two folders asked for, the last one shows, whichever answers first', async () => {
  const app = await openWindow();
  app.setState({ currentWorkspaceId: 'A' });
  const folders = heldBack('node:children');
  const first = app.getState().browse('一');
  const second = app.getState().browse('二');
  folders[1]!.answer([{ path: '二/a' }]);
  await second;
  folders[0]!.fail({ code: 'TIMEOUT', message: '超时' });
  await first;
  expect(app.getState()).toMatchObject({ nodes: [{ path: '二/a' }], nodesLoading: false, toast: null });
});

test('a refresh that nobody asked for fails without a word, and the listing counts as outdated', async () => {
  const app = await openWindow();
  app.setState({ currentWorkspaceId: 'A', wsHome: false });
  const folders = heldBack('node:children');
  const first = app.getState().refreshCurrentView();
  folders[0]!.answer([]);
  await first;
  const refresh = app.getState().refreshCurrentView({ background: true });
  folders[1]!.fail({ code: 'NETWORK', message: '网络连接失败' });
  await refresh;
  // Empty as it was, which is more than nothing known of it.
  expect(app.getState()).toMatchObject({ nodesOf: '', nodesOutdated: true, toast: null });
});

test('a tree on its way for another workspace neither shows nor holds up the next one', async () => {
  const app = await openWindow();
  app.getState().openWorkspace('A');
  const trees = heldBack('node:tree');
  app.getState().setFileCategory('draft');
  app.getState().openWorkspace('B');
  app.getState().setFileCategory('draft');
  trees[0]!.answer([{ path: 'A 的树' }]);
  await settled();
  expect(app.getState()).toMatchObject({ tree: null, treeLoading: true });
  trees[1]!.answer([{ path: 'B 的树' }]);
  await settled();
  expect(app.getState()).toMatchObject({ tree: [{ path: 'B 的树' }], treeLoading: false });
});

test('a refresh of the annotations reads as many as were loaded, newest first', async () => {
  const app = await openWindow();
  const stored = Array.from({ length: 170 }, (_, index) => ({
    id: String(index),
    createdAt: new Date(index * 1000).toISOString(),
  }));
  answers['annotation:list'] = ({ cursor, limit }: { cursor?: string; limit: number }) => {
    const to = Number(cursor ?? 0) + limit;
    const items = stored.slice(to - limit, to);
    return { items, nextCursor: String(to), hasMore: to < stored.length, total: stored.length };
  };
  app.setState({ openNodeId: 'f', annotations: new Array(120).fill({}) });
  await app.getState().refreshAnnotations();
  expect(app.getState().annotations).toHaveLength(150);
  expect(app.getState().annotations[0]!.id).toBe('149');
  await app.getState().loadMoreAnnotations();
  expect(app.getState()).toMatchObject({ annotationsHasMore: false, annotationsTotal: 170 });
  expect(app.getState().annotations).toHaveLength(170);
});

test('a refresh under way does not take annotations away that were loaded meanwhile', async () => {
  const app = await openWindow();
  const pages = heldBack('annotation:list');
  const answer = (at: number) => {
    const items = Array.from({ length: 50 }, (_, index) => ({ id: `${index}`, createdAt: 0 }));
    pages[at]!.answer({ items, nextCursor: 'next', hasMore: true, total: 500 });
    return settled();
  };
  app.setState({ openNodeId: 'f', annotations: new Array(50).fill({}), annotationsHasMore: true });
  const refreshed = app.getState().refreshAnnotations({ silent: true });
  const loaded = app.getState().loadMoreAnnotations();
  await answer(1);
  await answer(2);
  await loaded;
  expect(app.getState().annotations).toHaveLength(100);
  await answer(0);
  await answer(3);
  await answer(4);
  await refreshed;
  expect(app.getState().annotations).toHaveLength(100);
});

test('a mark of somebody editing lasts eight seconds after the latest notice', async () => {
  const app = await openWindow();
  vi.useFakeTimers();
  const { markAnnotationEditing, isAnnotationBeingEdited } = app.getState();
  markAnnotationEditing('a', true);
  vi.advanceTimersByTime(5_000);
  markAnnotationEditing('a', true);
  vi.advanceTimersByTime(7_900);
  expect(isAnnotationBeingEdited('a')).toBe(true);
  vi.advanceTimersByTime(400);
  expect(isAnnotationBeingEdited('a')).toBe(false);
  expect(app.getState().editingAnnotations).toEqual({});
});

test('no way leads out of an editor with unsaved text without asking', async () => {
  const app = await openWindow();
  const ask = vi.fn(() => false);
  vi.stubGlobal('confirm', ask);
  app.getState().setRoute('write');
  app.getState().setRoute('editor');
  const discardChanges = vi.fn();
  app.setState({ editorDirty: true, discardChanges });
  const { setRoute, setActiveTab, openTab, closeTab } = app.getState();
  for (const leave of [
    () => setRoute('write'),
    () => setActiveTab('dashboard'),
    () => openTab('chapter', { bookId: 'A' }),
    () => closeTab('write'),
  ]) {
    leave();
    expect(app.getState().route).toBe('editor');
  }
  expect(ask).toHaveBeenCalledTimes(4);
  expect(discardChanges).not.toHaveBeenCalled();
  ask.mockReturnValue(true);
  setRoute('write');
  expect(app.getState()).toMatchObject({ route: 'write', editorDirty: false });
  expect(discardChanges).toHaveBeenCalledTimes(1);
});

test('a hint is taken once, by the page and the book that it names', async () => {
  const app = await openWindow();
  const { openMode, openSettleFor, takeRouteHint } = app.getState();
  openMode('chapter', 'chapter:1');
  expect(takeRouteHint('chapter', 'A')).toBeNull();
  expect(takeRouteHint('chapter')).toBe('chapter:1');
  expect(takeRouteHint('chapter')).toBeNull();

  app.getState().openTab('settle', { bookId: 'A' });
  openSettleFor({ workspaceId: 'B', path: '第3章.md', chapter: 3 });
  expect(app.getState().activeTab).toBe('settle@B');
  expect(takeRouteHint('settle', 'B')).toBe('single');
});

test.each([
  [false, false, 't1'],
  [true, false, null],
  [false, true, null],
])('a task opens its drawer unless it came by itself (%s) or somebody writes (%s)', async (...row) => {
  const [isAutomatic, isWriting, drawer] = row;
  const app = await openWindow();
  const start = { title: '选题雷达', note: '', isAutomatic };
  app.getState().applyAgentTaskPush({ taskId: 't1', workspaceId: 'A', start }, isWriting);
  expect(app.getState().agentRunDrawerTaskId).toBe(drawer);
  expect(Object.keys(app.getState().agentActivities)).toEqual(['t1']);
});

test('a prompt for a book in cloud storage goes to the cloud writer, without a request', async () => {
  const app = await openWindow();
  app.setState({ workspaces: [{ id: 'C', storageMode: 'cloud' }] as never });
  app.getState().handToAgentWindow('写第三章', { workspaceId: 'C', stage: 'write' });
  expect(app.getState().cloudWriterDraft).toEqual({ prompt: '写第三章', workspaceId: 'C', stage: 'write' });
  expect(calls).toEqual([]);

  answers['window:open-agent-center'] = fail('INTERNAL', '打不开');
  app.getState().handToAgentWindow('写第三章', { workspaceId: 'A' });
  await settled();
  expect(calls[0]).toMatchObject({ channel: 'window:open-agent-center', payload: { draft: '写第三章' } });
  expect(app.getState().toast).toEqual({ kind: 'err', text: '打不开' });
});

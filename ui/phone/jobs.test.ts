import { afterEach, expect, test, vi } from 'vitest';
import { assistantDraftPath } from '../book/layout';
import type { OneClickEngine } from '../oneclick/engine';
import { hashText } from '../oneclick/job-run';
import { useOneClick } from '../oneclick/one-click-store';
import { makeRun } from '../oneclick/testing';
import { agent, human, ID, phoneLink, WS } from './testing';

const CHAPTER = '正文/第001章.md';

type Link = ReturnType<typeof phoneLink>;
const ended = (link: Link, times = 1) =>
  vi.waitFor(() => expect(link.of('finish')).toHaveLength(times)).then(() => link.of('finish').at(-1)!);

afterEach(() => useOneClick.setState({ runs: {}, openFor: null }));

test('a failure ends the job only before the author has begun to talk with the workbench', async () => {
  const answers = {
    'sync:force-scan': () => {
      throw new Error('该空间不由本机托管');
    },
    'sync:status': () => {
      throw new Error('读不到');
    },
  };
  const link = phoneLink({}, answers);
  link.run({ kind: 'sync-management' });
  expect(await ended(link)).toMatchObject({ ok: false, error: '读不到', replyBody: '' });
  link.run({ kind: 'sync-management' }, [agent('好'), human('【目录管理】{"action":"scan"}')]);
  expect(await ended(link, 2)).toMatchObject({
    ok: true,
    annotationStatus: 'waiting_user',
    replyBody: '该空间不由本机托管',
  });
});

test('a question that is asked again gets the same answer, and nothing is done twice', async () => {
  const scans: unknown[] = [];
  const link = phoneLink(
    {},
    {
      'sync:force-scan': () => void scans.push(1),
      'sync:status': () => ({}),
      'sync:skipped-list': () => [],
    },
  );
  const replies = [agent('好'), human('【目录管理】{"action":"scan"}', '2')];
  link.run({ kind: 'sync-management' }, replies);
  link.run({ kind: 'sync-management' }, replies);
  const first = await ended(link, 2);
  link.run({ kind: 'sync-management' }, replies);
  expect(await ended(link, 3)).toEqual(first);
  expect(scans).toHaveLength(1);
  link.run({ kind: 'sync-management' }, [...replies, agent('扫过了', '3'), human(replies[1]!.body, '4')]);
  await ended(link, 4);
  expect(scans).toHaveLength(2);
});

test('a cover that is stopped while it is drawn leaves no preview and no answer', async () => {
  let draw = (_: object) => {};
  const saved: unknown[] = [];
  const link = phoneLink(
    {},
    {
      'book-cover:generate': () => new Promise((done) => (draw = done)),
      'book-cover:preview-save': (arg) => void saved.push(arg),
    },
  );
  const job = { kind: 'book-cover', title: '夜雨', author: '子瞻', synopsis: '雨', size: '', model: 'p/m' };
  link.run(job);
  await vi.waitFor(() => expect(link.of('progress')).toHaveLength(1));
  link.tell({ type: 'stop', taskId: 'task', workspaceId: WS });
  draw({ dataUrl: '' });
  await new Promise((done) => setTimeout(done));
  expect([saved, link.of('finish')]).toEqual([[], []]);
});

test('a cover is taken, kept elsewhere or given up, and its preview goes', async () => {
  const preview = `写作任务/书籍封面-预览-${ID}.png`;
  for (const [said, reply] of [
    ['确认', '已设为书籍封面。'],
    ['【封面】已保存到云空间', '已保存到云空间并清理封面预览。'],
    ['放弃', '已放弃这次封面预览。'],
  ] as const) {
    const link = phoneLink({ [preview]: 'png' });
    link.run({ kind: 'book-cover', model: 'p/m' }, [agent('好'), human(said)]);
    expect(await ended(link)).toMatchObject({ replyBody: reply, annotationStatus: 'resolved' });
    expect(link.book.files.has(preview)).toBe(false);
  }
});

test('an audit needs chapters, and leaves its report in the book', async () => {
  const link = phoneLink({ [CHAPTER]: '雨停了。' });
  link.run({ kind: 'ai-audit', from: 5, to: 9 });
  expect(await ended(link)).toMatchObject({ ok: false, error: '选定范围内没有可检测的正文' });
  link.run({ kind: 'ai-audit', from: 1, to: 9 });
  expect(await ended(link, 2)).toMatchObject({ ok: true, wroteFiles: true });
  expect([...link.book.files.keys()].some((path) => path.startsWith('AI味检测/夜雨-第001至001章'))).toBe(
    true,
  );
});

test('an assistant that objects to what it was told to revise is heard on the phone', async () => {
  const draft = '# 第1章 渡口\n\n雨停了。';
  const remark = { severity: 'warn', dimension: '伏笔', title: '雨没有来由', evidence: '雨停了' };
  const audit = JSON.stringify({ verdict: 'revise', observations: [remark] });
  const said = {
    role: 'assistant',
    content: '我先看看。雨在序章里下过，不用改。',
    meta_json: '{"answerAt":5}',
  };
  const link = phoneLink(
    { [CHAPTER]: draft, '写作任务/第001章-审稿.json': audit },
    {
      'skills:list': () => ({ items: [] }),
      'knowledge:inject-preview': () => ({ items: [], text: '' }),
      'local-agent:chat-create': () => ({ id: 'c' }),
      'local-agent:chat-rename': () => ({}),
      'local-agent:chat-send': () =>
        link.tell({ chatId: 'c', event: { type: 'done', ok: true, changedFiles: [] } }),
      'local-agent:chat-messages': () => [{ role: 'user', content: '修订' }, said],
    },
  );
  const seen = { draftHash: hashText(draft), auditHash: hashText(audit), localIds: [], agentIndexes: [0] };
  link.run({ kind: 'chapter-action', chapter: 1, action: 'revise', model: 'p/m', ...seen });
  expect(await ended(link)).toMatchObject({
    ok: false,
    error: `助手没有更新「${CHAPTER}」，请检查任务记录后重试。助手说：雨在序章里下过，不用改。`,
  });
});

test.each([
  ['雨停了。\r\n风起了。\r\n', '雨又下了。'],
  ['雨没停。\n风起了。', '雨没停。\n风起了。'],
])(
  'after a revision from the phone, %j counts as %j when the author’s edits are measured',
  async (original, measured) => {
    const draft = '雨停了。\n风起了。';
    const remark = { severity: 'warn', dimension: '伏笔', title: '雨没有来由', evidence: '雨停了' };
    const audit = JSON.stringify({ verdict: 'revise', observations: [remark] });
    const link = phoneLink(
      { [CHAPTER]: draft, '写作任务/第001章-审稿.json': audit, [assistantDraftPath(1)]: original },
      {
        'skills:list': () => ({ items: [] }),
        'knowledge:inject-preview': () => ({ items: [], text: '' }),
        'local-agent:chat-create': () => ({ id: 'c' }),
        'local-agent:chat-rename': () => ({}),
        'local-agent:chat-send': () => {
          link.book.files.set(CHAPTER, '雨又下了。');
          link.tell({ chatId: 'c', event: { type: 'done', ok: true, changedFiles: [CHAPTER] } });
        },
      },
    );
    const seen = { draftHash: hashText(draft), auditHash: hashText(audit), localIds: [], agentIndexes: [0] };
    link.run({ kind: 'chapter-action', chapter: 1, action: 'revise', model: 'p/m', ...seen });
    expect(await ended(link)).toMatchObject({ ok: true });
    expect(link.book.files.get(assistantDraftPath(1))).toBe(measured);
  },
);

test('only a refusal keeps the assistant from trying with the phone’s own words', async () => {
  const link = phoneLink(
    {},
    {
      'knowledge:plan-get': () => {
        throw new Error('连不上');
      },
    },
  );
  const replied = (times: number) =>
    vi.waitFor(() => expect(link.of('reply')).toHaveLength(times)).then(() => link.of('reply').at(-1)!);
  link.compose({ kind: 'settle', chapter: 7 });
  expect(await replied(1)).toMatchObject({ fatal: true, error: expect.stringContaining('没有找到第 7 章') });
  link.compose({ kind: 'plan-step', planId: 'p', stepKey: 'world' });
  expect(await replied(2)).toMatchObject({ fatal: false, error: '连不上' });
  link.compose({ kind: 'chapter-workbench', chapter: 1 });
  expect(await replied(3)).toMatchObject({ fatal: true, error: '「chapter-workbench」不是单轮任务' });

  const offline = phoneLink({}, {}, { syncProfile: () => Promise.reject(new Error('无法同步最新书档案')) });
  offline.compose({ kind: 'anchor' });
  await vi.waitFor(() => expect(offline.of('reply')).toMatchObject([{ fatal: true }]));
});

test('the end of a job is told by its outcome', () => {
  const link = phoneLink({});
  const finished = { type: 'finished', taskId: 't', workspaceId: WS, job: { kind: 'settle', chapter: 3 } };
  link.tell({ ...finished, ok: true });
  link.tell({ ...finished, ok: false });
  link.tell({ ...finished, job: { kind: 'radar' }, ok: true });
  link.tell({ ...finished, job: { kind: 'radar' }, ok: false });
  expect(link.notices).toEqual([
    '第 3 章的结算结果写好了',
    '手机下发的「章节结算」没有做完',
    '自动扫描的「选题雷达」没有做完',
  ]);
});

// Runs of the one-click engine.

const set = (run: Parameters<typeof makeRun>[1], jobs: Parameters<typeof makeRun>[0] = [{ kind: 'step' }]) =>
  useOneClick.getState().setRun(makeRun(jobs, { workspaceId: WS, ...run }));

function engineWith(calls: string[]): () => OneClickEngine {
  const call = (name: string) => async () => void calls.push(name);
  const engine = {
    startBatch: async () => {
      calls.push('startBatch');
      set({ state: 'running', mode: 'batch', startedAt: 5 });
    },
    pause: call('pause'),
    resume: call('resume'),
    skipJob: call('skipJob'),
  };
  return () => engine as unknown as OneClickEngine;
}
const BATCH = { kind: 'batch', count: 3 };

test('a batch is begun once, followed while it runs, and answered when it stops', async () => {
  const calls: string[] = [];
  const link = phoneLink({}, {}, { engine: engineWith(calls) });
  link.run(BATCH);
  await vi.waitFor(() => expect(link.of('progress')).toMatchObject([{ text: '[0/1] step · 生成中' }]));
  set({ state: 'done', mode: 'batch', batch: { from: 4, count: 3 } });
  expect(await ended(link)).toMatchObject({
    annotationStatus: 'resolved',
    replyBody: expect.stringMatching(/^【按批连写 · 已完成】《夜雨》第 4–6 章写好并结算了/),
  });
  // The service has not heard the answer: it is given again, and no other batch begins.
  link.run(BATCH);
  await ended(link, 2);
  expect(calls).toEqual(['startBatch']);
  link.jobs.dispose();
});

test('a job whose run was given up begins anew when it is handed over again', async () => {
  const calls: string[] = [];
  const link = phoneLink({}, {}, { engine: engineWith(calls) });
  link.run(BATCH, [agent('这次运行已经在电脑上放弃了')]);
  await vi.waitFor(() => expect(link.of('progress')).toHaveLength(1));
  expect(calls).toEqual(['startBatch']);
  link.jobs.dispose();
});

test('a command that was carried out is not carried out again', async () => {
  const calls: string[] = [];
  const link = phoneLink({}, {}, { engine: engineWith(calls) });
  set({ state: 'paused', pause: { reason: 'error', message: '断了' } });
  const replies = [agent('已暂停'), human('跳过', '2')];
  link.run(BATCH, replies);
  await ended(link);
  link.run(BATCH, replies);
  await ended(link, 2);
  expect(calls).toEqual(['skipJob']);
  link.run(BATCH, [agent('已暂停'), human('谢谢')]);
  const { replyBody } = await ended(link, 3);
  expect(replyBody).toMatch(/^【按批连写 · 没有执行】看不懂这条回复「谢谢」/);
});

test('a step that is being skipped is no pause', async () => {
  let skipped = () => {};
  const skipJob = () => new Promise<void>((done) => (skipped = done));
  const link = phoneLink({}, {}, { engine: () => ({ skipJob }) as unknown as OneClickEngine });
  set({ state: 'paused', pause: { reason: 'error', message: '断了' } });
  link.run(BATCH, [agent('已暂停'), human('跳过', '2')]);
  await new Promise((done) => setTimeout(done));
  expect(link.of('finish')).toEqual([]);
  set({ state: 'running' });
  skipped();
  await vi.waitFor(() => expect(link.of('progress')).toHaveLength(1));
  expect(link.of('finish')).toEqual([]);
  link.jobs.dispose();
});

test('a stop reaches a run that is still being started, and only the run that was meant', async () => {
  const calls: string[] = [];
  let synced = () => {};
  const syncProfile = () => new Promise<void>((done) => (synced = done));
  const link = phoneLink({}, {}, { engine: engineWith(calls), syncProfile });
  link.run(BATCH);
  link.tell({ type: 'stop', taskId: 'task', workspaceId: WS, job: BATCH });
  synced();
  await vi.waitFor(() => expect(calls).toEqual(['startBatch', 'pause']));

  const attach = { kind: 'oneclick-attach', mode: 'batch', startedAt: 4 };
  for (const job of [attach, { kind: 'settle-review', chapter: 1 }]) {
    link.tell({ type: 'stop', taskId: 'other', workspaceId: WS, job });
  }
  expect(calls).toHaveLength(2);
  link.run(attach);
  expect(await ended(link)).toMatchObject({
    replyBody: expect.stringContaining('这次运行已不存在或已经更换'),
    annotationStatus: 'resolved',
  });
});

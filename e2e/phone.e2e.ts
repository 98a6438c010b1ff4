import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AnnotationReplyEntry } from '../common/records/annotation';
import { type Book, hostBook, takePhone } from './book';
import { createWorld, type World } from './world';

const LATE = { timeout: 240_000, interval: 500 };
const CHAPTER_1 = '正文/第001章_渡口.md';

let world: World;
let book: Book;
let phone: Awaited<ReturnType<typeof takePhone>>;

beforeAll(async () => {
  world = await createWorld();
  const scene = '雨下了一夜。林风站在渡口，手里攥着半张残卷。船夫没有问他要去哪里。';
  book = await hostBook(world, {
    [CHAPTER_1]: `# 第1章 渡口\n\n${`${scene}\n\n`.repeat(12)}`,
    '正文/第002章_对岸.md': `# 第2章 对岸\n\n${'对岸没有灯。他数着自己的脚步，第七步踩进了水里。\n\n'.repeat(12)}`,
  });
  phone = await takePhone(world);
});
afterAll(() => world?.end());

const has = (path: string) => existsSync(join(book.folder, path));
const textOf = (path: string) => book.bytes(path).toString();
const jsonOf = (path: string) => JSON.parse(textOf(path));

/** Sends a job as the phone does: in an annotation on a file of the book. */
async function send(job: object): Promise<string> {
  const body = `请处理\n<!--nimbra-job ${JSON.stringify({ v: 1, ...job })}-->`;
  const { id: fileId } = await book.node(CHAPTER_1);
  const place = { fileId, startLine: 0, endLine: 0 };
  const { data } = await phone('POST', '/api/v1/annotations', {
    ...{ ...place, body, assignToAgent: true, executor: 'desktop' },
  });
  return data.annotation.id;
}

const annotation = async (id: string) => (await phone('GET', `/api/v1/annotations/${id}`)).data;

/** The desktop's answer to the author's last word. */
async function answered(id: string): Promise<{ readonly body: string; readonly status: string }> {
  const isAnswered = async () => {
    const { replies, agentTaskStatus, agentError } = await annotation(id);
    if (agentTaskStatus === 'dead' || agentTaskStatus === 'failed') return agentError;
    const last = (replies as AnnotationReplyEntry[]).at(-1);
    return last !== undefined && last.authorKind !== 'human';
  };
  await expect.poll(isAnswered, LATE).toBeTruthy();
  const { replies, status, agentError } = await annotation(id);
  return { body: replies.at(-1)?.body ?? agentError, status };
}

const reply = (id: string, label: string, command: object | string = '') =>
  phone('POST', `/api/v1/annotations/${id}/replies`, {
    body: `${label}${typeof command === 'string' ? command : JSON.stringify(command)}`,
  });

const markerIn = (body: string, name: string) =>
  JSON.parse(new RegExp(`<!--nimbra-${name} (.*)-->$`).exec(body)![1]!);

test('a hosted book has a snapshot of its state', async () => {
  const path = '写作任务/驾驶舱快照.json';
  await expect.poll(() => has(path) && jsonOf(path).chapters, LATE).toBe(2);
  expect(jsonOf(path)).toMatchObject({ v: 1, book: '夜雨', unsettled: [1, 2], next: { key: 'settle' } });
});

test('a chapter is settled from the phone, and nothing of it is written twice', async () => {
  const settled = await answered(await send({ kind: 'settle', chapter: 1 }));
  expect(settled.status).toBe('resolved');
  expect(has('章节结算/第001章-待确认.json')).toBe(true);

  const id = await send({ kind: 'settle-review', chapter: 1 });
  expect(await answered(id)).toEqual({
    body: '结算结果已准备好，请在手机逐项核对并应用。',
    status: 'waiting_user',
  });
  const { result } = jsonOf(`章节结算/第001章-手机确认-${id}.json`);
  const all = (items: readonly unknown[]) => [...items.keys()];
  await reply(id, '【章节结算】', {
    newIdx: all(result.newHookCandidates),
    opIdx: [],
    canonIdx: all(result.canonUpdates),
    thrillIdx: all(result.thrills),
    planningIdx: [],
    saveSummary: true,
    growth: {},
  });
  const { body, status } = await answered(id);
  expect([body, status]).toEqual([expect.stringMatching(/^已写入：/), 'resolved']);
  expect(textOf('章节结算/第001章-摘要.md')).toContain('## 摘要');
  expect(has('章节结算/第001章-待确认.json')).toBe(false);
});

test('a chapter is written from the phone as long as it is what the phone has seen', async () => {
  const bench = await send({ kind: 'chapter-workbench', chapter: 3 });
  expect((await answered(bench)).status).toBe('waiting_user');
  const path = `写作任务/逐章写作-手机-${bench}.json`;
  const { draftHash, auditHash, routes } = jsonOf(path);
  expect(draftHash).toBe('811c9dc5:0');

  const texts = { title: '灯', intent: '林风找到第一盏灯', must: '', mustNot: '' };
  await reply(bench, '【逐章写作】', { action: 'save-intent', ...texts, targetWords: 0 });
  expect(await answered(bench)).toEqual({ body: '请填写有效的目标字数', status: 'waiting_user' });
  await reply(bench, '【逐章写作】', { action: 'save-intent', ...texts, targetWords: 2500 });
  await answered(bench);
  expect(jsonOf(path)).toMatchObject({ intent: texts.intent, targetWords: 2500, hasDraft: false });

  const model = routes.resolved.write;
  const write = { kind: 'chapter-action', chapter: 3, action: 'write', model, draftHash, auditHash };
  expect(await answered(await send(write))).toEqual({
    body: '第 3 章正文已写入，请刷新工作台查看自检。',
    status: 'resolved',
  });
  const draft = textOf(jsonOf(path).path);
  expect(draft.length).toBeGreaterThan(100);
  expect((await answered(await send({ ...write, overwrite: true }))).body).toContain('本章正文已变化');
  expect(textOf(jsonOf(path).path)).toBe(draft);
});

test('each workbench of the phone answers with what it shows', async () => {
  const cases = [
    [{ kind: 'sync-management' }, /^目录状态已更新。\n<!--nimbra-sync /],
    [{ kind: 'book-resources' }, '作品资料已更新，请在手机查看。', '写作任务/作品资料-手机-'],
    [{ kind: 'reference-shelf' }, '参考书架已更新，可在手机继续操作。', '写作任务/参考书架-手机-'],
    [{ kind: 'blueprint-workbench' }, '蓝图规划已连接，可在手机继续操作。', '写作任务/蓝图规划-手机-'],
    [
      { kind: 'rebuild-workbench', from: 1, to: 9, budget: 20_000 },
      '重建工作台已准备，请在手机查看。',
      '导入重建/手机工作台-',
    ],
    [{ kind: 'ai-audit', from: 1, to: 2 }, /^已检测 2 章，.*报告已保存到 AI味检测\//],
    [{ kind: 'anchor' }, /立项规划\/锚点卡\.md/],
  ] as const;
  for (const [job, body, file] of cases) {
    const id = await send(job);
    const answer = await answered(id);
    expect(answer.body, job.kind).toEqual(typeof body === 'string' ? body : expect.stringMatching(body));
    if (file) expect(has(`${file}${id}.json`), job.kind).toBe(true);
  }
  expect(has('立项规划/锚点卡.md')).toBe(true);
}, 300_000);

test('chapters are rebuilt in a batch that the assistant has analysed', async () => {
  const bench = await send({ kind: 'rebuild-workbench', from: 2, to: 2, budget: 20_000 });
  await answered(bench);
  const path = `导入重建/手机工作台-${bench}.json`;
  const { batch, batchToken } = jsonOf(path);
  expect(batch).toMatchObject([{ ch: 2, summaryHash: null }]);
  const analysis = await send({ kind: 'rebuild-analysis', workbenchId: bench, batchToken });
  expect((await answered(analysis)).status).toBe('resolved');
  await reply(bench, '【导入重建】', { action: 'review', annotationId: analysis });
  expect((await answered(bench)).body).toBe('本批内容已更新，请在手机继续。');

  const rows = jsonOf(path).review.map(({ ch, sel }: { ch: number; sel: object }) => ({ ch, ...sel }));
  await reply(bench, '【导入重建】', { action: 'apply', rows });
  expect((await answered(bench)).body).toBe('本批已写回；可以继续准备下一批。');
  expect(textOf('章节结算/第002章-摘要.md')).toContain('## 摘要');
  await reply(bench, '【导入重建】', { action: 'apply', rows });
  expect((await answered(bench)).body).toBe('请先读取并核对重建结果。');
});

test('a batch that the phone has begun is written once, whatever happens to the computer', async () => {
  const heal = world.service.fail({ kind: 'slow', ms: 600_000, path: '/api/gateway' });
  const id = await send({ kind: 'batch', count: 3 });
  await expect.poll(async () => (await annotation(id)).agentTaskStatus, LATE).toBe('running');
  await expect
    .poll(
      () =>
        book.page.evaluate(() =>
          Object.keys(localStorage).some((key) => key.startsWith('nimbra.oneClick.v1:')),
        ),
      LATE,
    )
    .toBe(true);
  await world.app.kill();
  heal();
  await world.restart();
  await world.app.window('main');

  const paused = await answered(id);
  expect(paused.body).toMatch(/^【按批连写 · 已暂停】/);
  const { actions } = markerIn(paused.body, 'run');
  expect(actions).toContain('resume');
  await reply(id, actions.includes('rerun') ? '重新执行这一步' : '继续');
  const done = await answered(id);
  expect(done).toMatchObject({ body: expect.stringMatching(/^【按批连写 · 已完成】/), status: 'resolved' });
  expect(markerIn(done.body, 'run')).toMatchObject({ state: 'done', actions: [] });
  expect(['004', '005', '006', '007'].map((chapter) => has(`正文/第${chapter}章.md`))).toEqual([
    ...[true, true, true, false],
  ]);
}, 600_000);

import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Book } from './book';
import { ask } from './bridge';
import { markerIn, type Phone, planOnPhone } from './phone';
import { createWorld, type World } from './world';

let world: World;
let book: Book;
let phone: Phone;

beforeAll(async () => {
  world = await createWorld();
  ({ book, phone } = await planOnPhone(world));
});
afterAll(() => world?.end());

test('a new book is planned by its blueprint, and landed once', async () => {
  const bench = await phone.send({ kind: 'blueprint-workbench' });
  expect((await phone.answered(bench)).body).toBe('蓝图规划已连接，可在手机继续操作。');
  const seen = () => phone.jsonOf(`写作任务/蓝图规划-手机-${bench}.json`);
  const change = async (command: object) => (await phone.say(bench, '【蓝图规划】', command)).body;
  const book = { channel: '男频', genre: '仙侠', wanChars: 100 };
  expect(await change({ action: 'cards', ...book, tags: ['十一个字的标签太长了吧'] })).toContain('标签最多');
  expect(await change({ action: 'cards', ...book })).toBe('故事卡已生成，请选择一个起点。');
  const [{ oneLine, hook }] = seen().cards;
  const story = `${oneLine}${hook}`;
  expect(await change({ action: 'inspire', ...book, story })).toBe('蓝图已生成，请逐项确认。');
  expect(await change({ action: 'edit', key: 'oneLine', value: '少年在渡口捡到半张残卷。' })).toBe(
    '「一句话简介」已保存。',
  );
  expect(await change({ action: 'redo', key: 'world', note: '再冷一点' })).toBe('蓝图已重新生成，请检查。');
  expect(await change({ action: 'land' })).toMatch(/^蓝图已写入，规划第 1–3 步已完成。新建 5 项/);
  expect(seen().blueprint.confirmedAt).not.toBeNull();
  expect(await change({ action: 'land' })).toBe('请先生成尚未写入的蓝图。');
  expect(phone.textOf('立项规划/锚点卡.md')).toContain('少年在渡口捡到半张残卷。');
}, 300_000);

test('the assistant works on the plans of the book', async () => {
  const { items } = await ask(book.page, 'knowledge:plan-list', { workspaceId: book.id });
  const plan = await ask(book.page, 'knowledge:plan-get', { id: items[0]!.id });
  const planId = plan.id;
  const current = plan.steps.find((step) => step.current)!;
  const stale = await phone.ask({ kind: 'plan-step', planId, stepKey: 'position' });
  expect(stale.body).toContain(`规划已经推进到第 4 步「${current.title}」`);
  const rounds = [
    [{ kind: 'plan-step', planId, stepKey: current.key }, `立项规划/第4步-${current.title}.md`],
    [
      { kind: 'plan-review', planId, stepKey: 'world', source: '规划记录' },
      `写作任务/规划建议/${planId}-第3步-世界观.md`,
    ],
    [{ kind: 'anchor' }, '立项规划/锚点卡.md'],
    [{ kind: 'scene-plan', chapter: 1, intent: '上船' }, '写作任务/第001章-场景规划.md'],
    [{ kind: 'segment-plan', chapter: 1 }, '立项规划/分段规划/第001-030章.md'],
    [
      { kind: 'radar', resultPath: '选题雷达/20260102-030405678-雷达.json' },
      '选题雷达/20260102-030405678-雷达.json',
    ],
  ] as const;
  for (const [job, path] of rounds) {
    const { body, status } = await phone.ask(job);
    expect([job.kind, status, phone.has(path)], body).toEqual([job.kind, 'resolved', true]);
  }
  const refusals = [
    [{ kind: 'growth', action: 'review' }, '这本书还没有成长阶梯'],
    [{ kind: 'preference-study' }, '作者修改记录不足 3 条'],
    [{ kind: 'hook-plan-check' }, '还没有伏笔或爽点计划'],
    [{ kind: 'settle', chapter: 9 }, '没有找到第 9 章的正文文件'],
  ] as const;
  for (const [job, reason] of refusals) expect((await phone.ask(job)).body).toContain(reason);
}, 300_000);

test('a plan of hooks is generated, taken over and checked', async () => {
  const generation = await phone.send({ kind: 'hook-plan-generate' });
  expect((await phone.answered(generation)).status).toBe('resolved');
  const review = await phone.send({ kind: 'hook-plan-review', generationId: generation });
  expect((await phone.answered(review)).body).toBe('草稿已准备好，请在手机核对后勾选写入。');
  const { plan } = phone.jsonOf(`写作任务/开写计划确认-手机-${review}.json`);
  const { body } = await phone.say(review, '【开写计划】', {
    hooks: [...plan.hooks.keys()],
    thrills: [...plan.thrills.keys()],
    due: [],
    hookEdits: plan.hooks.map((hook: object, index: number) => ({ index, ...hook })),
    thrillEdits: plan.thrills.map((thrill: object, index: number) => ({ index, ...thrill })),
  });
  expect(body).toBe(`已处理：伏笔 ${plan.hooks.length} 条、爽点 ${plan.thrills.length} 条、收章建议 0 条。`);
  const { items } = await ask(book.page, 'hooks:list', { workspaceId: book.id, status: 'planned' });
  expect(items).toHaveLength(plan.hooks.length);
  const check = await phone.send({ kind: 'hook-plan-check' });
  expect((await phone.answered(check)).status).toBe('resolved');
  expect(phone.jsonOf(`写作任务/开写计划检查-手机-${check}-助手.json`)).toHaveProperty('verdict');
});

test('a reference book is studied, and the study kept', async () => {
  const shelf = await phone.send({ kind: 'reference-shelf' });
  await phone.answered(shelf);
  const seen = () => phone.jsonOf(`写作任务/参考书架-手机-${shelf}.json`);
  const change = async (command: object) => (await phone.say(shelf, '【参考书架】', command)).body;
  const { id: nodeId } = await book.node('参考/江上.txt');
  await change({ action: 'add', kind: 'workspace-file', nodeId });
  const [{ id }] = seen().items;
  await change({ action: 'inspect', id, from: 1, to: 2 });
  expect(seen().selection).toMatchObject({ title: '江上', preview: [{ idx: 1 }, { idx: 2 }] });

  const study = { kind: 'structure-study', bookId: id, from: 1, to: 2, form: 'long' };
  const annotationId = await phone.send(study);
  expect((await phone.answered(annotationId)).status).toBe('resolved');
  await change({ action: 'study-review', annotationId });
  const { resultHash } = seen().studyResult;
  const reference = { name: '我的参考', kind: 'reference' } as const;
  const { id: baseId } = await ask(book.page, 'knowledge:base-create', reference);
  expect(await change({ action: 'study-save', annotationId, baseId, resultHash: 1 })).toContain('已变化');
  expect(await change({ action: 'study-save', annotationId, baseId, resultHash })).toMatch(
    /^已保存：《江上》/,
  );
  expect((await ask(book.page, 'knowledge:entries', { baseId })).items).toHaveLength(1);

  await change({ action: 'style-sample', id, count: 3 });
  const { sampleHash } = seen().styleSample;
  const sample = { count: 3, protocol: 'lite', sampleHash };
  const style = await phone.send({ kind: 'style-study', bookId: id, ...sample });
  expect((await phone.answered(style)).status).toBe('resolved');
  await change({ action: 'style-review', annotationId: style });
  expect(seen().styleResult).toMatchObject({ bookTitle: '江上', sampleHash });
  await change({ action: 'remove', id });
  expect(seen().selection).toBeUndefined();
}, 300_000);

test('a short story is found, told and renamed from the phone', async () => {
  const radar = { targetWords: 6000, count: 3, channelId: '', genreId: '', allowWeb: false };
  const found = await phone.send({ kind: 'short-radar', input: radar });
  expect((await phone.answered(found)).body).toMatch(/短篇选题已整理，共 \d 个候选/);
  const [{ idea }] = phone.jsonOf(`写作任务/短篇雷达-${found}.json`).candidates;

  const { id: shortWorkspaceId } = await ask(book.page, 'workspace:create', { name: '短篇' });
  const story = { kind: 'short', title: '', idea, shortWorkspaceId, targetWords: 6000 };
  const id = await phone.send(story);
  const card = await phone.answered(id);
  expect(card.body).toMatch(/^【短篇 · 等你确认创作卡】/);
  const { shortTitles } = markerIn(card.body);
  expect((await phone.say(id, '【短篇】换书名 2')).body).toContain(`《${shortTitles[1]}》`);
  expect((await phone.say(id, '跳过')).body).toContain('短篇没有可跳过的步骤');
  const done = await phone.say(id, '确认');
  expect(done).toEqual({
    body: expect.stringContaining(`【短篇 · 已完成】《${shortTitles[1]}》`),
    status: 'resolved',
  });
}, 600_000);

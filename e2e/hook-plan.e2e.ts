import { afterAll, beforeAll, expect, test } from 'vitest';
import { loadInferMaterials, loadPlanMaterials, type PlanDeps } from '../ui/book/hook-plan-materials';
import {
  applyDueSuggestions,
  discardFile,
  loadPlanForWriting,
  loadSavedPlan,
  readDraft,
  savePlan,
  writeStub,
} from '../ui/book/hook-plan-store';
import { HOOK_PLAN_DRAFT_PATH, THRILL_PLAN_PATH } from '../ui/book/layout';
import { blankHook, blankThrill } from '../ui/book/plan-rows';
import { type Book, hostBook } from './book';
import { ask } from './bridge';
import { createWorld, type World } from './world';

let world: World;
let book: Book;
let d: PlanDeps;

const depsOf = (invoke: (channel: never, arg: never) => Promise<unknown>): PlanDeps => ({
  invoke: invoke as unknown as PlanDeps['invoke'],
});

const NOTE = '## 备忘\n第二卷要慢下来';
const LONG = '一招接一招，'.repeat(30);

beforeAll(async () => {
  world = await createWorld();
  book = await hostBook(world, {
    '正文/第001章.md': '雨下了一夜。',
    '正文/第002章.md': '天亮时，门开了。',
    '章节结算/第001章-摘要.md': '# 第 1 章结算\n## 摘要\n少年捡到残卷。\n## 未了结\n- 谁在敲门',
    '立项规划/第7步-分卷分章.md': '第001章：夜雨',
    [THRILL_PLAN_PATH]: `- 第5章：打脸：亮出真本事\n- 第9章：反转：${LONG}\n\n${NOTE}\n`,
  });
  d = depsOf((channel, arg) => ask(book.page, channel, arg));
});
afterAll(() => world?.end());

/** The same, but some requests do not get through. */
const failing = (...channels: readonly string[]): PlanDeps =>
  depsOf((channel, arg) =>
    channels.includes(channel) ? Promise.reject(new Error('断网')) : d.invoke(channel, arg),
  );

const planned = async () => (await ask(book.page, 'hooks:list', { workspaceId: book.id })).items;

test('a plan starts from the planning files and from what is written', async () => {
  const materials = await loadPlanMaterials(d, book.id, '夜雨');
  expect(materials).toMatchObject({ title: '夜雨', hasAny: true });
  expect(materials.sections.filter(({ text }) => text)).toEqual([
    { label: '分卷分章（章号以这里为准）', text: '第001章：夜雨', cap: 6000 },
  ]);

  await book.node('正文/第002章.md');
  await book.node('章节结算/第001章-摘要.md');
  expect(await loadInferMaterials(d, book.id)).toEqual({
    currentChapter: 2,
    settledCount: 1,
    recaps: [
      { chapter: 1, text: '## 摘要\n少年捡到残卷。', source: '摘要' },
      { chapter: 2, text: '天亮时，门开了。', source: '正文节选', path: '正文/第002章.md' },
    ],
    planted: [],
    finished: [],
  });
});

test('an edited plan changes the ledger only where it was edited', async () => {
  const [scroll, jade] = [
    blankHook({ title: '残卷', plant: 3, due: 80, question: '谁留下的？', detail: '半行字' }),
    blankHook({ title: '玉佩', plant: 5 }),
  ];
  const fight = blankThrill({ chapter: 30, kind: '升级', level: 3, note: '第一次突破' });
  const first = await loadSavedPlan(d, book.id);
  expect(first).toMatchObject({
    plan: { hooks: [], thrills: [{ note: '亮出真本事' }, { note: LONG.slice(0, 120) }] },
    thrillFile: true,
  });
  const plan = { hooks: [jade, scroll], thrills: [...first.plan.thrills, fight] };
  expect(await savePlan(d, book.id, plan, first.saved, first.thrillText)).toEqual({
    created: 2,
    updated: 0,
    deleted: 0,
    thrills: 3,
    failed: [],
    thrillFile: true,
  });
  const text = book.bytes(THRILL_PLAN_PATH).toString();
  // The author's own lines stay as they stand.
  expect(text).toBe(
    `- 第5章：打脸：亮出真本事\n- 第9章：反转：${LONG}\n- 第30章｜升级·大｜第一次突破\n\n${NOTE}\n`,
  );

  const loaded = await loadSavedPlan(d, book.id);
  const [one, two] = loaded.plan.hooks;
  expect([one?.title, two?.title]).toEqual(['残卷', '玉佩']);
  await ask(book.page, 'hooks:update', { id: one!.id!, notes: '手记' });
  const edited = {
    ...loaded.plan,
    hooks: [
      { ...one!, due: null },
      { ...two!, title: '旧玉佩' },
    ],
  };
  expect(await savePlan(d, book.id, edited, loaded.saved, loaded.thrillText)).toMatchObject({
    updated: 2,
    deleted: 0,
    failed: [],
  });
  const replaced = (await planned()).find(({ title }) => title === '残卷');
  expect(replaced).toMatchObject({ plantedChapter: 3, notes: '手记', status: 'planned' });
  expect(replaced?.dueChapter ?? null).toBeNull();
  expect(replaced?.id).not.toBe(one!.id);

  const again = await loadSavedPlan(d, book.id);
  const emptied = again.plan.hooks.map((hook) => ({ ...hook, question: '', detail: '' }));
  await savePlan(d, book.id, { ...again.plan, hooks: emptied }, again.saved, again.thrillText);
  expect((await loadPlanForWriting(d, book.id)).hooks).toMatchObject([
    { title: '残卷', question: '', detail: '' },
    { title: '旧玉佩' },
  ]);
});

test('what changed elsewhere while the plan was open is not overwritten', async () => {
  const { plan, saved, thrillText } = await loadSavedPlan(d, book.id);
  const [scroll, jade] = plan.hooks;
  await ask(book.page, 'hooks:plant', { id: scroll!.id!, plantedChapter: 2 });
  const byHand = `${thrillText}- 第60章｜揭秘·大｜残卷开口\n`;
  book.put(THRILL_PLAN_PATH, byHand);
  const tally = await savePlan(d, book.id, { hooks: [jade!], thrills: [] }, saved, thrillText);
  expect(tally).toMatchObject({ deleted: 0, thrills: 0 });
  expect(tally.failed).toEqual([
    expect.stringContaining('移除伏笔「残卷」：这条伏笔已经不在计划中'),
    expect.stringContaining('爽点计划文件：文件刚刚在别处改过'),
  ]);
  expect(book.bytes(THRILL_PLAN_PATH).toString()).toBe(byHand);
  expect((await planned()).find(({ id }) => id === scroll!.id)).toMatchObject({ status: 'planted' });

  const due = { hookId: scroll!.id!, title: '残卷', from: null, to: 90, reason: '', checked: true };
  const advice = [due, { ...due, to: 95, checked: false }];
  expect(await applyDueSuggestions(d, advice)).toEqual({ updated: 1, failed: [] });
  expect((await loadInferMaterials(d, book.id, 0)).planted).toMatchObject([
    { title: '残卷', dueChapter: 90 },
  ]);
});

test('a row that fails is named, the others are saved, and no failed read counts as an empty plan', async () => {
  const { plan, saved, thrillText } = await loadSavedPlan(d, book.id);
  const [jade] = plan.hooks;
  const more = { ...plan, hooks: [{ ...jade!, plant: null }, blankHook({ title: '新伏笔' })] };
  expect(await savePlan(failing('hooks:create'), book.id, more, saved, thrillText)).toMatchObject({
    created: 0,
    thrills: plan.thrills.length,
    failed: ['伏笔「旧玉佩」：断网', '伏笔「新伏笔」：断网'],
  });
  expect((await loadSavedPlan(d, book.id)).plan.hooks).toEqual([jade]);
  await expect(loadSavedPlan(failing('file:read'), book.id)).rejects.toThrow(THRILL_PLAN_PATH);
  await expect(loadSavedPlan(failing('hooks:list'), book.id)).rejects.toThrow('断网');
  expect(await loadPlanForWriting(failing('hooks:list'), book.id)).toEqual({
    hooks: [],
    thrills: plan.thrills.map((thrill) => ({ ...thrill, key: expect.any(String) })),
  });
});

test('a new round begins although the assistant wrote an answer that nobody read', async () => {
  await writeStub(d, book.id, HOOK_PLAN_DRAFT_PATH);
  expect((await readDraft(d, book.id)).kind).toBe('pending');
  book.put(HOOK_PLAN_DRAFT_PATH, '{"thrills":[{"note":"翻盘"}]}');
  await writeStub(d, book.id, HOOK_PLAN_DRAFT_PATH);
  expect((await readDraft(d, book.id)).kind).toBe('pending');
  await discardFile(d, book.id, HOOK_PLAN_DRAFT_PATH);
  expect((await readDraft(d, book.id)).kind).toBe('none');
  await discardFile(failing('node:delete'), book.id, HOOK_PLAN_DRAFT_PATH);
});

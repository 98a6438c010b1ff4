/*
 * Runs the phone's work pages against a book in memory: the catalogue, the reference shelf, the
 * chapter page, the settlement and the plan of hooks and thrills. Most tests play a conversation,
 * in which an agent's reply is followed by a human one with a Chinese label and a JSON command,
 * and then look at the answer and at what was stored. Several send the same command twice or break
 * off a write, since a repeated turn must not do its work again. Tests that need the window's
 * storage put a new one in place first, so they do not depend on each other's order.
 */
import { expect, test } from 'vitest';
import { textFingerprint } from '../../common/text';
import { loadBookProfile } from '../book/book-profile';
import { loadChapterPlan } from '../book/scene-plan';
import { tenChapters } from '../book/small-book.testing';
import { MemoryStorage } from '../oneclick/testing';
import { memoryBook } from '../settle/testing';
import type { Invoke } from '../state/request';
import { carryOut as changeChapter } from './chapter-commands';
import { readPhoneChapterExclusions } from './exclusions';
import { runPhoneHookPlanReview } from './hook-plan-review';
import { keepPasted } from './phone-job';
import { runPhoneReferenceShelf } from './reference-shelf';
import { parseSelection, runPhoneSettleReview } from './settle-review';
import { runPhoneSync } from './sync-management';
import { agent, human, ID, WS } from './testing';

// The catalogue.

test('a page past the end is the last one, and no path breaks the marker', async () => {
  // Each path contains the characters that end an HTML comment, which is the form the marker is
  // sent in. Unescaped, the first of them would cut the marker short.
  const skipped = Array.from({ length: 61 }, (_, at) => ({ path: `${at}-->.md` }));
  // Every other channel gets the same idle status, which is enough for runPhoneSync to draw its
  // page.
  const invoke = (async (channel: string) =>
    channel === 'sync:skipped-list' ? skipped : { phase: 'idle' }) as Invoke;
  const ask = (command: object) =>
    runPhoneSync(invoke, WS, [agent('好'), human(`【目录管理】${JSON.stringify(command)}`)]);
  // Page 5 is past the end: 61 entries at 30 a page make the pages 0 to 2. The last one starts at
  // entry 60 and holds just that one.
  const { replyBody } = await ask({ action: 'page', page: 5 });
  const marker = JSON.parse(/^目录状态已更新。\n<!--nimbra-sync (.*)-->$/.exec(replyBody)![1]!);
  expect(marker).toMatchObject({ total: 61, page: 2, pageSize: 30, skipped: [{ path: '60-->.md' }] });
  // The one match is the marker's own end. The path above still came back whole after parsing, so
  // it was escaped and not altered.
  expect(replyBody.match(/-->/g)).toHaveLength(1);
  await expect(ask({ action: 'ignore', path: '别处.md' })).rejects.toThrow('文件不在待处理列表中');
  // Without the label the words are not taken as a command, even though they name an action.
  await expect(runPhoneSync(invoke, WS, [agent('好'), human('暂停')])).rejects.toThrow(
    '请在手机目录管理页面',
  );
});

// The reference shelf.

test('a command of the shelf is carried out once, also when the window has forgotten it', async () => {
  const { invoke, files } = memoryBook({});
  let picked = 0;
  // Each call builds a new desk, and only the files of the one book in memory last from call to
  // call. Whatever keeps a command from running twice must therefore be found there.
  const ask = (...replies: Parameters<typeof runPhoneReferenceShelf>[3]) => {
    const answers: Readonly<Record<string, () => unknown>> = {
      'shelf:list': () => ({ items: [] }),
      'shelf:pick-local': () => {
        picked += 1;
        return { canceled: false, added: [{}], skipped: [] };
      },
    };
    const desk = (async (channel: string, arg: never) =>
      answers[channel]?.() ?? (invoke as (name: string, arg: never) => unknown)(channel, arg)) as Invoke;
    return runPhoneReferenceShelf(desk, WS, ID, replies);
  };
  // The time tells one request from another, as the words are the same each time.
  const pick = (at: string) => human('【参考书架】{"action":"pick-local"}', at);
  expect((await ask(agent('好'), pick('2'))).replyBody).toBe('已加入 1 本参考书。');
  // The same reply with the same time, as when a turn is repeated: the count of picks stays at 1.
  await ask(agent('好'), pick('2'));
  expect(picked).toBe(1);
  // The same words at time 4, after an answer, are a new request and are carried out.
  await ask(agent('好'), pick('2'), agent('已加入', '3'), pick('4'));
  expect(picked).toBe(2);
  const path = `写作任务/参考书架-手机-${ID}.json`;
  expect([...files.keys()]).toEqual([path]);

  // The reply does not repeat what an earlier turn has saved.
  files.set(path, JSON.stringify({ items: [], personaSavedAs: '林远', styleSavedAs: '文风' }));
  // The file now names a saved persona and a saved style. The answer to a plain refresh must
  // mention neither.
  const refresh = human('【参考书架】{"action":"refresh"}', '6');
  expect((await ask(agent('好'), refresh)).replyBody).toBe('参考书架已更新，可在手机继续操作。');
});

// A chapter.

const chapterDesk = () => {
  // A fresh storage for each desk, so plans, exclusions and profiles start out empty.
  globalThis.localStorage = new MemoryStorage();
  const { invoke, files } = memoryBook({});
  const genes = ['a', 'b', 'c'].map((id) => ({
    id,
    title: id,
    category: 'style',
    baseName: '',
    tags: [],
    bytes: 0,
  }));
  const desk = { invoke, workspaceId: WS, chapter: 3, profile: {}, genes, skills: [{ id: 's' }] };
  // The second argument stands for what the phone had on its page when the command was sent. Left
  // out, it is an empty object.
  const change = (command: object, shown: object = {}) =>
    changeChapter({ ...desk, shown } as never, command as never);
  return { files, change };
};

test('a command of the chapter page that is not sound changes nothing', async () => {
  const { change } = chapterDesk();
  const intent = { action: 'save-intent', title: '', intent: '雨', must: '', mustNot: '' };
  const materials = { personas: [], skills: ['s'], autoSkills: false, genreRules: true };
  const route = { action: 'set-route', stage: 'write', scope: 'book' };
  const plan = { action: 'save-plan', expectations: '', knowledge: '' };
  // Each row spoils one thing in a command and names the refusal it must meet. The plan of 18001
  // characters is reported as 18008, so the limit counts more than the scenes alone. Three styles
  // are refused although all three exist, and so is one style given twice.
  const refused: readonly (readonly [object, string])[] = [
    [{ ...intent, targetWords: 0 }, '请填写有效的目标字数'],
    [{ ...intent, mustNot: 1 }, '本章意图内容不完整'],
    [{ action: 'exclude', id: '' }, '请选择要排除的知识'],
    [{ action: 'read-plan' }, '还没有场景规划结果'],
    [{ ...plan, scenes: '雨'.repeat(18_001) }, '本章规划 18008 字，超过 18000 字'],
    [{ ...plan, scenes: ' ', adopted: true }, '请先填写规划，再选择采用'],
    [{ action: 'save-options', options: { form: 'long' } }, '规划选项不完整'],
    [{ ...materials, action: 'save-materials', styles: ['a', 'b', 'c'] }, '素材选择已变化'],
    [{ ...materials, action: 'save-materials', styles: ['a', 'a'] }, '素材选择已变化'],
    [{ ...route, route: {} }, '请选择有效的助手'],
    [{ ...route, stage: 'sing', route: null }, '请选择要调整的助手分工'],
    [{ action: 'sing' }, '无法识别逐章写作操作'],
  ];
  // The commands share one desk and run in turn; afterwards the storage must have no more keys
  // than before.
  const before = localStorage.length;
  for (const [command, message] of refused) await expect(change(command)).rejects.toThrow(message);
  expect(localStorage.length).toBe(before);
});

test('the chapter page changes the plan, the materials and the assistants of the book', async () => {
  const { change, files } = chapterDesk();
  // Excluding x a second time adds nothing: the list ends as x, y in the order of first mention.
  for (const id of ['x', 'x', 'y']) await change({ action: 'exclude', id });
  expect(readPhoneChapterExclusions(WS, 3)).toEqual(['x', 'y']);
  await change({ action: 'restore' });
  expect(readPhoneChapterExclusions(WS, 3)).toEqual([]);

  // Saved as adopted on purpose, so that the reading below has something to take back. A plan read
  // from the file replaces the old text and is not adopted until the author says so.
  await change({ action: 'save-plan', scenes: '旧', expectations: '', knowledge: '', adopted: true });
  files.set('写作任务/第003章-场景规划.md', '## 场景\n渡口\n\n## 期待\n灯\n\n## 知情\n无\n');
  await change({ action: 'read-plan' });
  expect(loadChapterPlan(WS, 3)).toMatchObject({ scenes: '渡口', expectations: '灯', adopted: false });

  const choice = { styles: ['b'], personas: [], skills: ['s'], autoSkills: false, genreRules: true };
  // The profile keeps the switch the other way round: autoSkills false is stored as autoSkillsOff
  // true.
  await change({ action: 'save-materials', ...choice });
  const route = { providerId: 'p', modelId: 'm' };
  await change({ action: 'set-route', stage: 'write', scope: 'book', route });
  expect(loadBookProfile(WS)).toMatchObject({
    styleIds: ['b'],
    skillIds: ['s'],
    autoSkillsOff: true,
    modelRoutes: { write: route },
  });
});

test('what the author wrote of a chapter at the computer is not lost to the phone', async () => {
  const { change, files } = chapterDesk();
  const plan = { action: 'save-plan', expectations: '', knowledge: '' };
  const intent = { action: 'save-intent', title: '', must: '', mustNot: '' };
  await change({ ...plan, scenes: '渡口' });
  await change({ ...intent, intent: '雨夜' });
  const unseen = '这项内容已在电脑上修改，请刷新后重试';
  // The phone showed 旧, but 渡口 is stored. Saving 客栈 would overwrite words that the author has not
  // seen there, so it is refused.
  await expect(change({ ...plan, scenes: '客栈' }, { plan: { scenes: '旧' } })).rejects.toThrow(unseen);
  await expect(change({ ...intent, intent: '晴' }, { intent: '旧' })).rejects.toThrow(unseen);
  const options = { form: 'long', problems: [], researchIds: [], selections: {} };
  await change({ action: 'save-options', options });
  const whole = { ...options, scenes: '旧' };
  // The options agree with the stored ones, but the plan shown has 旧 where 渡口 is stored. Differing
  // scenes stop the command although it is only meant to save options.
  await expect(change({ action: 'save-options', options: whole }, { plan: whole })).rejects.toThrow(unseen);
  // Handed out a second time, the same words are no conflict.
  await change({ ...plan, scenes: '渡口' }, { plan: { scenes: '旧' } });
  // What was shown, 雨夜, is what is stored, so this change goes through.
  await change({ ...intent, intent: '晴' }, { intent: '雨夜' });

  files.set('写作任务/第003章-场景规划.md', '## 场景\n长街\n\n## 期待\n灯\n\n## 知情\n无\n');
  // Read twice to prove that the second reading does not replace the copy of the earlier plan. If
  // it did, that copy would hold 长街 and 渡口 would be gone.
  for (let turn = 0; turn < 2; turn += 1) await change({ action: 'read-plan' });
  expect(loadChapterPlan(WS, 3).scenes).toBe('长街');
  expect(files.get('写作任务/第003章-场景规划-上一版.md')).toContain('渡口');
});

// A settlement.

test('a pasted result is known again by what its file holds', async () => {
  // The file has a Windows line break and the pasted text a plain one, so their fingerprints
  // differ. The hash returned must be the file's, because later steps compare it with what they
  // read there.
  const path = '导入重建/手机手动.json';
  const { invoke, files } = memoryBook({ [path]: '甲\r\n乙' });
  expect(await keepPasted(invoke, WS, path, '甲\n乙')).toBe(textFingerprint(files.get(path)!));
});

test('a settlement is ticked by places that it has', () => {
  const result = {
    newHookCandidates: [{}],
    upsert: [],
    canonUpdates: [{}, {}],
    thrills: [],
    planningReview: [],
  } as never;
  // Place 1 is ticked twice in canonIdx and comes back once. The result above has two such
  // updates, so 0 and 1 are its valid places.
  const lists = { newIdx: [0], opIdx: [], canonIdx: [1, 1], thrillIdx: [], planningIdx: [] };
  const read = (more: object) =>
    parseSelection(`【章节结算】${JSON.stringify({ ...lists, ...more })}`, result);
  // Only a real true counts as a tick: the text yes gives false, and the growth list that was not
  // sent is false as well.
  expect(read({ saveSummary: 'yes', growth: { positions: true } })).toMatchObject({
    canonIdx: [1],
    saveSummary: false,
    growth: { positions: true, resources: false },
  });
  // The upsert list is empty, so even place 0 is out of range. The undefined one is dropped by
  // JSON.stringify, which tests a missing list.
  for (const opIdx of [[0], [-1], ['0'], undefined]) {
    expect(() => read({ opIdx })).toThrow('勾选内容无效，请刷新后重试');
  }
});

test('a settlement that broke off is taken up where it stopped, and a newer result stays', async () => {
  globalThis.localStorage = new MemoryStorage();
  const pending = '章节结算/第003章-待确认.json';
  const result = {
    chapter: 3,
    summary: '林风找到了灯',
    hookOps: {
      newHookCandidates: [{ title: '残卷' }],
      upsert: [{ action: 'advance', hookTitle: '残卷', note: '又见残卷' }],
    },
  };
  const { invoke, files, hooks } = memoryBook({
    '正文/第003章.md': '灯亮着。',
    [pending]: JSON.stringify(result),
  });
  const newer = JSON.stringify({ ...result, summary: '林风吹灭了灯' });
  // The number of writes to the phone's confirmation file that still succeed. Infinity stays
  // infinite when one is taken off, so nothing fails until a test sets a number.
  let saves = Number.POSITIVE_INFINITY;
  const fragile = (async (channel: string, arg: { path?: string }) => {
    if (channel === 'file:write' && arg.path?.includes('手机确认')) {
      if (saves === 0) throw new Error('断电');
      saves -= 1;
    }
    // The assistant is asked for the settlement anew while this one is being written.
    if (channel === 'file:write' && arg.path?.endsWith('-摘要.md')) files.set(pending, newer);
    return (invoke as (name: string, arg: object) => unknown)(channel, arg);
  }) as Invoke;
  const lists = { newIdx: [0], opIdx: [0], canonIdx: [], thrillIdx: [], planningIdx: [] };
  const said = human(`【章节结算】${JSON.stringify({ ...lists, saveSummary: true })}`);
  const turn = (replies: Parameters<typeof runPhoneSettleReview>[4]) =>
    runPhoneSettleReview(fragile, WS, 3, ID, replies, '夜雨');

  await turn([]);
  // The author's choice can still be saved. Then the hook is planted, but the mark that says so fails.
  saves = 1;
  // The first write, the author's choice, uses up the one that is allowed. The next one throws
  // after the hook was created, which leaves a hook without a mark.
  await expect(turn([agent('好'), said])).rejects.toThrow('断电');
  expect(hooks).toHaveLength(1);
  saves = Number.POSITIVE_INFINITY;
  // The new hook is counted although the broken turn planted it: the answer tells of the whole
  // settlement, not just of what the second attempt did.
  const whole = {
    annotationStatus: 'resolved',
    replyBody: '已写入：新伏笔 1 · 回收 0 · 推进 1 · 设定 0。',
  };
  expect(await turn([agent('好'), said])).toMatchObject(whole);
  // The phone did not get that answer, and the question comes again.
  expect(await turn([agent('好'), said])).toMatchObject(whole);
  // Three turns with the same choice, one of them broken off, have made a single hook.
  expect(hooks).toHaveLength(1);
  expect(files.get('章节结算/第003章-摘要.md')).toContain('林风找到了灯');
  // The summary was written from the result that the author confirmed, while the pending file
  // keeps the one that arrived meanwhile. Clearing that file without comparing it would lose the
  // newer result.
  expect(files.get(pending)).toBe(newer);
});

test('a fact that the phone settles late stands before those of later chapters', async () => {
  globalThis.localStorage = new MemoryStorage();
  const { invoke, files, entries, settle } = await tenChapters();
  const of = (chapter: number) => ({
    chapter,
    summary: '又送出一封信。',
    canonUpdates: [{ matchTitle: '船家', summary: `第 ${chapter} 根手指断了` }],
  });
  entries.set('ferryman', { id: 'ferryman', title: '船家', content: '五十岁。' });
  // Chapter 9 is settled first, so its fact is already in the entry when the phone comes to
  // chapter 3.
  await settle(9, of(9));
  files.set('章节结算/第003章-待确认.json', JSON.stringify(of(3)));
  const lists = { newIdx: [], opIdx: [], canonIdx: [0], thrillIdx: [], planningIdx: [] };
  const said = human(`【章节结算】${JSON.stringify({ ...lists, saveSummary: true })}`);
  // Two turns are needed: the one without replies opens the review, and the second confirms it.
  for (const replies of [[], [agent('好'), said]]) {
    await runPhoneSettleReview(invoke, 'w', 3, ID, replies, '渡口来信');
  }
  // The pattern takes only numbers after a bold 第, so the one inside the sentence is not matched.
  // The order is 3, 9 although 9 was written first.
  expect(entries.get('ferryman')?.content.match(/(?<=\*\*第 )\d+/g)).toEqual(['3', '9']);
});

// A plan of hooks and thrills.

const THRILLS = '立项规划/爽点计划.md';
/**
 * Differs from ID in its first character, so the generated plan and its review do not share a file
 * name.
 */
const GENERATION = ID.replace(/^0/, '1');
const hook = (title: string) => ({
  title,
  question: '谁？',
  detail: '',
  plant: 3,
  due: 9,
  kind: 'mystery',
  priority: 2,
});
const thrill = (note: string, chapter: number | null) => ({ note, chapter, kind: '升级', level: 2 });

/**
 * Sets up a generated plan and opens its review, so that callers can tick at once. Created hooks
 * are recorded in planned and also put into the book, because a later turn must find them there.
 */
async function openReview(draft: object, files: Readonly<Record<string, string>> = {}) {
  globalThis.localStorage = new MemoryStorage();
  const generated = `写作任务/开写计划生成-手机-${GENERATION}.json`;
  const book = memoryBook({ [generated]: JSON.stringify(draft), ...files });
  const planned: object[] = [];
  const invoke = (async (channel: string, arg: never) => {
    if (channel === 'hooks:create') {
      planned.push(arg);
      book.hooks.push({ ...(arg as object), id: `planned-${planned.length}` } as never);
      return {};
    }
    return (book.invoke as (name: string, arg: never) => unknown)(channel, arg);
  }) as Invoke;
  const job = { v: 1, kind: 'hook-plan-review', generationId: GENERATION } as const;
  const say = (text = '') =>
    runPhoneHookPlanReview(invoke, WS, ID, job, text ? [agent('好'), human(text)] : []);
  await say();
  // Lists that a test does not name are sent empty, as the spread comes last.
  const tick = (selection: object) =>
    say(
      `【开写计划】${JSON.stringify({ hooks: [], thrills: [], due: [], hookEdits: [], thrillEdits: [], ...selection })}`,
    );
  return { files: book.files, hooks: book.hooks, planned, say, tick };
}

test('what the author ticks of a plan is written once, as changed on the phone', async () => {
  const draft = { hooks: [hook('残卷')], thrills: [thrill('突破', 30), thrill('翻盘', null)] };
  const { files, planned, tick, say } = await openReview(draft);
  const hookEdits = [{ index: 0, ...hook('半张残卷') }];
  await expect(tick({ hooks: [1] })).rejects.toThrow('勾选内容无效');
  // The row exists, but a ticked hook must come with its edited fields. Without them it is refused
  // like a title of 61 characters.
  await expect(tick({ hooks: [0] })).rejects.toThrow('请检查伏笔名称');
  await expect(tick({ hooks: [0], hookEdits: [{ index: 0, ...hook('长'.repeat(61)) }] })).rejects.toThrow(
    '请检查伏笔名称',
  );
  expect(planned).toEqual([]);

  // The draft has three rows, one hook and two thrills. One is done, so two remain and the review
  // stays open.
  expect(await tick({ hooks: [0], hookEdits })).toMatchObject({
    annotationStatus: 'waiting_user',
    replyBody: '已处理：伏笔 1 条、爽点 0 条、收章建议 0 条；还有 2 项可继续核对，或结束确认。',
  });
  // Repeating the tick creates no second hook; the check below expects exactly one.
  await tick({ hooks: [0], hookEdits });
  expect(planned).toMatchObject([{ title: '半张残卷', status: 'planned', plantedChapter: 3 }]);

  const thrillEdits = [thrill('突破', 30), thrill('翻盘', null)].map((edit, index) => ({ index, ...edit }));
  expect(await tick({ thrills: [0, 1], thrillEdits })).toMatchObject({
    annotationStatus: 'resolved',
    replyBody: '已处理：伏笔 1 条、爽点 2 条、收章建议 0 条。',
  });
  // Level 2 is written as 中, and a thrill without a chapter gets a question mark in place of the
  // number.
  expect(files.get(THRILLS)).toMatch(/- 第30章｜升级·中｜突破\n- 第\?章｜升级·中｜翻盘\n$/);
  expect(await say('【开写计划】完成')).toMatchObject({ annotationStatus: 'resolved' });
});

test('a full plan takes no new hook, and the other rows are written all the same', async () => {
  const own = '# 爽点计划\n\n- 第30章｜升级·大｜旧的\n\n作者的话\n';
  const draft = { hooks: [hook('新的'), hook('第 7 条')], thrills: [thrill('突破', 30), thrill('灯', 31)] };
  const { hooks, planned, files, tick } = await openReview(draft, { [THRILLS]: own });
  // The thirty hooks come in after the review was opened, so the limit is met only when the ticks
  // are carried out.
  for (let n = 1; n <= 30; n += 1) {
    hooks.push({ id: `h${n}`, workspaceId: WS, title: `第${n}条`, status: 'planned' });
  }
  const edits = (rows: readonly object[]) => rows.map((row, index) => ({ index, ...row }));
  const all = { hooks: [0, 1], thrills: [0, 1] };
  const { replyBody } = await tick({
    ...all,
    hookEdits: edits(draft.hooks),
    thrillEdits: edits(draft.thrills),
  });
  // One hook counts as done though none is created: 第 7 条 matches the existing 第7条, which differs
  // only in its spaces. The other would be the 31st and fails, yet both thrills are still handled.
  expect(replyBody).toBe(
    '已处理：伏笔 1 条、爽点 2 条、收章建议 0 条；部分操作未完成：伏笔「新的」处理失败：计划中的伏笔最多 30 条',
  );
  // Chapter 30 already has a thrill of the same kind, so only the line for chapter 31 is added,
  // below the author's own words.
  expect(planned).toEqual([]);
  // What the author wrote into the file stays; the chapter that has such a thrill gets no second one.
  expect(files.get(THRILLS)).toBe(`${own}- 第31章｜升级·中｜灯\n`);
});

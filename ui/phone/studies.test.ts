import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseWritingJob } from '../../common/jobs/marker';
import { textFingerprint } from '../../common/text';
import { createDesk, jobBody, WS } from '../studies/testing';
import * as persona from './persona-study';
import {
  phonePersonaResultPath,
  phoneShelfPath,
  phoneStructureResultPath,
  phoneStyleResultPath,
} from './phone-files';
import * as structure from './structure-study';
import { inspectPhoneStudyBook } from './study-book';
import * as style from './style-study';

const ID = '0123abcd-0123-4567-89ab-0123456789ab';
const SHELF_ID = 'ffffffff-0123-4567-89ab-0123456789ab';
const chapter = (at: number) =>
  `第${at}章 渡口${at}\n林远说：“第${at}盏灯该灭了，你先走。”\n林远把第${at}只木匣推到桌子中间。\n`;
const BOOK = Array.from({ length: 12 }, (_, at) => chapter(at + 1)).join('');

let desk: ReturnType<typeof createDesk>;
beforeEach(() => {
  desk = createDesk(BOOK);
});
afterEach(() => vi.unstubAllGlobals());

/** The job as the desktop reads it out of the phone's annotation. */
function send<Kind extends string>(kind: Kind, fields: object) {
  desk.annotation = { body: jobBody({ kind, ...fields }) };
  const parsed = parseWritingJob(desk.annotation.body);
  expect(parsed?.kind).toBe(kind);
  return parsed as Extract<NonNullable<typeof parsed>, { kind: Kind }>;
}

test('a persona study stays tied to the evidence and to the result that the author saw', async () => {
  const evidence = await persona.phonePersonaEvidence(desk.invoke, WS, 'book', '林远', [], 12_000);
  expect(evidence.pack.mentions).toBe(24);
  const { evidenceHash } = evidence;
  const asked = { bookId: 'book', name: '林远', aliases: [], budget: 12_000 };
  const job = send('persona-study', { ...asked, evidenceHash });
  const { prompt, resultPath } = await persona.composePhonePersonaStudy(desk.invoke, WS, ID, job);
  expect(prompt).toContain(`原样写入这个工作区的文件**：\`${resultPath}\``);

  const review = () => persona.reviewPhonePersonaStudy(desk.invoke, WS, ID);
  await expect(review()).rejects.toThrow('没有找到角色研究结果，请查看任务记录后重试。');
  desk.files[resultPath] = '{"pending": true}';
  await expect(review()).rejects.toThrow('助手仍在生成结果，请稍候');
  desk.files[resultPath] = JSON.stringify({ 研究对象: { 称呼: '林远' }, 原创角色卡模板: '像林远那样先走' });
  const seen = await review();
  expect(seen.check.names.map(({ name }) => name)).toEqual(['林远']);
  expect(seen.missing).toHaveLength(7);

  const save = (baseId: string) =>
    persona.savePhonePersonaStudy(desk.invoke, WS, ID, baseId, seen.resultHash);
  await expect(save('canon')).rejects.toThrow('请选择自己的参考库。');
  await expect(save('official')).rejects.toThrow('请选择自己的参考库。');
  expect([await save('own'), await save('own')]).toEqual([
    '《夜航》· 角色研究：林远',
    '《夜航》· 角色研究：林远 v2',
  ]);
  expect(desk.entries[0]!.tags).toEqual([
    ...['夜航', '林远', '角色研究', 'persona_v1', '未通过校验', '不完整'],
  ]);
  desk.files[resultPath] += '\n';
  await expect(save('own')).rejects.toThrow('研究结果已变化，请重新读取后确认。');

  desk.bookText = BOOK.replace('木匣', '铁匣');
  await expect(review()).rejects.toThrow('参考书或取证内容已变化，请重新研究后核对。');
  await expect(persona.composePhonePersonaStudy(desk.invoke, WS, ID, job)).rejects.toThrow(
    '参考书或取证内容已变化，请重新取证后再提交。',
  );
});

test('a style study hands out the confirmed prompt, letter for letter, and the place of its result', async () => {
  const sample = await style.inspectPhoneStyleSample(desk.invoke, WS, 'book', 3);
  expect(sample.parts.map(({ label }) => label)).toEqual(['第1章 渡口1', '第2章 渡口2', '第12章 渡口12']);
  const { sampleHash } = sample;
  const input = { bookId: 'book', protocol: 'lite', count: 3, sampleHash } as const;
  const edited = `${await style.preparePhoneStylePrompt(desk.invoke, WS, input)}\n只看对话。`;
  const path = '素材工坊/文风蒸馏/手机提示词.md';
  const hash = textFingerprint(edited);
  const job = send('style-study', { ...input, promptRef: { shelfId: SHELF_ID, hash } });
  const compose = () => style.composePhoneStyleStudy(desk.invoke, WS, ID, job);

  await expect(compose()).rejects.toThrow('参考书架连接已变化，请重新确认提示词。');
  desk.annotation = { body: jobBody({ kind: 'reference-shelf' }) };
  await expect(compose()).rejects.toThrow('提示词或抽样已变化，请重新确认。');
  const stylePrompt = { ...input, path, confirmedHash: hash };
  desk.files[phoneShelfPath(SHELF_ID)] = JSON.stringify({ stylePrompt });
  desk.files[path] = `${edited} `;
  await expect(compose()).rejects.toThrow('提示词已变化，请重新保存并确认。');
  desk.files[path] = edited;
  const { prompt, resultPath } = await compose();
  expect(prompt.startsWith(`${edited}\n\n## 再补一件事\n`)).toBe(true);
  expect(prompt).toContain(`\`${resultPath}\``);

  desk.bookText = BOOK.replace('第1盏灯', '第1盏烛');
  await expect(compose()).rejects.toThrow('参考书或抽样内容已变化，请重新抽样。');
});

test('a style result is reviewed once the job is done, and saved as it was reviewed', async () => {
  const { sampleHash } = await style.inspectPhoneStyleSample(desk.invoke, WS, 'book', 3);
  send('style-study', { bookId: 'book', protocol: 'v6', count: 3, sampleHash });
  const review = () => style.reviewPhoneStyleStudy(desk.invoke, WS, ID);
  desk.annotation = { ...desk.annotation, status: 'processing', agentTaskStatus: 'running' };
  await expect(review()).rejects.toThrow('文风蒸馏尚未完成，请稍后读取。');
  desk.annotation = { ...desk.annotation, agentTaskStatus: 'succeeded' };
  desk.files[phoneStyleResultPath(ID)] = '好了：\n```json\n{"句式种子库": ["先写声音，再写人"]}\n```';
  const { resultHash, check } = await review();
  expect(check.grams).toEqual([]);
  const saved = await style.savePhoneStyleStudy(desk.invoke, WS, ID, 'own', resultHash);
  expect(saved).toBe('《夜航》文风基因');
  expect(desk.entries[0]).toMatchObject({
    content: '{\n  "句式种子库": [\n    "先写声音，再写人"\n  ]\n}',
    tags: ['夜航', 'v6', '文风', '本机:夜航.txt', '已通过校验'],
  });
  await expect(style.savePhoneStyleStudy(desk.invoke, WS, ID, 'own', 1)).rejects.toThrow('文风结果已变化');
});

test('the result of a style study is still read when an earlier version has taken its sample', async () => {
  const long = (at: number) => chapter(at).replace('\n林远把', `\n${'雨'.repeat(100)}林远把`);
  desk.bookText = [chapter(1), ...Array.from({ length: 11 }, (_, at) => long(at + 2))].join('');
  const { preview = [] } = await inspectPhoneStudyBook(desk.invoke, WS, 'book', 1, 12);
  const sample = [0, 1, 11].map((at) => preview[at]!);
  const parts = sample.map(({ title, text }) => ({ label: title, chars: text.length, text }));
  const sampleHash = textFingerprint(JSON.stringify(parts));
  send('style-study', { bookId: 'book', protocol: 'v6', count: 3, sampleHash });
  desk.annotation = { ...desk.annotation, agentTaskStatus: 'succeeded' };
  desk.files[phoneStyleResultPath(ID)] = '{"句式种子库": ["先写声音，再写人"]}';
  expect(await style.reviewPhoneStyleStudy(desk.invoke, WS, ID)).toMatchObject({ sampleHash });
});

const research = (changes: object = {}) => ({
  schema: 'structure-research.v1',
  role: 'reference-only',
  referenceBook: '夜航',
  form: 'long',
  units: [
    {
      name: '灭灯',
      citations: [{ sectionId: 2, chapter: '第2章 渡口2', quote: '第2盏灯该灭了' }],
      choices: [{ character: '林远', decision: '让人先走' }],
    },
  ],
  mechanisms: [
    {
      name: '倒数',
      principle: '用递减的物件标出时限',
      forms: ['long'],
      genres: [],
      prerequisites: '有时限',
      limits: '日常段落',
      failureModes: '只数不变',
      redesign: '换物件',
    },
  ],
  ...changes,
});

test('a structure study covers the range of its job, and its quotes are looked up there', async () => {
  const range = { from: 2, to: 3 };
  const inspected = await inspectPhoneStudyBook(desk.invoke, WS, 'book', range.from, range.to);
  expect(inspected.sections).toHaveLength(12);
  expect(inspected.preview?.map(({ idx }) => idx)).toEqual([2, 3]);
  const job = send('structure-study', { bookId: 'book', ...range, form: 'long' });
  const { prompt, resultPath } = await structure.composePhoneStructureStudy(desk.invoke, WS, ID, job);
  expect(prompt).toContain(`只把研究 JSON 写入 \`${resultPath}\`。`);
  expect(prompt).toContain('### 来源编号 3 · 第3章 渡口3');
  expect(prompt).not.toContain('### 来源编号 4');

  const review = () => structure.reviewPhoneStructureStudy(desk.invoke, WS, ID);
  desk.files[resultPath] = JSON.stringify(research({ form: 'short' }));
  await expect(review()).rejects.toThrow('研究结果的参考书或文体与任务不一致，请重新生成');
  desk.files[resultPath] = JSON.stringify(research());
  const { resultHash, research: read } = await review();
  expect(read.verification.status).toBe('matched');
  const save = (baseId: string, hash: number) =>
    structure.savePhoneStructureStudy(desk.invoke, WS, ID, baseId, hash);
  await expect(save('own', resultHash + 1)).rejects.toThrow('研究结果已变化，请重新读取后确认');
  expect(await save('own', resultHash)).toMatch(/^《夜航》· 结构与情绪研究 · \d/);
  expect(desk.entries[0]!.tags).toEqual([
    ...['structure-research', 'structure-research-v1', 'form:long', '未知', '已核对短证据'],
  ]);
});

test.each([
  [1, 13, '所选段落不存在，请重新读取参考书'],
  [3, 2, '所选段落不存在，请重新读取参考书'],
])('a range that the book lacks is refused: %i to %i', async (from, to, message) => {
  await expect(inspectPhoneStudyBook(desk.invoke, WS, 'book', from, to)).rejects.toThrow(message);
});

test('a book of another workspace is not on this shelf, and no other job or id is taken for a study', async () => {
  const entry = { id: 'book', kind: 'workspace-file', workspaceId: 'other', path: 'a.txt' } as const;
  desk.shelf = [{ ...entry, title: '夜航', addedAt: 1 }];
  await expect(persona.suggestPhonePersonas(desk.invoke, WS, 'book')).rejects.toThrow(
    '参考书不在这台电脑的书架中，请重新选择',
  );
  desk.annotation = { body: jobBody({ kind: 'reference-shelf' }) };
  const reviews = [
    [persona.reviewPhonePersonaStudy, '这不是当前空间的角色研究任务'],
    [style.reviewPhoneStyleStudy, '这不是当前空间的文风蒸馏任务。'],
    [structure.reviewPhoneStructureStudy, '这不是当前空间的结构研究任务'],
  ] as const;
  for (const [review, message] of reviews) {
    await expect(review(desk.invoke, WS, ID)).rejects.toThrow(message);
  }
  const paths = [phonePersonaResultPath, phoneStyleResultPath, phoneStructureResultPath];
  for (const pathOf of paths) expect(() => pathOf('../../正文/第1章')).toThrow('任务编号无效');
});

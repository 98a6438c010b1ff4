import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import { WS } from '../oneclick/testing';
import { cancelRound, ensureRound, runRound } from './round';
import { useBlueprintRound } from './round-store';
import { openBook } from './testing';

const ROUND = { ws: WS, task: 'blueprint', prompt: '写', skills: ['定位'], chatTitle: '蓝图模式 ·《夜雨》' };
const PATH = '立项规划/蓝图草稿/blueprint.json';

const busy = (times: number) => {
  let left = times;
  return () => {
    if (left-- > 0) throw new CodedError('AGENT_BUSY', '该空间已有一段对话在执行');
    return { started: true };
  };
};

test('a round brings the text that the assistant wrote, and both rounds of a book use one chat', async () => {
  const created: string[] = [];
  const { deps, answer, round } = openBook(null, {
    'local-agent:chat-create': () => ({ id: created.push('chat') && 'chat' }),
  });
  const first = runRound(deps, ROUND);
  await answer(PATH, '{"a":1}');
  expect(await first).toEqual({ ok: true, text: '{"a":1}' });
  expect(round()).toMatchObject({ phase: 'done', resultPath: PATH, skills: ['定位'] });
  const second = runRound(deps, ROUND);
  await answer(PATH, '{"a":2}', 2);
  expect(await second).toMatchObject({ text: '{"a":2}' });
  expect(created).toHaveLength(1);
});

test('what an earlier round has left is no answer', async () => {
  const { deps, files, core, sent } = openBook();
  files.set(PATH, '{}');
  const result = runRound(deps, ROUND);
  await sent();
  core.endTurn();
  expect(await result).toMatchObject({ ok: false, message: `助手说写完了，但「${PATH}」里还是上一次的内容` });
  files.delete(PATH);
  const empty = runRound(deps, ROUND);
  await sent(2);
  core.endTurn();
  expect(await empty).toMatchObject({ message: `助手说写完了，但「${PATH}」里没有内容` });
});

test.each([
  [{ failure: { kind: 'quota', title: '额度用完', hint: '换一个助手' } }, '额度用完：换一个助手'],
  [{ error: '连不上' }, '连不上'],
  [{}, '执行失败'],
])('a turn that fails says why: %j', async (event, message) => {
  const { deps, core, sent, round } = openBook();
  const result = runRound(deps, ROUND);
  await sent();
  core.endTurn({ ok: false, ...event } as never);
  expect(await result).toEqual({ ok: false, cancelled: false, message });
  expect(round()).toMatchObject({ phase: 'failed', message });
});

test('a busy space is waited for, but not for ever', async () => {
  const { deps, slept, round, core } = openBook(null, { 'local-agent:chat-send': busy(2) });
  const result = runRound(deps, ROUND);
  while (round()?.phase !== 'waiting') await new Promise((done) => setImmediate(done));
  expect([slept, round()?.message]).toEqual([[3000, 3000], '']);
  core.endTurn({ ok: false });
  await result;

  const never = openBook(null, { 'local-agent:chat-send': busy(99) });
  expect(await runRound(never.deps, ROUND)).toMatchObject({
    message: '这本书的空间正被别的对话或批注任务占着，等它结束',
  });
  expect(never.slept).toHaveLength(60);
});

test('a round that was stopped sends nothing more, whatever is begun after it', async () => {
  let free = false;
  const sends: string[] = [];
  const book = openBook(null, {
    'local-agent:chat-send': ({ text }: { text: string }) => {
      sends.push(text);
      if (!free) throw new CodedError('AGENT_BUSY', '忙');
    },
  });
  const stopped = runRound(book.deps, { ...ROUND, prompt: '第一' });
  while (book.round()?.phase !== 'busy') await new Promise((done) => setImmediate(done));
  await cancelRound(book.deps, WS);
  free = true;
  sends.length = 0;
  const next = runRound(book.deps, { ...ROUND, prompt: '第二' });
  expect(await stopped).toEqual({ ok: false, cancelled: true, message: '已停止' });
  while (sends.length === 0) await new Promise((done) => setImmediate(done));
  expect(await runRound(book.deps, ROUND)).toMatchObject({ cancelled: false, message: /正在生成/ });
  book.files.set(PATH, '{}');
  book.core.endTurn();
  expect(await next).toMatchObject({ ok: true });
  expect(sends).toEqual(['第二']);
});

test('a stop wakes the round at once; a chat that was deleted is made anew', async () => {
  const { deps, sent, round, core } = openBook();
  const result = runRound(deps, ROUND);
  await sent();
  await cancelRound(deps, WS);
  expect(await result).toMatchObject({ cancelled: true });
  core.endTurn();
  expect(round()?.phase).toBe('cancelled');

  const gone = openBook(null, {
    'local-agent:chat-send': () => {
      throw new CodedError('NOT_FOUND', '没有这段对话');
    },
  });
  expect(await runRound(gone.deps, ROUND)).toMatchObject({
    message: '这次用的对话被删掉了，再点一次会新建一段',
  });
  expect(useBlueprintRound.getState().chats).toEqual({});
});

test('a failed round as an error says where the text of the assistant is', () => {
  const failed = { ok: false, cancelled: false, message: '助手写的不是合法 JSON' } as const;
  expect(() => ensureRound(failed)).toThrow(/JSON$/);
  expect(() => ensureRound({ ...failed, raw: '…' })).toThrow('JSON；助手原文保留在蓝图草稿目录。');
});

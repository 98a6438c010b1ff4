import { expect, test } from 'vitest';
import { latestCommand, parseEngineCommand } from './run-commands';

const pick = (index: number, knowledge?: object) => ({ cmd: 'pick', index, ...(knowledge && { knowledge }) });

test.each([
  ['确认。', { cmd: 'confirm' }],
  ['\u3000继续! ', { cmd: 'resume' }],
  ['【一键成书】跳过这一步', { cmd: 'skip' }],
  ['确认一下', null],
  ['继续吧', null],
  ['constructor', null],
  ['重做', { cmd: 'redo', note: '' }],
  ['按意见重做成长阶梯：升级慢一点\n财富写明', { cmd: 'redo', note: '升级慢一点\n财富写明' }],
  ['重做。', null],
  ['挑3', pick(3)],
  ['选 12 知：关', pick(12, { off: true })],
  ['用2 知:-', pick(2, { entryIds: [] })],
  ['挑1 知：a1，a2,,a3', pick(1, { entryIds: ['a1', 'a2', 'a3'] })],
  ['挑1 知：a1, a2', null],
  ['挑123', null],
])('%j', (text, command) => {
  expect(parseEngineCommand(text)).toEqual(command);
});

test('the last word since the desktop answered counts', () => {
  const human = (body: string) => ({ authorKind: 'human', body });
  const desktop = { authorKind: 'agent', body: '已暂停' };
  const read = (...replies: Parameters<typeof latestCommand>[0]) => {
    const { first, command } = latestCommand(replies);
    return [first, command?.cmd ?? null];
  };
  expect(read(human('确认'))).toEqual([false, 'confirm']);
  expect(read(human(' '))).toEqual([true, null]);
  expect(read(desktop, human('继续'), desktop)).toEqual([false, null]);
  expect(read(desktop, human('继续'), human(''), human('放弃'))).toEqual([false, 'discard']);
  expect(parseEngineCommand(`重做：${'慢'.repeat(800)}`)).toEqual({ cmd: 'redo', note: '慢'.repeat(600) });
});

import { expect, test } from 'vitest';
import type { AgentEvent } from '../../common/agent/events';
import type { TaskLiveEventPayload } from '../../common/agent/pushes';
import { type AgentActivity, foldTaskPush } from './agent-activity';

const TASK = { taskId: 't', workspaceId: 'w' };

const fold = (pushes: TaskLiveEventPayload[]) =>
  pushes.reduce<AgentActivity | undefined>(
    (activity, push, index) => foldTaskPush(activity, push, 1000 + index) ?? activity,
    undefined,
  );

const events = (...all: Exclude<AgentEvent, { type: 'fail' }>[]) =>
  fold(all.map((event) => ({ ...TASK, event })))!;

test('the reply keeps its end', () => {
  const { text } = events(
    { type: 'text', delta: 'a'.repeat(5_000) },
    { type: 'text', delta: 'b'.repeat(5_000) },
  );
  expect(text).toBe('a'.repeat(1_000) + 'b'.repeat(5_000));
});

test('the newest forty rows stay, and a tool’s end is added to its row', () => {
  const starts = Array.from({ length: 41 }, (_, index) => ({
    type: 'tool_start' as const,
    id: `c${index}`,
    name: 'Read',
    input: { path: `${index}.md` },
  }));
  const { activity } = events(...starts, {
    type: 'tool_end',
    id: 'c40',
    ok: false,
    summary: 'x'.repeat(300),
  });
  expect(activity).toHaveLength(40);
  expect(activity[0]).toMatchObject({ id: 'c40', ok: false, summary: `Read 40.md → ${'x'.repeat(160)}` });
  expect(activity.at(-1)!.id).toBe('c1');
});

test('network trouble has one row, the latest', () => {
  const { activity } = events(
    { type: 'net', phase: 'stalled', idleMs: 30_000 },
    { type: 'net', phase: 'recovered' },
  );
  expect(activity.map(({ id, name, ok }) => [id, name, ok])).toEqual([['net', '助手服务已恢复', true]]);
});

test('error output shows only when it speaks of trouble', () => {
  const { activity } = events(
    { type: 'stderr', line: 'Connection REFUSED by peer' },
    { type: 'stderr', line: 'listening' },
  );
  expect(activity.map(({ summary }) => summary)).toEqual(['Connection REFUSED by peer']);
});

test('the end of a run says so; without a run it says nothing', () => {
  expect(
    fold([
      { ...TASK, done: true, ok: true },
      { ...TASK, chatId: 'c' },
    ]),
  ).toBeUndefined();
  const start = { ...TASK, start: { title: '续写', note: '', isAutomatic: false } };
  const failed = fold([
    start,
    { ...TASK, done: true, ok: false, error: '坏了' },
    { ...TASK, done: true, ok: false },
  ]);
  expect(failed).toMatchObject({ title: '续写', done: true, ok: false, error: '坏了' });
});

import { describe, expect, it } from 'vitest';
import type { AgentChatEvent, AgentEvent } from './events';
import {
  advanceThink,
  applyLive,
  describeToolLine,
  liveToolTarget,
  newLive,
  newThink,
  thinkMs,
  toolProgress,
} from './live';
import { RunWork } from './run-work';
import { foldTaskLive, newTaskLive } from './task-live';

it('adds up the spells of reasoning', () => {
  const spells = [
    ['reasoning', 1_000],
    ['reasoning', 2_000],
    ['text', 4_000],
    ['reasoning', 5_000],
  ] as const;
  const clock = spells.reduce((clock, [type, at]) => advanceThink(clock, type, at), newThink());
  expect(thinkMs(clock, 5_500)).toBe(3_500);
  expect(advanceThink(clock, 'done', 6_000)).toEqual({ ms: 4_000, since: null });
  // A clock that was set back takes no time away.
  expect(advanceThink(clock, 'done', 10).ms).toBe(3_000);
});

it('folds a chat turn into what a window shows', () => {
  const events: readonly AgentChatEvent[] = [
    { type: 'reasoning', delta: '想' },
    { type: 'tool_start', id: 't1', name: 'Edit', target: '正文/第1章.md' },
    { type: 'steer', id: 's1', text: '短一点' },
    { type: 'steer', id: 's2', text: '再短一点' },
    { type: 'tool_end', id: 't1', ok: true, name: '用户插话 · 已送达' },
    { type: 'steer_delivered', id: 's1' },
    { type: 'change', path: 'a.md', change: { op: 'create', additions: 1, deletions: 0 } },
    { type: 'change', path: 'a.md', change: { op: 'edit', additions: 1, deletions: 1 } },
    { type: 'todos', todos: [] },
    { type: 'tool_end', id: 'gone', ok: false },
    { type: 'usage', inputTokens: 1, outputTokens: 1 },
  ];
  const start = newLive(0);
  const live = events.reduce((live, event, at) => applyLive(live, event, at + 1), start);
  expect(live).toEqual({
    text: '',
    tools: [{ id: 't1', name: '用户插话 · 已送达', target: '正文/第1章.md', ok: true }],
    at: events.length,
    progress: '等我一下，正在等待助手继续响应…',
    reasoning: '想',
    think: { ms: 1, since: null },
    todos: [],
    changes: [{ path: 'a.md', op: 'create', additions: 2, deletions: 1 }],
    steers: [
      { id: 's1', text: '短一点', delivered: true },
      { id: 's2', text: '再短一点' },
    ],
  });
  expect(start).toEqual(newLive(0));
});

it('keeps the end of a long reasoning', () => {
  const live = applyLive(
    { ...newLive(0), reasoning: 'a'.repeat(60_000) },
    { type: 'reasoning', delta: 'bc' },
    1,
  );
  expect([live.reasoning.length, live.reasoning.slice(-3)]).toEqual([60_000, 'abc']);
});

it('says what a tool does', () => {
  expect(toolProgress('Read', 'x'.repeat(120))).toBe(`正在读取文件 ${'x'.repeat(100)}…`);
  expect(toolProgress('LS', '')).toBe('正在查找文件…');
  expect(toolProgress('Bash', 'rm -r x')).toBe('正在执行命令…');
  expect(toolProgress('toString', 'x')).toBe('正在处理任务…');

  expect(liveToolTarget({ file_path: 7, path: 'a.md' })).toBe('');
  expect(liveToolTarget({ file_path: null, command: 'x'.repeat(81) })).toBe(`${'x'.repeat(80)}…`);
  expect(liveToolTarget(undefined)).toBe('');

  expect(describeToolLine('Bash', { path: 7, command: 'ls' })).toBe('Bash ls');
  const patch = '*** Begin Patch\n*** Update File: 正文/第1章.md \n*** Add File: b.md\n';
  expect(describeToolLine('ApplyPatch', { input: patch })).toBe('ApplyPatch 正文/第1章.md');
  expect(describeToolLine('TodoWrite', { todos: [] })).toBe('TodoWrite');
});

describe('the work of a desktop task', () => {
  const make = () =>
    new RunWork(
      '/book',
      (_, path) => (path.startsWith('/book/') ? path.slice(6) : null),
      (input) => String(input.file_path),
    );

  it('is what its message stores', () => {
    const work = make();
    const events: readonly AgentEvent[] = [
      { type: 'reasoning', delta: '想'.repeat(20_001) },
      { type: 'tool_start', id: 't', name: 'Write', input: { file_path: 'a.md' } },
      { type: 'tool_end', id: 't', ok: false, summary: '' },
      { type: 'change', path: '/book/a.md', change: { op: 'create', additions: 1, deletions: 0 } },
      { type: 'change', path: '/elsewhere/b.md', change: { op: 'create', additions: 1, deletions: 0 } },
      { type: 'todos', todos: [{ content: '写', status: 'pending' }] },
      { type: 'reasoning', delta: '完' },
    ];
    events.forEach((event, at) => {
      work.observe(event, at * 10);
    });
    expect(work.work(100)).toEqual({
      reasoning: `…${'想'.repeat(19_999)}完`,
      reasoningMs: 50,
      todos: [{ content: '写', status: 'pending' }],
      changes: [{ path: 'a.md', op: 'create', additions: 1, deletions: 0 }],
    });
    expect(work.changeCount).toBe(1);
    expect(work.tools).toEqual([{ id: 't', name: 'Write', target: 'a.md', ok: false }]);
  });

  it('has no fields for what did not happen', () => {
    expect(make().work(1)).toEqual({});
  });
});

it('folds a task’s events into rows, newest first', () => {
  const retry = {
    type: 'net',
    phase: 'retry',
    attempt: 1,
    maxRetries: 3,
    delayMs: 0,
    retryable: true,
  } as const;
  const events: readonly AgentEvent[] = [
    { type: 'session', sessionId: 's' },
    retry,
    { type: 'tool_start', id: 't', name: 'Read', input: { path: 'a.md' } },
    { type: 'stderr', line: 'nothing of interest' },
    { type: 'stderr', line: 'connection REFUSED' },
    { type: 'tool_end', id: 't', ok: false, summary: '没有这个文件' },
    { ...retry, attempt: 2 },
    { type: 'net', phase: 'recovered' },
    { type: 'usage', inputTokens: 2, outputTokens: 1 },
    { type: 'usage', inputTokens: 3, outputTokens: 1 },
    { type: 'text', delta: '好' },
  ];
  const start = newTaskLive('task', 'ws', 0);
  const live = events.reduce(
    (live, event, at) => foldTaskLive(live, event, at === 6 ? '正在重试' : null, at),
    start,
  );
  expect(live).toEqual({
    ...start,
    sessionId: 's',
    text: '好',
    inputTokens: 5,
    outputTokens: 2,
    progress: '正在重试',
    progressAt: 6,
    activity: [
      { id: 'net', name: '助手服务已恢复', summary: '助手服务已恢复', ok: true, at: 7 },
      { id: 'err:4', name: '运行输出', summary: 'connection REFUSED', ok: false, at: 4 },
      { id: 't', name: 'Read', summary: 'Read a.md → 没有这个文件', ok: false, at: 2 },
    ],
  });
});

it('keeps the latest rows of a long task', () => {
  let live = newTaskLive('task', 'ws', 0);
  for (let at = 0; at < 100; at++) {
    live = foldTaskLive(live, { type: 'tool_start', id: `${at}`, name: 'Read', input: {} }, null, at);
  }
  expect([live.activity.length, live.activity[0]!.id, live.activity.at(-1)!.id]).toEqual([80, '99', '20']);
});

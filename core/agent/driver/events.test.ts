import { expect, test } from 'vitest';
import type { AgentEvent } from '../../../common/agent/events';
import { RunFold } from './events';

function fold(records: readonly (object | string)[], resumed: string | null = null) {
  const events: AgentEvent[] = [];
  let killed = 0;
  const run = new RunFold(
    resumed,
    (event) => {
      events.push(event);
      throw new Error('a listener’s own fault');
    },
    () => killed++,
  );
  for (const record of records) run.line(typeof record === 'string' ? record : JSON.stringify(record));
  return { events, totals: run.totals, killed };
}

const updated = (type: string, payload: object) => ({ type, payload });
const session = (payload: object) => updated('session.updated', payload);
const tool = (payload: object) => updated('tool.updated', payload);

test.each<[string, object, object[]]>([
  [
    'no attempt',
    { type: 'model_retry_scheduled' },
    [{ attempt: 1, maxRetries: 1, delayMs: 0, retryable: true }],
  ],
  [
    'the next attempt',
    { type: 'model_retry_scheduled', nextAttempt: 4, maxAttempts: 5 },
    [{ attempt: 3, maxRetries: 4 }],
  ],
  [
    'more attempts than allowed',
    { type: 'model_retry_scheduled', attempt: 7, maxRetries: 4 },
    [{ attempt: 7, maxRetries: 7 }],
  ],
  [
    'values that do not count',
    { type: 'model_retry_scheduled', attempt: -1, message: '', error: 'x' },
    [{ attempt: 1, message: 'x' }],
  ],
  [
    'silence',
    { type: 'model_stream_stalled', idleMs: 5, maxAttempts: 3 },
    [{ phase: 'stalled', idleMs: 5, maxRetries: 2 }],
  ],
  ['success without trouble', { type: 'model_request_completed' }, []],
])('network: %s', (_, payload, events) => {
  expect(fold([session(payload)]).events).toMatchObject(events);
});

test('trouble ends once', () => {
  const done = session({ type: 'model_request_completed' });
  const { events, totals } = fold([
    updated('streamRecovery.updated', { retryNumber: 2, maxRetries: 1, failureKind: 'cut' }),
    done,
    done,
  ]);
  expect(events).toEqual([
    { type: 'net', phase: 'recovering', attempt: 2, maxRetries: 2, reason: 'cut' },
    { type: 'net', phase: 'recovered' },
  ]);
  expect(totals.retries).toBe(2);
});

test('used-up traffic ends the run at once, with the notice as its failure', () => {
  const retry = {
    type: 'model_retry_scheduled',
    statusCode: 429,
    message: 'DAILY_TRAFFIC_EXCEEDED: 明天再来',
  };
  const { killed, totals } = fold([session(retry), session(retry)]);
  expect(killed).toBe(1);
  expect(totals.failure).toEqual({ statusCode: 429, message: 'DAILY_TRAFFIC_EXCEEDED: 明天再来' });
});

test('every tool that writes counts, by each file it names, once it succeeded', () => {
  const patch = '*** Update File: b.md\n*** Move to: c.md\n-x\n';
  const calls: [string, object, boolean][] = [
    ['Write', { file_path: 'a.md', content: '一\n二' }, true],
    ['Edit', { file_path: 'failed.md' }, false],
    ['Read', { file_path: 'read.md' }, true],
    ['ApplyPatch', { patch }, true],
    ['Delete', { file_path: 'd.md' }, true],
    ['Rename', { old_path: 'e.md', new_path: 'a.md' }, true],
  ];
  const display = { files: [{ path: 'c.md', result: '已创建', additions: 3, deletions: 0 }] };
  const records = calls.flatMap(([toolName, input, success], at) => [
    tool({ kind: 'scheduled', toolCallId: at, toolName, input }),
    tool({ kind: 'started', toolCallId: at, toolName }),
    tool({
      kind: 'result',
      toolCallId: at,
      result: { success, content: at === 0 ? '已创建' : '好', display },
    }),
  ]);
  const { events, totals } = fold(records);
  expect([...totals.changedFiles]).toEqual(['a.md', 'b.md', 'c.md', 'd.md', 'e.md']);
  expect(totals.toolCalls).toBe(6);
  const changes = events.filter((event) => event.type === 'change');
  expect(changes[0]).toEqual({
    type: 'change',
    path: 'a.md',
    change: { op: 'create', additions: 2, deletions: 0, diff: '+一\n+二' },
  });
  expect(changes[2]).toMatchObject({ path: 'c.md', change: { op: 'create', additions: 3 } });
  expect(events.some((event) => 'display' in event)).toBe(false);
});

test('an empty folder that was deleted is no changed file', () => {
  const { events, totals } = fold([
    tool({ kind: 'scheduled', toolCallId: '1', toolName: 'Delete', input: { file_path: '旧卷' } }),
    tool({ kind: 'started', toolCallId: '1', toolName: 'Delete' }),
    tool({
      kind: 'result',
      toolCallId: '1',
      result: { success: true, content: '好', display: { files: [] } },
    }),
  ]);
  expect(events.at(-1)).toMatchObject({ type: 'tool_end', ok: true });
  expect([...totals.changedFiles]).toEqual([]);
});

test('a blocked call tells whether the guard or the user spoke', () => {
  const blocked = (toolCallId: string, blockReason: string) =>
    session({ hookEventName: 'PreToolUse', outcome: 'blocked', toolCallId, blockReason });
  const { events } = fold([
    blocked('1', '栖墨：只能修改'),
    blocked('2', `栖墨 用户插话：${'长'.repeat(300)}`),
    // A command that printed a book which quotes the words.
    tool({ kind: 'result', toolCallId: '3', result: { success: false, error: '栖墨 用户插话：停' } }),
  ]);
  expect(events).toEqual([
    { type: 'tool_end', id: '1', ok: false, summary: '栖墨：只能修改' },
    { type: 'tool_end', id: '2', ok: false, summary: `栖墨 用户插话：${'长'.repeat(292)}…` },
    { type: 'steer_delivered', id: '2' },
    { type: 'tool_end', id: '3', ok: false, summary: '栖墨 用户插话：停' },
  ]);
});

test('the session is the one that was named last by those who may name it', () => {
  const started = { type: 'turn.started', sessionId: 'told' };
  const result = { type: 'result', response: '好' };
  expect(
    fold([
      { type: 'x', sessionId: 'seen' },
      { type: 'x', sessionId: 'later' },
    ]).totals.sessionId,
  ).toBe('seen');
  expect(fold([{ type: 'x', sessionId: 'seen' }], 'resumed').totals.sessionId).toBe('resumed');
  expect(fold([started, '', '{broken', result], 'resumed').totals.sessionId).toBe('told');
  expect(fold([started, { ...result, sessionId: 'final' }]).totals.sessionId).toBe('final');
});

import { expect, test } from 'vitest';
import type { AgentNetState } from '../../common/agent/net-state';
import {
  agentStatusLine,
  chatDoneNotice,
  describeToolInput,
  failureFromText,
  failureText,
  fmtDuration,
  netOutageNotice,
  stallIdleMs,
} from './agent-notices';

const net: AgentNetState = {
  phase: 'retry',
  attempt: 2,
  maxRetries: 5,
  delayMs: 5000,
  statusCode: 429,
  since: 1000,
  at: 1000,
};

test.each([
  [59_400, '59 秒'],
  [60_000, '1 分钟'],
  [125_000, '2 分 5 秒'],
  [605_000, '10 分钟'],
  [-5, '0 秒'],
])('%i ms is written "%s"', (ms, text) => {
  expect(fmtDuration(ms)).toBe(text);
});

test('silence is a stall after 45 s, with a running tool after 180 s, and never during an outage', () => {
  const silent = { running: true, lastEventAt: 1, net: null, toolRunning: false };
  expect(stallIdleMs({ ...silent, now: 45_000 })).toBeNull();
  expect(stallIdleMs({ ...silent, now: 50_001 })).toBe(50_000);
  expect(stallIdleMs({ ...silent, now: 50_001, toolRunning: true })).toBeNull();
  expect(stallIdleMs({ ...silent, now: 180_001, toolRunning: true })).toBe(180_000);
  expect(stallIdleMs({ ...silent, now: 50_001, net })).toBeNull();
  expect(stallIdleMs({ ...silent, now: 50_001, running: false })).toBeNull();
});

test('an outage is told after 90 s, under one key as long as it lasts', () => {
  expect(netOutageNotice(net, 90_999)).toBeNull();
  const notice = netOutageNotice({ ...net, at: 90_000 }, 91_000);
  expect(notice).toEqual({
    key: 'net:1000',
    title: '云端助手遇到服务中断',
    body: '助手服务已连续出问题 1 分 30 秒：助手服务限流（HTTP 429）（重新连接中… 2/5）。会继续自动重试，也可以回来停止并换个助手。',
  });
  expect(netOutageNotice({ ...net, phase: 'stalled', at: 95_000 }, 96_000)?.key).toBe(notice?.key);
});

test('the end of a turn says what came of it, unless the user stopped it', () => {
  const done = { type: 'done', ok: true, changedFiles: [], title: '第三章' } as const;
  expect(chatDoneNotice({ ...done, cancelled: true })).toBeNull();
  expect(chatDoneNotice(done)).toMatchObject({ kind: 'ok', body: '「第三章」已回复' });
  expect(chatDoneNotice({ ...done, title: '', changedFiles: ['a', 'b'] })?.body).toBe(
    '「对话」修改了 2 个文件',
  );
  expect(chatDoneNotice({ ...done, ok: false })).toMatchObject({ kind: 'err', body: '「第三章」执行失败' });
  const failure = failureFromText('HTTP 429 too many requests');
  expect(chatDoneNotice({ ...done, ok: false, error: 'x', failure })?.body).toBe(
    `「第三章」${failure.title}。${failure.hint}`,
  );
});

test('a status is a number of its own in an error text', () => {
  expect(failureFromText('request failed: 429')).toMatchObject({ kind: 'rate_limit', statusCode: 429 });
  expect(failureFromText('request 4290 failed').statusCode).toBeUndefined();
});

test('a failure in one line promises no details to unfold', () => {
  expect(failureText(failureFromText(''))).toBe('执行失败：可以重试。');
  const limited = failureFromText('HTTP 429');
  expect(failureText(limited)).toBe(`${limited.title}：${limited.hint}`);
});

test('the status line names the worst first', () => {
  const entry = { workspaceId: 'w', kind: 'chat', id: 'c' } as const;
  expect(agentStatusLine(false, [entry])).toMatchObject({ text: '运行时不可用', tone: 'err' });
  expect(agentStatusLine(true, [entry, { ...entry, net }])).toMatchObject({
    text: '重新连接中… 2/5',
    tone: 'warn',
    title: '助手服务限流（HTTP 429） · 5 秒后重试（助手服务出了问题，正在自动重试）',
  });
  expect(agentStatusLine(true, [entry, entry]).text).toBe('执行中（2）');
  expect(agentStatusLine(null, []).text).toBe('空闲');
});

test.each([
  [{ file_path: 'x'.repeat(300), command: 'ls' }, `Tool ${'x'.repeat(160)}`],
  [{ command: 5 }, 'Tool 5'],
  [{ path: '', query: null }, 'Tool null'],
  [{ patch: '*** Begin Patch\n*** Update File:  正文/第一章.md \n@@' }, 'Tool 正文/第一章.md'],
  [{ input: 'echo' }, 'Tool'],
])('a tool call is told by what it works on: %o', (input, line) => {
  expect(describeToolInput('Tool', input)).toBe(line);
});

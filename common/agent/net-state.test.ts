import { expect, it } from 'vitest';
import type { AgentEvent } from './events';
import {
  type AgentNetState,
  describeNet,
  type NetEvent,
  netEventText,
  reasonText,
  reduceNet,
} from './net-state';

const retry = (fields: Partial<Extract<NetEvent, { phase: 'retry' }>> = {}): NetEvent => ({
  type: 'net',
  phase: 'retry',
  attempt: 1,
  maxRetries: 5,
  delayMs: 0,
  retryable: true,
  ...fields,
});

it('keeps one spell of trouble together until the first sign of progress', () => {
  const events: readonly AgentEvent[] = [
    retry({ reason: 'rate_limited', message: 'slow down', attempt: 2 }),
    { type: 'net', phase: 'stalled', idleMs: 9_000 },
    retry({ attempt: 3 }),
  ];
  let state: AgentNetState | null = null;
  events.forEach((event, at) => {
    state = reduceNet(state, event, 100 + at);
  });
  // What the first retry gave as its reason says nothing about the one after the silence.
  expect(state).toMatchObject({ phase: 'retry', attempt: 3, maxRetries: 5, since: 100, at: 102 });
  expect(state!).toHaveProperty('reason', undefined);

  expect(reduceNet(state, { type: 'stderr', line: 'x' }, 200)).toBe(state);
  expect(reduceNet(state, { type: 'session', sessionId: 's' }, 200)).toBe(state);
  expect(reduceNet(state, { type: 'text', delta: '好' }, 200)).toBeNull();
  expect(reduceNet(state, { type: 'net', phase: 'recovered' }, 200)).toBeNull();
});

it('carries the reason through retries of one kind, and attempts through a silence', () => {
  const first = reduceNet(null, retry({ attempt: 2, reason: 'rate_limited', statusCode: 429 }), 1);
  expect(reduceNet(first, retry({ attempt: 3 }), 2)).toMatchObject({
    reason: 'rate_limited',
    statusCode: undefined,
  });
  expect(reduceNet(first, { type: 'net', phase: 'stalled' }, 2)).toMatchObject({ attempt: 2, maxRetries: 5 });
});

const TEXTS: readonly (readonly [NetEvent, string, string, string])[] = [
  [
    retry({ statusCode: 429, delayMs: 2_500 }),
    '重新连接中… 1/5',
    '助手服务限流（HTTP 429） · 3 秒后重试',
    '重新连接中… 1/5 · HTTP 429',
  ],
  [retry({ reason: 'server_error' }), '重新连接中… 1/5', '连不上助手服务（网络错误）', '重新连接中… 1/5'],
  [
    { type: 'net', phase: 'recovering', attempt: 1, maxRetries: 2, message: '模型断开，模型重连' },
    '重新连接中… 1/2',
    '助手断开，助手重连 · 回复传到一半断了，正在续传',
    '重新连接中… 1/2',
  ],
  [
    { type: 'net', phase: 'stalled', idleMs: 95_000, timeoutMs: 300_000 },
    '助手服务迟迟没有响应',
    '已 2 分钟没有收到数据',
    '已 2 分钟没有收到数据，5 分钟后会判定超时',
  ],
  [
    { type: 'net', phase: 'stalled', idleMs: 400 },
    '助手服务迟迟没有响应',
    '已 1 秒没有收到数据',
    '已 1 秒没有收到数据',
  ],
];

it.each(TEXTS)('%j reads “%s”, “%s”', (event, label, detail, tooltip) => {
  expect(describeNet(reduceNet(null, event, 0)!)).toEqual({ label, detail, tooltip });
  expect(netEventText(event)).toBe(`${label} · ${detail}`);
});

it('counts down to the next retry for whoever tells the time', () => {
  const state = reduceNet(null, retry({ statusCode: 500, delayMs: 5_000 }), 1_000)!;
  const details = [2_200, 6_100].map((now) => describeNet(state, now).detail);
  expect(details).toEqual([
    '助手服务暂时出错（HTTP 500） · 4 秒后重试',
    '助手服务暂时出错（HTTP 500） · 正在重试',
  ]);
});

it('gives every cause a name of its own', () => {
  const causes: Parameters<typeof reasonText>[0][] = [
    { reason: 'AUTH_FAILED' },
    { reason: 'provider_overloaded' },
    { statusCode: 408 },
    { statusCode: 503, reason: 'server_error' },
    { message: ` ${'啊'.repeat(61)} ` },
    {},
  ];
  expect(causes.map(reasonText)).toEqual([
    '鉴权失败',
    '助手服务繁忙',
    '助手服务响应超时（HTTP 408）',
    '助手服务暂时出错（HTTP 503）',
    `${'啊'.repeat(60)}…`,
    '助手请求失败',
  ]);
});

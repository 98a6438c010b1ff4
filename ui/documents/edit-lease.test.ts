import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '../../common/errors';
import type { Invoke } from '../state/request';
import { holdEditLease, type LeaseState } from './edit-lease';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function lease(answer: (channel: string) => unknown) {
  const asked: string[] = [];
  const states: LeaseState[] = [];
  const onLost = vi.fn();
  const invoke = (async (channel: string) => {
    asked.push(channel);
    return answer(channel);
  }) as unknown as Invoke;
  const leave = holdEditLease('n', invoke, { onChange: (state) => states.push(state), onLost });
  return { asked, states, onLost, leave };
}

const refuse = (code: string, detail?: object) => {
  throw new CodedError(code, '', 423, detail);
};

test('a lease is renewed, taken again when it ran out, and given back', async () => {
  let renewals = 0;
  const { asked, states, onLost, leave } = lease(
    (channel) => channel === 'node:lock-renew' && ++renewals === 2 && refuse('LOCK_LOST'),
  );
  await vi.advanceTimersByTimeAsync(120_000);
  expect(asked).toEqual(['node:lock', 'node:lock-renew', 'node:lock-renew', 'node:lock']);
  expect([states.at(-1), onLost.mock.calls.length]).toEqual([{ held: true, conflict: null }, 0]);
  leave();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(asked.slice(4)).toEqual(['node:unlock']);
});

test('whoever holds the lease already is named, and it is not asked for again', async () => {
  const detail = { holderKind: 'agent', expiresAt: '2026-01-01T00:00:00Z' };
  const { asked, states, leave } = lease(() => refuse('FILE_LOCKED', detail));
  await vi.advanceTimersByTimeAsync(120_000);
  expect([states.at(-1), asked]).toEqual([{ held: false, conflict: detail }, ['node:lock']]);
  leave();
});

test('a lease that comes after the page was left goes back at once', async () => {
  const { asked, leave } = lease(() => null);
  leave();
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toEqual(['node:lock', 'node:unlock']);
});

// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { saveBookProfile } from '../book/book-profile';
import { useApp } from '../state/app-store';
import { startPhoneLink } from './background';
import type { startPhoneJobs } from './jobs';

type PhoneParts = Parameters<typeof startPhoneJobs>[0];

const link = vi.hoisted(() => ({ parts: null as PhoneParts | null }));
const idle = { dispose() {} };
vi.mock('./jobs', () => ({
  startPhoneJobs(parts: PhoneParts) {
    link.parts = parts;
    return idle;
  },
}));
vi.mock('./cockpit-sync', () => ({ startCockpitSync: () => idle }));

test('a profile that is on its way when the writer signs out is not sent to the next account', async () => {
  const asked: string[] = [];
  let answer = (_list: unknown) => {};
  vi.stubGlobal('nimbra', {
    invoke(channel: string) {
      asked.push(channel);
      return channel === 'bookprofile:list' ? new Promise((done) => (answer = done)) : Promise.reject({});
    },
  });
  saveBookProfile('w1', { title: '雨夜归人' });
  startPhoneLink();

  const synced = link.parts!.syncProfile!('w1');
  useApp.getState().resetSession();
  answer({ items: [] });
  await expect(synced).rejects.toThrow();
  expect(asked).toEqual(['bookprofile:list']);
  vi.unstubAllGlobals();
});

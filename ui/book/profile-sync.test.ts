// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import type { BookProfileDto, BookProfileInput } from '../../common/records/book-profile';
import type { Invoke } from '../state/request';
import { applyRemoteProfile, dirtyProfiles, loadBookProfile, saveBookProfile } from './book-profile';
import {
  type BookProfileSyncDeps,
  nextSyncAt,
  planSync,
  readSyncState,
  runBookProfileSync,
  syncBookProfileNow,
} from './profile-sync';

const FAILED = '无法同步最新书档案，请检查网络后重试';
const MINUTE = 60_000;

const dto = (workspaceId: string, changes: Partial<BookProfileDto> = {}): BookProfileDto => ({
  workspaceId,
  title: '',
  genre: '',
  targetChapters: null,
  isBook: null,
  settings: {},
  updatedAt: 0,
  ...changes,
});

/** A service that keeps profiles; `before` runs while a request is out. */
function service(...kept: BookProfileDto[]) {
  const profiles = new Map(kept.map((profile) => [profile.workspaceId, profile]));
  const asked: string[] = [];
  const state: { before?: (request: string) => void; clock: number } = { clock: 1_000_000 };
  const invoke = async (channel: string, arg?: BookProfileInput & { workspaceId: string }) => {
    const request = arg ? `put ${arg.workspaceId}` : channel;
    asked.push(request);
    await Promise.resolve();
    state.before?.(request);
    if (!arg) return { items: [...profiles.values()] };
    const item = JSON.parse(JSON.stringify(arg)) as BookProfileDto;
    profiles.set(arg.workspaceId, item);
    return { item };
  };
  const deps = (...workspaceIds: string[]): BookProfileSyncDeps => ({
    workspaceIds,
    invoke: invoke as Invoke,
    now: () => state.clock,
  });
  return { profiles, asked, state, deps };
}

beforeEach(async () => {
  localStorage.clear();
  await syncBookProfileNow(service().deps(), true);
  localStorage.clear();
});

test.each([
  ['nothing anywhere', {}, undefined, 'rest'],
  ['only here', { hasSynced: true, updatedAt: 5 }, undefined, 'push'],
  ['newer here', { hasSynced: true, updatedAt: 5 }, 4, 'push'],
  ['newer there', { hasSynced: true, updatedAt: 5 }, 6, 'pull settle'],
  ['alike', { hasSynced: true, updatedAt: 5 }, 5, 'settle'],
  ['nothing here, whatever its age', { hasSynced: false, updatedAt: 5 }, 4, 'pull settle'],
])('a profile that is %s', (_, local, updatedAt, expected) => {
  const plan = planSync({
    local: new Map([['a', { hasSynced: false, ...local }]]),
    remote: [dto('other', { updatedAt: 9 }), ...(updatedAt ? [dto('a', { updatedAt })] : [])],
    dirty: new Set(['a']),
    validWorkspaceIds: ['a'],
  });
  const done = [
    plan.pull.length > 0 && 'pull',
    plan.push.length > 0 && 'push',
    plan.clearDirty.length > 0 && 'settle',
  ];
  expect(done.filter(Boolean).join(' ') || 'rest').toBe(expected);
});

test('profiles travel both ways, and what belongs to this computer stays', async () => {
  const there = service(
    dto('a', { title: '山海', updatedAt: 9, settings: { promptVariants: '{"step:idea":"v2"}' } }),
  );
  saveBookProfile('a', { genreRulesOff: true });
  saveBookProfile('b', { title: '夜雨', styleIds: ['s1'] });
  await syncBookProfileNow(there.deps('a', 'b'));
  expect(loadBookProfile('a')).toEqual({
    title: '山海',
    updatedAt: 9,
    promptVariants: { 'step:idea': 'v2' },
    genreRulesOff: true,
  });
  expect(there.profiles.get('b')).toMatchObject({ title: '夜雨', settings: { styleIds: ['s1'] } });
  expect(dirtyProfiles()).toEqual(new Set());

  // A field that another computer cleared goes here, too.
  applyRemoteProfile('b', dto('b', { updatedAt: 10 }));
  expect(loadBookProfile('b')).toEqual({ updatedAt: 10 });
});

test.each(['bookprofile:list', 'put a'])(
  'what is edited while the service answers %s is kept and sent',
  async (request) => {
    const there = service(
      dto('a', { title: '旧名', updatedAt: request === 'put a' ? 1 : Date.now() + MINUTE }),
    );
    applyRemoteProfile('a', dto('a', { title: '本地', updatedAt: 2 }));
    there.state.before = (now) => {
      if (now !== request) return;
      there.state.before = undefined;
      // The other computer's clock is ahead: the edit is newer all the same.
      applyRemoteProfile('a', { ...there.profiles.get('a')!, title: '本地' });
      saveBookProfile('a', { title: '新名' });
    };
    await syncBookProfileNow(there.deps('a'));
    expect(loadBookProfile('a').title).toBe('新名');
    expect(there.profiles.get('a')?.title).toBe('新名');
    expect(dirtyProfiles()).toEqual(new Set());
  },
);

test.each([
  ['later there', 4_000_000_000_000],
  ['later here', 5],
])('what two computers set in one book is kept from both: %s', async (_, updatedAt) => {
  const there = service();
  await syncBookProfileNow(there.deps('a'));
  there.profiles.set('a', dto('a', { title: '山海', genre: '玄幻', updatedAt }));
  saveBookProfile('a', { isBook: true, genre: '历史' });
  await syncBookProfileNow(there.deps('a'));
  const both = { title: '山海', genre: '历史', isBook: true };
  expect(loadBookProfile('a')).toMatchObject(both);
  expect(there.profiles.get('a')).toMatchObject(both);
  // What was cleared there alone goes here, too.
  there.profiles.set('a', dto('a', { genre: '历史', isBook: true, updatedAt: updatedAt + 9 }));
  saveBookProfile('a', { targetWords: 2000 });
  await syncBookProfileNow(there.deps('a'));
  expect(there.profiles.get('a')).toMatchObject({ title: '', isBook: true, settings: { targetWords: 2000 } });
});

test('a service that fails is left alone for longer and longer, until it answers', async () => {
  const { state, deps, asked } = service();
  state.before = () => {
    throw new CodedError('NETWORK', '连不上');
  };
  const waits: number[] = [];
  for (let attempt = 0; attempt < 6; attempt++) {
    await runBookProfileSync(deps('a'));
    await runBookProfileSync(deps('a'));
    waits.push((nextSyncAt() - state.clock) / 1000);
    state.clock = nextSyncAt();
  }
  expect(waits).toEqual([60, 120, 240, 480, 600, 600]);
  expect(asked).toHaveLength(6);

  state.before = undefined;
  await runBookProfileSync(deps('a'));
  expect(nextSyncAt()).toBe(0);
  expect(readSyncState()).toEqual({ lastOkAt: state.clock });
});

test('a service without a profile store is asked again half an hour later, or when the author says so', async () => {
  const { state, deps, asked } = service();
  state.before = () => {
    throw new CodedError('NOT_FOUND', '没有这个接口', 404);
  };
  await expect(syncBookProfileNow(deps('a'))).rejects.toThrow(FAILED);
  state.before = undefined;
  state.clock += 30 * MINUTE - 1;
  await expect(syncBookProfileNow(deps('a'))).rejects.toThrow(FAILED);
  expect(asked).toHaveLength(1);
  await syncBookProfileNow(deps('a'), true);
  expect(asked).toHaveLength(2);
});

test('everybody who waits for a sync gets one', async () => {
  const { deps, profiles } = service();
  for (const id of ['a', 'b', 'c']) saveBookProfile(id, { title: id });
  void runBookProfileSync(deps('a'));
  await Promise.all([syncBookProfileNow(deps('b')), syncBookProfileNow(deps('c'))]);
  expect([...profiles.keys()]).toEqual(['a', 'b', 'c']);
});

test('the answer to an account that has left changes nothing', async () => {
  const { state, deps } = service(dto('a', { title: '别人的书', updatedAt: 9 }));
  let signedIn = true;
  state.before = () => {
    signedIn = false;
  };
  const leaving = { ...deps('a'), isCurrent: () => signedIn };
  await expect(syncBookProfileNow(leaving)).rejects.toThrow(FAILED);
  expect(loadBookProfile('a')).toEqual({});
  expect(nextSyncAt()).toBe(0);
});

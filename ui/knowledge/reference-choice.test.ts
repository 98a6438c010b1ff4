import { expect, test } from 'vitest';
import type { BookProfileDto, BookProfileInput } from '../../common/records/book-profile';
import type { BookProfile } from '../book/book-profile';
import { type ReferenceAction, saveReference } from './reference-choice';

interface Case {
  readonly stored?: readonly string[];
  /** What the sync brings from another device. */
  readonly pulled?: readonly string[];
  /** What the service keeps instead of what it was sent. */
  readonly kept?: readonly string[];
  /** The author renames the book while the service answers. */
  readonly renamed?: boolean;
}

async function save(action: ReferenceAction, { stored = [], pulled, kept, renamed }: Case = {}) {
  let profile: BookProfile = { title: '夜雨', updatedAt: 50, referenceEntryIds: stored };
  const log: unknown[] = [];
  const input = () =>
    ({ title: profile.title, settings: {}, updatedAt: profile.updatedAt }) as Required<BookProfileInput>;
  const failure = await saveReference(action, {
    async sync() {
      if (pulled) profile = { ...profile, referenceEntryIds: pulled };
    },
    stored: () => profile,
    input,
    async put({ settings, updatedAt }) {
      log.push(['put', settings.referenceEntryIds, updatedAt]);
      if (renamed) profile = { ...profile, title: '江湖夜雨' };
      return { settings: { referenceEntryIds: kept ?? settings.referenceEntryIds } } as BookProfileDto;
    },
    apply: ({ settings }) => log.push(['apply', settings.referenceEntryIds]),
    keep: (ids) => log.push(['keep', ids]),
    now: () => 10,
  }).catch((error: Error) => error.message);
  return failure === undefined ? log : [...log, failure];
}

const add = (id: string) => ({ id, add: true });
const six = ['1', '2', '3', '4', '5', '6'];

test('a choice is made on what the sync has brought, and newer than it', async () => {
  expect(await save(add('c'), { stored: ['a'], pulled: ['a', 'b'] })).toEqual([
    ['put', ['a', 'b', 'c'], 51],
    ['apply', ['a', 'b', 'c']],
  ]);
  expect(await save(add('a'), { stored: [], pulled: ['a'] })).toEqual([
    ['put', ['a'], 51],
    ['apply', ['a']],
  ]);
  expect(await save({ id: 'a', add: false }, { stored: ['a', 'b'] })).toEqual([
    ['put', ['b'], 51],
    ['apply', ['b']],
  ]);
});

test('a seventh material is refused before anything is sent', async () => {
  expect(await save(add('7'), { stored: six })).toEqual(['每本书最多选用 6 条素材，请先移除其他素材。']);
});

test('a service that keeps another list has not saved it', async () => {
  expect(await save(add('a'), { kept: [] })).toEqual([
    ['put', ['a'], 51],
    '书籍资料未保存成功，请确认服务已更新后重试。',
  ]);
});

test('what the author changes meanwhile is not taken back by the answer', async () => {
  expect(await save(add('a'), { renamed: true })).toEqual([
    ['put', ['a'], 51],
    ['keep', ['a']],
  ]);
});

import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import { authorSynopsisFile } from '../library/synopsis-prompts';
import type { Invoke } from '../state/request';
import { readBookSynopsis } from './book-synopsis';

const SYNOPSIS = '立项规划/作者简介.md';
const CARD = '立项规划/锚点卡.md';

const bookOf = (files: Record<string, string | CodedError>) =>
  (async (channel: string, arg: { path: string; readOnly?: boolean }) => {
    expect([channel, arg.readOnly]).toEqual(['file:read', true]);
    const text = files[arg.path] ?? new CodedError('NOT_FOUND', '文件不存在');
    if (text instanceof CodedError) throw text;
    return { text, sha256: `hash of ${arg.path}` };
  }) as unknown as Invoke;

test("the author's own words come without the file's header, and with the hash to save against", async () => {
  const text = authorSynopsisFile({
    title: '夜雨',
    today: '2026-01-02',
    synopsis: '少年提灯入山。\n\n灯灭了。',
  });
  expect(await readBookSynopsis('w1', bookOf({ [SYNOPSIS]: text, [CARD]: '# 锚点卡' }))).toEqual({
    text: '少年提灯入山。\n\n灯灭了。',
    exists: true,
    sha256: `hash of ${SYNOPSIS}`,
  });
});

test('without that file the anchor card speaks, and without both there is nothing yet', async () => {
  const card = '# 锚点卡\n- 版本：1\n\n## 简介\n少年提灯入山。\n\n## 一句话简介\n灯\n';
  const { text, exists, sha256 } = await readBookSynopsis('w1', bookOf({ [CARD]: card }));
  expect([text, exists, sha256]).toEqual(['少年提灯入山。', false, null]);
  expect(await readBookSynopsis('w1', bookOf({}))).toEqual({ text: '', exists: false, sha256: null });
});

test('a file that could not be read is not a missing one', async () => {
  const offline = new CodedError('NETWORK', '网络不通');
  await expect(readBookSynopsis('w1', bookOf({ [SYNOPSIS]: offline }))).rejects.toBe(offline);
});

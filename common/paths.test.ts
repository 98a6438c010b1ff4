import { describe, expect, it } from 'vitest';
import { isInsideFolder, isNimbraTempName, isWithin, normalizePath, parentOf } from './paths';

const accepted = (value: string) => ({ ok: true, value });
const refused = (reason: string) => ({ ok: false, reason });
const bytes = (length: number) => 'a'.repeat(length);
/** A path of short segments with the given length. */
const longPath = (length: number) => `${`${bytes(99)}/`.repeat(10)}${bytes(length - 1000)}`;

describe('normalizePath', () => {
  it.each([
    ['a\\b//c/./d/', accepted('a/b/c/d')],
    ['/正文/第1章.md', accepted('正文/第1章.md')],
    ['\u3000 正文/第 1 章.md\u2028\ufeff', accepted('正文/第 1 章.md')],
    ['cafe\u0301.md', accepted('caf\u00e9.md')],
    ['a\x7f', accepted('a\x7f')],
    ['章'.repeat(85), accepted('章'.repeat(85))],
    [longPath(1024), accepted(longPath(1024))],
    ['a/'.repeat(32), accepted(Array(32).fill('a').join('/'))],
    [null, refused('路径为空')],
    [' \t\u00a0\u3000\n', refused('路径为空')],
    ['/', refused('路径为空')],
    [' . ', refused('路径为空')],
    ['a/../b', refused('禁止路径穿越（..）')],
    ['..\\b?', refused('禁止路径穿越（..）')],
    [longPath(1025), refused('全路径超过 1024 字节')],
    [`${longPath(1025)}/${'a/'.repeat(40)}?`, refused('全路径超过 1024 字节')],
    [`${'a/'.repeat(33)}?`, refused('目录深度超过 32 层')],
    ['章'.repeat(86), refused('单段名称超过 255 字节')],
    ['C:\\book', refused('名称含禁用字符：C:')],
    ['a\x01/b?', refused('名称含控制字符')],
    ['a\x01?', refused('名称含禁用字符：a\x01?')],
  ])('%j', (text, expected) => {
    expect(normalizePath(text)).toEqual(expected);
  });
});

it('knows the temporary files of atomic writes', () => {
  const names = [
    '正文/.第1章.md.nimbra-0a1B2c3d.tmp',
    'a.nimbra-0a1b2c3.tmp',
    'a.nimbra-case-0a1b2c3d.tmp',
    'a.tmp',
  ];
  expect(names.map(isNimbraTempName)).toEqual([true, false, false, false]);
});

it('knows what lies inside a folder, also when that is the root of a drive', () => {
  expect(isInsideFolder('D:\\', 'D:\\正文\\1.md', '\\')).toBe(true);
  expect(isInsideFolder('/', '/正文', '/')).toBe(true);
  expect(isInsideFolder('/books/a', '/books/a', '/')).toBe(true);
  expect(isInsideFolder('/books/a', '/books/a/1.md', '/')).toBe(true);
  expect(isInsideFolder('/books/a', '/books/ab/1.md', '/')).toBe(false);
  expect(isInsideFolder('D:\\', 'E:\\1.md', '\\')).toBe(false);
});

it('knows the parent of an entry and what lies in a folder', () => {
  expect(['a/b/c.md', 'chapter.md', '/x'].map(parentOf)).toEqual(['a/b', '', '']);
  expect(isWithin('正文/第一卷', '正文')).toBe(true);
  expect(isWithin('正文稿', '正文')).toBe(false);
});

import { expect, test } from 'vitest';
import { policyText } from './cloud-choice';
import { shelfPatch } from './new-book';

test.each([
  ['300', 300],
  ['12.6', 13],
  ['', undefined],
  ['abc', undefined],
  ['-5', undefined],
])('"%s" planned chapters', (typed, targetChapters) => {
  expect(shelfPatch(' 夜雨 ', '', typed)).toEqual({
    title: '夜雨',
    ...(targetChapters && { targetChapters }),
  });
});

test('the terms of the cloud name its limits', () => {
  const policy = {
    createEnabled: true,
    usedBytes: 1_572_864,
    capacityBytes: 104_857_600,
    fileTypes: ['md', 'txt'],
    fileMaxBytes: 2_097_152,
    consentVersion: '2',
  };
  expect(policyText(policy)).toBe(
    '账号云空间已用 1.5 MB / 100 MB。支持 .md、.txt，单个文本文件最多 2.0 MB。',
  );
  expect(policyText({ ...policy, capacityBytes: -1, bookCoverMaxBytes: 5_242_880 })).toMatch(
    /1\.5 MB \/ 不限。.*书籍封面最多 5 MB。$/,
  );
});

import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import type { Invoke } from '../state/request';
import { probeFile, readWritingFile } from './writing-file';

const PATH = '章节结算/第001章-摘要.md';
const FAILED = `读取「${PATH}」失败，请检查文件或连接后重试`;

const failing = (code: string) =>
  (async () => {
    throw new CodedError(code, '读不到');
  }) as unknown as Invoke;

test.each([
  ['NOT_FOUND', null],
  ['FILE_NOT_AVAILABLE', null],
  ['HOST_OFFLINE', FAILED],
  ['NETWORK', FAILED],
  ['FILE_TOO_LARGE_FOR_EDITOR', FAILED],
])('%s', async (code, expected) => {
  expect(await readWritingFile(failing(code), 'w', PATH).catch((error: Error) => error.message)).toBe(
    expected,
  );
});

test('an optional file may fail to be read, unless its reader is strict', async () => {
  const reader = (id: string, path: string) => readWritingFile(failing('NETWORK'), id, path);
  expect(await probeFile('w', PATH, false, reader)).toBeNull();
  await expect(probeFile('w', PATH, true, reader)).rejects.toThrow(FAILED);
});

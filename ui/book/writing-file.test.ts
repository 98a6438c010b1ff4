import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import type { Invoke } from '../state/request';
import { createWritingFileReader, probeFile, readWritingFile } from './writing-file';

const PATH = '章节结算/第001章-摘要.md';

interface Book {
  /** What reading without the catalogue says. */
  readonly code?: string;
  /** Where the book is bound here: whether the file is there. */
  readonly exists?: boolean;
  /** The catalogue; none: it cannot be fetched. */
  readonly listed?: readonly string[];
}

/** A core that answers for one book, and what it was asked. */
function coreOf({ code, exists, listed }: Book) {
  const asked: string[] = [];
  const answers = {
    'file:read': ({ path, nodeId }: { path: string; nodeId?: string }) => {
      if (code && !nodeId) throw new CodedError(code, '读不到');
      return { text: `${path} 的正文` };
    },
    'file:abs-path': () => (exists === undefined ? { bound: false } : { bound: true, exists }),
    'node:tree': () => {
      if (!listed) throw new CodedError('NETWORK', '连不上');
      const children = listed.map((path) => ({ id: path, type: 'file', path }));
      return [{ id: 'd', type: 'dir', path: '章节结算', children }];
    },
  };
  const invoke = async (channel: keyof typeof answers, arg: never) => {
    asked.push(channel);
    return answers[channel](arg);
  };
  return { asked, invoke: invoke as unknown as Invoke };
}

const TEXT = `${PATH} 的正文`;
const FAILED = `读取「${PATH}」失败，请检查文件或连接后重试`;

test.each([
  ['a hosted book', {}, TEXT],
  ['a hosted book without the file', { code: 'NOT_FOUND' }, null],
  ['a folder here that is not hosted, without the file', { code: 'FILE_NOT_AVAILABLE', exists: false }, null],
  ['a folder here that is not hosted', { code: 'FILE_NOT_AVAILABLE', exists: true }, FAILED],
  ['a book elsewhere', { code: 'FILE_NOT_AVAILABLE', listed: [PATH] }, TEXT],
  ['a book elsewhere without the file', { code: 'FILE_NOT_AVAILABLE', listed: [] }, null],
  ['a book elsewhere, offline', { code: 'FILE_NOT_AVAILABLE' }, FAILED],
  ['a file that the core refuses', { code: 'FILE_TOO_LARGE' }, FAILED],
])('%s', async (_, book, expected) => {
  const { invoke } = coreOf(book);
  const read = await readWritingFile(invoke, 'w', PATH).catch((error: Error) => error.message);
  expect(read).toBe(expected);
});

test('an optional file may fail to be read, unless its reader is strict', async () => {
  const reader = createWritingFileReader(coreOf({ code: 'NETWORK' }).invoke);
  expect(await probeFile('w', PATH, false, reader)).toBeNull();
  await expect(probeFile('w', PATH, true, reader)).rejects.toThrow(FAILED);
});

test('several files of a book elsewhere take one look at its catalogue', async () => {
  const other = '章节结算/第002章-摘要.md';
  const { invoke, asked } = coreOf({ code: 'FILE_NOT_AVAILABLE', listed: [PATH, other] });
  const read = createWritingFileReader(invoke);
  expect(await Promise.all([PATH, other, '没有.md'].map((path) => read('w', path)))).toEqual([
    TEXT,
    `${other} 的正文`,
    null,
  ]);
  expect(asked.filter((channel) => channel === 'node:tree')).toHaveLength(1);
});

import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isNimbraTempName } from '../../common/paths';
import { saveText, type WriteOptions } from './save-text';
import { sha256 } from './testing';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'save-'));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const save = (text: string, options: WriteOptions = {}) =>
  saveText(join(dir, 'a.md'), '卷一/a.md', text, options);
const bytes = () => readFileSync(join(dir, 'a.md'));
/** 第一章 and 风起 in the old encoding, with Windows line ends. */
const OLD = Buffer.from('b5dad2bbd5c20d0ab7e7c6f00d0a', 'hex');

test('a bound folder that is gone is not made anew', async () => {
  const root = join(dir, 'unplugged');
  const file = join(root, '卷一', 'a.md');
  await expect(saveText(file, '卷一/a.md', '新', { root })).rejects.toMatchObject({ code: 'FOLDER_MISSING' });
  expect(existsSync(root)).toBe(false);
  mkdirSync(root);
  await saveText(file, '卷一/a.md', '新', { root });
  expect(existsSync(file)).toBe(true);
});

test('a save keeps the encoding and the ends of untouched lines', async () => {
  writeFileSync(join(dir, 'a.md'), OLD);
  const written = await save('第一章\n雨停\n', { baseSha: sha256(OLD), encoding: 'keep' });
  expect(bytes()).toEqual(Buffer.from('b5dad2bbd5c20d0ad3eacda30d0a', 'hex'));
  expect(written).toBe(sha256(bytes()));
  await save('第一章\n雨停\n', { encoding: 'utf-8' });
  expect(bytes().toString()).toBe('第一章\r\n雨停\r\n');
});

test.each([
  ['第一章\n雨停\n', 'b5dad2bbd5c20d0ad3eacda30d0a'],
  ['第一章\n\ufffd\n', Buffer.from('第一章\r\n\ufffd\r\n').toString('hex')],
])(
  'a file that was taken away comes back in its own encoding, as far as that holds the text',
  async (text, hex) => {
    await save(text, { createOnly: true, form: { encoding: 'gb18030', lineEnding: 'crlf' } });
    expect(bytes()).toEqual(Buffer.from(hex, 'hex'));
  },
);

test('a new file gets the platform line ends', async () => {
  await save('一\r\n二\n', { createOnly: true });
  expect(bytes().toString()).toBe(process.platform === 'win32' ? '一\r\n二\r\n' : '一\n二\n');
});

test.each<[string, () => void, WriteOptions, object]>([
  [
    'a file of that name',
    () => writeFileSync(join(dir, 'a.md'), OLD),
    { createOnly: true },
    { code: 'FILE_EXISTS', message: '已存在同名文件：卷一/a.md' },
  ],
  [
    'a file that changed',
    () => writeFileSync(join(dir, 'a.md'), OLD),
    { baseSha: sha256('一') },
    {
      code: 'REVISION_CONFLICT',
      message: '文件在你编辑期间已被修改（可能是 云端助手或其他设备刚改过），请先重新载入再保存',
    },
  ],
  [
    'a file that was renamed or deleted',
    () => {},
    { baseSha: sha256('一') },
    { code: 'REVISION_CONFLICT', message: '文件已在托管电脑上被删除或改名' },
  ],
  [
    'something that cannot be read as a file',
    () => mkdirSync(join(dir, 'a.md')),
    {},
    { code: 'NOT_TEXT_FILE', message: '这是文件夹' },
  ],
  [
    'a file that is no text',
    () => writeFileSync(join(dir, 'a.md'), Buffer.from([0, 0xff, 1])),
    {},
    { code: 'ENCODING_UNSUPPORTED' },
  ],
])('%s is not written over', async (_name, prepare, options, refusal) => {
  prepare();
  const before = readdirSync(dir);
  await expect(save('新', options)).rejects.toMatchObject(refusal);
  expect(readdirSync(dir)).toEqual(before);
});

test.each<[WriteOptions, string]>([
  [{}, 'REVISION_CONFLICT'],
  [{ createOnly: true }, 'FILE_EXISTS'],
])('what somebody writes while a save is under way stays', async (options, code) => {
  const saving = save('我的', options);
  const refused = expect(saving).rejects.toMatchObject({ code });
  while (!readdirSync(dir).some(isNimbraTempName)) await setImmediate();
  writeFileSync(join(dir, 'a.md'), '助手的');
  await refused;
  expect(bytes().toString()).toBe('助手的');
});

test('of two saves of one text at once, from whatever door they come, one hears of the other', async () => {
  for (let round = 0; round < 20; round++) {
    writeFileSync(join(dir, 'a.md'), OLD);
    const saved = await Promise.allSettled(
      ['一', '二', '三'].map((text) => save(text, { baseSha: sha256(OLD) })),
    );
    expect(saved.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
  }
});

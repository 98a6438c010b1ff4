import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { z } from 'zod';
import { TOOL_TARGETS } from '../../core/agent/driver/hooks/tool-targets';
import { toolsFor, UNDERSTOOD } from './index';
import { decode } from './shell';
import { pageText } from './web';

let book: string;
let known: Map<string, string>;
let since: number;
beforeEach(() => {
  since = Number.POSITIVE_INFINITY;
  known = new Map();
  book = mkdtempSync(join(tmpdir(), 'orvik-tools-'));
});
afterEach(() => rmSync(book, { recursive: true, force: true }));

const tools = toolsFor('yolo', new Set());
const run = (name: string, input: Record<string, unknown>) =>
  tools.find(name)!.run(input, { cwd: book, env: process.env, fetch, known, since, maxResult: 40_000 });
const file = (name: string, text: string | Buffer) => {
  mkdirSync(join(book, name, '..'), { recursive: true });
  writeFileSync(join(book, name), text);
};
const text = (name: string) => readFileSync(join(book, name), 'utf8');

describe('an old file keeps its encoding and its line breaks', () => {
  const old = '第一行\r\n第二行\r\n第三行\r\n';
  test.each([
    ['Edit', { file_path: '旧.txt', old_string: '第二行\n第三', new_string: '新的行\n第三' }],
    ['Write', { file_path: '旧.txt', content: '第一行\n新的行\n第三行\n' }],
    [
      'ApplyPatch',
      { patch: '*** Begin Patch\n*** Update File: 旧.txt\n@@\n 第一行\n-第二行\n+新的行\n*** End Patch' },
    ],
  ])('%s', async (name, input) => {
    file('旧.txt', iconv.encode(old, 'gb18030'));
    await run(name, input);
    const bytes = readFileSync(join(book, '旧.txt'));
    expect(iconv.decode(bytes, 'gb18030')).toBe(old.replace('第二行', '新的行'));
  });
});

test('what the author changed meanwhile is not written over unseen', async () => {
  file('a.md', '一\r\n二\r\n');
  const write = (content: string) => run('Write', { file_path: 'a.md', content });
  await run('Read', { file_path: 'a.md' });
  await write('一\n贰');
  await write('一\n二二\n');
  file('a.md', '一\r\n二二\r\n作者加的\r\n');
  await expect(write('壹\n二二\n')).rejects.toThrow('重新读');
  expect(text('a.md')).toBe('一\r\n二二\r\n作者加的\r\n');
  await run('Read', { file_path: 'a.md' });
  await write('壹\n作者加的\n');
  expect(text('a.md')).toBe('壹\r\n作者加的\r\n');
});

test.each([
  ['Write', { file_path: 'a.md', content: '壹' }],
  ['Edit', { file_path: 'a.md', old_string: '一', new_string: '壹' }],
  ['Move', { old_path: 'a.md', new_path: 'b.md' }],
  ['Delete', { file_path: 'a.md' }],
  ['ApplyPatch', { patch: '*** Begin Patch\n*** Update File: a.md\n-一\n+壹\n*** End Patch' }],
])(
  '%s leaves a file alone that its author wrote while the turn ran, until the model has read it',
  async (name, input) => {
    since = Date.now() - 1000;
    file('a.md', '一\n');
    await expect(run(name, input)).rejects.toThrow('重新读');
    expect(text('a.md')).toBe('一\n');
    await run('Read', { file_path: 'a.md' });
    await run(name, input);
    expect(existsSync(join(book, 'a.md')) && text('a.md')).not.toBe('一\n');
  },
);

test('an old manuscript keeps its encoding; the model hears which characters it has no place for', async () => {
  const old = iconv.encode('風起了，他走了很遠。\n', 'big5');
  file('舊.txt', old);
  const write = (content: string) => run('Write', { file_path: '舊.txt', content });
  await expect(write('風停了，他这才说話。\n')).rejects.toThrow(/BIG5 .*：这 说。/);
  expect(readFileSync(join(book, '舊.txt'))).toEqual(old);
  await write('風停了，他這才說話。\n');
  expect(iconv.decode(readFileSync(join(book, '舊.txt')), 'big5')).toBe('風停了，他這才說話。\n');
});

test('a chapter that its author renamed does not come back under its old name', async () => {
  file('a.md', '一\n');
  await run('Read', { file_path: 'a.md' });
  renameSync(join(book, 'a.md'), join(book, 'b.md'));
  const write = () => run('Write', { file_path: 'a.md', content: '二\n' });
  await expect(write()).rejects.toThrow('改名、移走或删除');
  expect(readdirSync(book)).toEqual(['b.md']);
  await write();

  await run('Move', { old_path: 'a.md', new_path: 'c.md' });
  await write();
  await run('Delete', { file_path: 'a.md' });
  await write();
  expect(readdirSync(book)).toEqual(['a.md', 'b.md', 'c.md']);
});

test('a book folder that is gone is not made anew', async () => {
  file('正文/a.md', '一\n');
  await run('Read', { file_path: '正文/a.md' });
  const away = `${book}-away`;
  renameSync(book, away);
  for (const name of ['正文/a.md', '正文/b.md']) {
    await expect(run('Write', { file_path: name, content: '二' })).rejects.toThrow();
  }
  expect(existsSync(book)).toBe(false);
  renameSync(away, book);
});

test('of writes to one file at one moment, none is lost that was called done', async () => {
  const lines = ['一', '二', '三', '四', '五'];
  file('a.md', lines.join('\n'));
  const edits = lines.map((line) =>
    run('Edit', { file_path: 'a.md', old_string: line, new_string: `${line}改` }).then(() => `${line}改`),
  );
  const done = (await Promise.allSettled(edits)).flatMap((edit) =>
    edit.status === 'fulfilled' ? [edit.value] : [],
  );
  expect(done.length).toBeGreaterThan(0);
  expect(
    text('a.md')
      .split('\n')
      .filter((line) => line.endsWith('改')),
  ).toEqual(done);
});

test('an edit that is not clear changes nothing', async () => {
  file('a.md', '雨。\n雨。\n');
  const edit = (old_string: string, more = {}) =>
    run('Edit', { file_path: 'a.md', old_string, new_string: '$&雪', ...more });
  await expect(edit('雨')).rejects.toThrow('出现了 2 次');
  await expect(edit('风')).rejects.toThrow('没有这段原文');
  expect(text('a.md')).toBe('雨。\n雨。\n');
  await edit('雨', { replace_all: true });
  expect(text('a.md')).toBe('$&雪。\n$&雪。\n');
});

test('a patch adds, changes, moves and deletes, and tells of each file', async () => {
  file('改.md', '一\n二\n三\n');
  file('旧/移.md', '甲\n乙\n');
  file('删.md', '没用\n');
  const patch = [
    '*** Begin Patch',
    ...['*** Add File: 新/增.md', '+第一行', '+*** Delete File: 改.md'],
    ...['*** Update File: 改.md', '@@ 一', '-二', '+贰', ' 三', '+四', ''],
    ...['*** Update File: 旧/移.md', '*** Move to: 新/移.md', '-甲', '+假'],
    ...['*** Delete File: 删.md', '*** End Patch'],
  ].join('\n');
  const { display } = await run('ApplyPatch', { patch });
  expect(text('新/增.md')).toBe('第一行\n*** Delete File: 改.md\n');
  expect(text('改.md')).toBe('一\n贰\n三\n四\n');
  expect(text('新/移.md')).toBe('假\n乙\n');
  expect(existsSync(join(book, '旧/移.md')) || existsSync(join(book, '删.md'))).toBe(false);
  expect(display).toMatchObject({
    files: [
      { path: '新/增.md', additions: 2, deletions: 0 },
      { path: '改.md', additions: 2, deletions: 1 },
      { path: '新/移.md', from: '旧/移.md', additions: 1, deletions: 1 },
      { path: '删.md', additions: 0, deletions: 1 },
    ],
  });
});

test.each([
  [
    'one that lost its indent',
    '@@ 她走了。\n-雨停了。\n+雪停了。',
    '　　他走了。\n雨停了。\n　　她走了。\n雪停了。\n',
  ],
  [
    'the first line of the change',
    '@@ 她走了。\n 　　她走了。\n+雪停了。',
    '　　他走了。\n雨停了。\n　　她走了。\n雪停了。\n雨停了。\n',
  ],
  [
    'one to add behind',
    '@@ 他走了。\n+雪停了。',
    '　　他走了。\n雪停了。\n雨停了。\n　　她走了。\n雨停了。\n',
  ],
  ['none, for new lines', '@@\n+雪停了。', '　　他走了。\n雨停了。\n　　她走了。\n雨停了。\n雪停了。\n'],
  ['none, for one of two like lines', '@@\n-雨停了。\n+雪停了。', null],
  ['one that stands twice', '@@ 雨停了。\n+雪停了。', null],
  ['one that is not there', '@@ 门开了。\n+雪停了。', null],
])('a patch changes only the lines that it means; above them it names %s', async (_, hunk, expected) => {
  const before = '　　他走了。\n雨停了。\n　　她走了。\n雨停了。\n';
  file('a.md', before);
  const patched = run('ApplyPatch', {
    patch: `*** Begin Patch\n*** Update File: a.md\n${hunk}\n*** End Patch`,
  });
  await (expected ? patched : expect(patched).rejects.toThrow(/@@/));
  expect(text('a.md')).toBe(expected ?? before);
});

test('a patch that fails on the way leaves every file as it was', async () => {
  file('a.md', '一\n');
  file('b.md', '二\n');
  file('taken.md', '三\n');
  const update = (name: string, from: string, move = '') =>
    `*** Update File: ${name}\n${move}-${from}\n+改\n`;
  const patch = update('a.md', '一') + update('b.md', '二', '*** Move to: taken.md\n');
  await expect(run('ApplyPatch', { patch })).rejects.toThrow('目标已经存在');
  expect([text('a.md'), text('b.md'), text('taken.md')]).toEqual(['一\n', '二\n', '三\n']);
  expect(readdirSync(book)).toHaveLength(3);
});

test('only plain files are deleted or moved, and nothing is overwritten', async () => {
  file('a.md', '一');
  file('卷/b.md', '二');
  symlinkSync(join(book, 'a.md'), join(book, 'link.md'));
  await expect(run('Delete', { file_path: '卷' })).rejects.toThrow();
  mkdirSync(join(book, '空卷'));
  expect(await run('Delete', { file_path: '空卷' })).toMatchObject({ display: { files: [] } });
  expect(existsSync(join(book, '空卷'))).toBe(false);
  await expect(run('Delete', { file_path: 'link.md' })).rejects.toThrow('链接');
  await expect(run('Move', { old_path: 'a.md', new_path: '卷/b.md' })).rejects.toThrow('已经存在');
  // Written through, so that the file behind the link is the one that changed.
  await run('Write', { file_path: 'link.md', content: '改' });
  expect([text('a.md'), text('卷/b.md')]).toEqual(['改', '二']);
});

test('a search stays in its folder, follows no link out of it and leaves tokens alone', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'orvik-outside-'));
  writeFileSync(join(outside, 'secret.md'), '秘密');
  file('第2章.md', '他说出了秘密。');
  file('第10章.md', iconv.encode('秘密在信里', 'gb18030'));
  file('.nimbra/env.md', '秘密');
  file('.Git/config.md', '秘密');
  symlinkSync(outside, join(book, 'out'));
  symlinkSync(join(outside, 'secret.md'), join(book, 'out.md'));
  expect((await run('Grep', { pattern: '秘密' })).content).toBe(
    '第2章.md:1: 他说出了秘密。\n第10章.md:1: 秘密在信里',
  );
  expect((await run('Glob', { pattern: '**/第*' })).content).toBe('第2章.md\n第10章.md');
  expect((await run('Glob', { pattern: '{.nimbra,.*}/**' })).content).toBe('没有找到文件');
  for (const pattern of ['../*', `${outside}/*`, '*/../../*']) {
    await expect(run('Glob', { pattern }), pattern).rejects.toThrow('path');
  }
  for (const pattern of [String.raw`\.\./*/*`, '{..,x}/*/*', '[.][.]/*/*']) {
    const found = await run('Glob', { pattern }).catch(() => ({ content: '没有找到文件' }));
    expect(found.content, pattern).toBe('没有找到文件');
  }
  rmSync(outside, { recursive: true });
});

test('a long file is read in parts', async () => {
  file('长.txt', Array.from({ length: 3000 }, (_, at) => `第${at + 1}行`).join('\n'));
  const first = (await run('Read', { file_path: '长.txt' })).content.split('\n');
  expect([first[0], first.at(-1)]).toEqual(['1\t第1行', '（文件共 3000 行，接着读用 offset 2001）']);
  expect((await run('Read', { file_path: '长.txt', offset: 3000 })).content).toBe('3000\t第3000行');
});

test.skipIf(process.platform === 'win32')(
  'a command that runs too long ends with all it started',
  async () => {
    const marker = `orvik-${process.pid}-sleeper`;
    const command = `(exec -a ${marker} sleep 60) & echo 开始; wait`;
    await expect(run('Bash', { command, timeout: 3000 })).rejects.toThrow(/开始[\s\S]*已终止/);
    const left = () => spawnSync('pgrep', ['-f', marker], { encoding: 'utf8' }).stdout;
    await expect.poll(left, { timeout: 20_000 }).toBe('');
  },
);

test('a page cannot reach into this computer', async () => {
  let asked = 0;
  const server = createServer((_, response) => {
    asked++;
    response.end('secret');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  for (const host of [
    '127.0.0.1',
    'localhost',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '2130706433',
    'ip6-localhost',
  ]) {
    await expect(run('WebFetch', { url: `http://${host}:${port}/` }), host).rejects.toThrow();
  }
  expect(asked).toBe(0);
  server.close();
});

test('a page becomes text, also one in an old Chinese character set', () => {
  const html =
    '<html><head><title>榜</title><script>var a="<b>"</script></head><p>第&#19968;名&amp;<a href="https://a.cn/1">看</a></p><p>二</p>';
  expect(pageText(iconv.encode(html, 'gb18030'), 'text/html; charset=gb2312')).toBe(
    '榜 第一名&看 (https://a.cn/1)\n二',
  );
});

test.each([
  ['Write', { file_path: '第5章 你是谁?.md', content: '谁？' }],
  ['Write', { file_path: '第5章.md ', content: '谁？' }],
  ['ApplyPatch', { patch: '*** Begin Patch\n*** Add File: 卷一/第5章 "谁".md\n+谁？\n*** End Patch' }],
  ['Move', { old_path: '第1章.md', new_path: '第1章: 雨.md' }],
])('%s makes no file that some computer of the author cannot take', async (name, input) => {
  file('第1章.md', '雨');
  await run('Read', { file_path: '第1章.md' });
  await expect(run(name, input)).rejects.toThrow('没有写入');
  expect(readdirSync(book)).toEqual(['第1章.md']);
  if (process.platform === 'win32') return;
  // One that is there already can still be changed.
  file('第6章?.md', '旧');
  await run('Read', { file_path: '第6章?.md' });
  await run('Write', { file_path: '第6章?.md', content: '新' });
  expect(text('第6章?.md')).toBe('新');
});

test('a long output that was cut inside a character stays readable', () => {
  const gbk = iconv.encode('第一行\n第二行\n第三行', 'gb18030');
  expect(decode(gbk.subarray(1)).split('\n').slice(1)).toEqual(['第二行', '第三行']);
});

test('the guard knows each tool that takes a path, and each field that names one', () => {
  const { readTools, writeTools, pathFields } = TOOL_TARGETS;
  const lists: Readonly<Record<string, readonly string[]>> = { looks: readTools, writes: writeTools };
  const unguarded = Object.entries(UNDERSTOOD).flatMap(([name, { kind, input }]) => {
    const fields = Object.keys(z.toJSONSchema(input, { io: 'input' }).properties ?? {});
    const paths = fields.filter((field) => /path|file|folder|dir/i.test(field));
    const isListed = lists[kind]?.includes(name.toLowerCase());
    const unknown = paths.filter((field) => !(pathFields as readonly string[]).includes(field));
    if (kind === 'writes' && !isListed) return [name];
    return paths.length > 0 && !isListed ? [name] : unknown.map((field) => `${name}.${field}`);
  });
  expect(unguarded).toEqual([]);
});

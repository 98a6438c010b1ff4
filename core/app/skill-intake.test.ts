import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { parseSkillMd, readSkillFile } from './skill-intake';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'skill-'));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function put(name: string, content: string): string {
  const path = join(dir, name);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
  return path;
}

test.each([
  ['no head', '正文', { skillKey: 'skill', name: 'skill', description: '', body: '正文' }],
  [
    'a quoted value, Windows line breaks and a mark',
    '\ufeff---\r\nname: "dialogue"\r\nname: other\r\ndescription: 写对话\r\n---\r\n\r\n# 对话  \r\n正文',
    { skillKey: 'dialogue', name: '对话', description: '写对话', body: '# 对话  \n正文' },
  ],
  [
    'a folded block',
    '---\ndescription: >-\n  第一行\n\n\t第二行\nname: a\n---\n正文',
    { skillKey: 'a', name: 'a', description: '第一行 第二行', body: '正文' },
  ],
  [
    'an empty head and a rule in the body',
    '---\n---\n甲\n---\n乙',
    { skillKey: 'skill', name: 'skill', description: '', body: '甲\n---\n乙' },
  ],
])('reads a skill with %s', (_case, raw, skill) => {
  expect(parseSkillMd(raw)).toEqual(skill);
});

test('a skill brings the references that fit, in the order of names', async () => {
  const file = put('写景/Skill.md', '写景的方法');
  put('写景/references/b.txt', '乙');
  put('写景/references/a/深.json', '{}');
  put('写景/references/c.md', '长'.repeat(200_000)); // 600 KB on disk
  put('写景/references/d.png', '图');
  put('写景/references/.隐.md', '隐');
  for (const at of [1, 2, 3]) put(`写景/references/e${at}.txt`, 'x'.repeat(499_998));
  put('写景/references/f.txt', '');
  symlinkSync(join(dir, '写景'), join(dir, '写景/references/自己'));
  const { pack, skippedRefs } = await readSkillFile(file);
  expect(pack).toMatchObject({ skillKey: '写景', body: '写景的方法' });
  expect(pack.references.map(({ path }) => path.slice('references/'.length))).toEqual([
    'a/深.json',
    'b.txt',
    'e1.txt',
    'e2.txt',
    'f.txt',
  ]);
  expect(skippedRefs).toBe(3);
});

test('a skill file has a body of at most 32768 characters', async () => {
  const fits = await readSkillFile(put('对话.markdown', '字'.repeat(32_768)));
  expect(fits.pack.skillKey).toBe('对话');
  const refusal = (name: string, content: string) =>
    readSkillFile(put(name, content)).then(
      () => null,
      ({ code, message }) => [code, message],
    );
  expect(await refusal('长.md', '字'.repeat(32_769))).toEqual([
    'TOO_LARGE',
    '正文 32769 字符，超过 Skill 单体上限 32768：请拆成「正文 + references/」',
  ]);
  expect(await refusal('空.md', '---\nname: a\n---\n \n')).toEqual(['INVALID_ARGUMENT', 'SKILL.md 没有正文']);
  expect(await refusal('a.txt', '字')).toEqual(['INVALID_ARGUMENT', '只支持 .md 格式的 SKILL.md']);
});

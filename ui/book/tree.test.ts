import { expect, test } from 'vitest';
import type { TreeNode } from '../../common/records/node';
import { reuseNodes, stepsBetween } from '../../common/tree';
import type { Invoke } from '../state/request';
import { treeOf } from './testing';
import { changedPaths, readChanges, readTree } from './tree';

type Nodes = readonly TreeNode[];

/** A core that keeps versions of one book's tree, and counts the bytes that it answers. */
class Core {
  private readonly versions: Nodes[] = [[]];
  bytes = 0;

  write(files: Readonly<Record<string, string>>): void {
    this.versions.push(reuseNodes(this.versions.at(-1)!, treeOf(files)));
  }

  readonly invoke = (async (_: string, arg: { readonly since?: number }) => {
    const version = this.versions.length - 1;
    const answer =
      arg.since === undefined
        ? version
        : { version, steps: stepsBetween(this.versions[arg.since]!, this.versions[version]!) };
    const text = JSON.stringify(answer);
    this.bytes += text.length;
    return JSON.parse(text);
  }) as Invoke;
}

const chapters = Object.fromEntries(
  Array.from({ length: 300 }, (_, index) => [`正文/第${index + 1}章.md`, '雨。']),
);

test('a tree crosses the bridge once, and after a change only what changed does', async () => {
  const core = new Core();
  core.write({ ...chapters, '立项规划/第1步.md': '' });
  const [first, ...others] = await Promise.all([1, 2, 3].map(() => readTree(core.invoke, 'long')));
  expect(others).toEqual([first, first]);
  expect(others.every((tree) => tree === first)).toBe(true);
  const whole = core.bytes;
  expect(await readTree(core.invoke, 'long')).toBe(first);

  core.write({ ...chapters, '正文/第9章.md': '雨停了。', '立项规划/第1步.md': '' });
  const after = await readTree(core.invoke, 'long');
  expect(core.bytes - whole).toBeLessThan(whole / 50);
  expect(changedPaths(first!, after)).toEqual(['正文/第9章.md']);
  expect(after[1]).toBe(first![1]);
  expect(after[0]!.children![0]).toBe(first![0]!.children![0]);
});

test('a change is named however deep it lies, and folders that nobody touched are not', async () => {
  const core = new Core();
  const deep = { '一/二/三/四/五/六/七.md': '1', '卷/a.md': '1', '素材/一/二/三/四/五/六.md': '1' };
  core.write(deep);
  await readTree(core.invoke, 'deep');
  core.write({ ...deep, '卷/a.md': '2' });
  expect(await readChanges(core.invoke, 'deep')).toEqual(['卷/a.md']);
  core.write({ ...deep, '卷/a.md': '2', '一/二/三/四/五/六/七.md': '2' });
  expect(await readChanges(core.invoke, 'deep')).toEqual(['一/二/三/四/五/六/七.md']);
});

test.each<[string, Record<string, string>, string[]]>([
  ['the same', { 'a.md': '1', '卷/b.md': '2' }, []],
  ['a longer text', { 'a.md': '12', '卷/b.md': '2' }, ['a.md']],
  ['a new folder', { 'a.md': '1', '卷/b.md': '2', '新/c.md': '3' }, ['新', '新/c.md']],
  ['a folder that went', { 'a.md': '1' }, ['卷', '卷/b.md']],
  ['a renamed file', { 'a.md': '1', '卷/c.md': '2' }, ['卷/c.md', '卷/b.md']],
  ['a file in place of a folder', { 'a.md': '1', 卷: '2' }, ['卷', '卷/b.md']],
])('the paths that differ from those of %s', (_, files, paths) => {
  const before = treeOf({ 'a.md': '1', '卷/b.md': '2' });
  expect(changedPaths(before, reuseNodes(before, treeOf(files)))).toEqual(paths);
});

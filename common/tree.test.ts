import { expect, test } from 'vitest';
import type { TreeNode } from './records/node';
import { cutTree, filesIn, nodeAt, reuseNodes, stepsBetween, takeSteps } from './tree';

type Files = Readonly<Record<string, number>>;

/** The tree of these files, whose sizes are given; a folder that is named with a slash at its end is empty. */
function treeOf(files: Files, parent = ''): readonly TreeNode[] {
  const rest = Object.keys(files).flatMap((path) =>
    path.startsWith(parent) && path !== parent ? [path.slice(parent.length)] : [],
  );
  return [...new Set(rest.map((path) => path.split('/')[0]!))].map((name): TreeNode => {
    const path = parent + name;
    const size = files[path];
    const common = { id: path, path, name };
    return size === undefined
      ? { ...common, type: 'dir', children: treeOf(files, `${path}/`) }
      : { ...common, type: 'file', size };
  });
}

const chapters = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`正文/卷一/第${index + 1}章.md`, 3000]));

const BOOK: Files = {
  ...chapters(300),
  '章节结算/第001章-摘要.md': 200,
  '章节结算/第002章-摘要.md': 300,
  'a.md': 1,
};

test.each<[string, Files, number]>([
  ['nothing', BOOK, 1],
  ['a text', { ...BOOK, '正文/卷一/第9章.md': 3001 }, 6],
  ['two texts far apart', { ...BOOK, '正文/卷一/第1章.md': 1, '正文/卷一/第300章.md': 1 }, 6],
  ['a new file', { ...BOOK, '章节结算/第003章-摘要.md': 1 }, 5],
  ['a new folder', { ...BOOK, '立项规划/第1步.md': 1 }, 2],
  ['a file that went', Object.fromEntries(Object.entries(BOOK).slice(1)), 5],
  ['the order', Object.fromEntries(Object.entries(BOOK).reverse()), 400],
  ['a folder in place of a file', { ...BOOK, 'a.md': undefined!, 'a.md/b.md': 1 }, 5],
  ['an emptied folder', { ...chapters(300), 'a.md': 1, '章节结算/': 0 }, 5],
  ['everything', {}, 0],
])('the change of %s leads from tree to tree', (_, files, most) => {
  const before = treeOf(BOOK);
  const fresh = treeOf(JSON.parse(JSON.stringify(files)));
  const after = reuseNodes(before, fresh);
  expect(after).toEqual(fresh);
  const steps = stepsBetween(before, after);
  const count = (list: typeof steps): number =>
    list.reduce((sum, step) => sum + 1 + ('steps' in step ? count(step.steps) : 0), 0);
  expect(count(steps)).toBeLessThanOrEqual(most);

  const held = structuredClone(before);
  const taken = takeSteps(held, structuredClone(steps));
  expect(taken).toEqual(fresh);
  expect(taken === held).toBe(after === before);
  const shared = (one: readonly TreeNode[], other: readonly TreeNode[]) =>
    one.map((node) => other.includes(node));
  expect(shared(taken, held)).toEqual(shared(after, before));
});

test('a tree is cut at its depth, and one that is not as deep stays the same', () => {
  const tree = treeOf(BOOK);
  expect(cutTree(tree, 3)).toBe(tree);
  const [manuscript, summaries] = cutTree(tree, 2);
  expect(manuscript!.children).toEqual([{ id: '正文/卷一', type: 'dir', path: '正文/卷一', name: '卷一' }]);
  expect(summaries).toBe(tree[1]);
});

test('the files of a tree come in its order, and each node is found at its path', () => {
  const tree = treeOf({ 'a/1': 1, 'a/b/2': 2, 'a/b/3': 3, 'ab/1': 4, '4': 5 });
  const files = filesIn(tree);
  expect(files.map(({ path }) => path).toSorted()).toEqual(['4', 'a/1', 'a/b/2', 'a/b/3', 'ab/1']);
  for (const file of files) expect(nodeAt(tree, file.path)).toBe(file);
  expect(nodeAt(tree, 'a/b')?.children).toHaveLength(2);
  expect([nodeAt(tree, 'a/2'), nodeAt(tree, 'a/1/x')]).toEqual([null, null]);
});

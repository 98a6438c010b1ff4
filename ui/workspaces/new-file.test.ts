import { expect, test } from 'vitest';
import { isBatchConfirmed, newFile } from './new-file';

test.each([
  ['', '第十章', 'md', '第十章.md', '第十章'],
  ['正文', ' 大纲.txt ', 'md', '正文/大纲.txt', '大纲'],
  ['', '新卷/第1章', 'md', '新卷/第1章.md', '第1章'],
  ['', '第1.2节', 'md', '第1.2节.md', '第1.2节'],
  ['', '第1.2节.md', 'txt', '第1.2节.md', '第1.2节'],
] as const)('in "%s" the name "%s" with %s makes %s', (folder, name, ext, path, heading) => {
  expect(newFile(folder, name, ext)).toEqual({ path, text: `# ${heading}\n\n开始撰写你的内容…\n` });
});

test.each([
  [20, '', true],
  [21, '', false],
  [21, ' 21 ', true],
  [21, ' ２１', true],
  [21, '021', false],
  [21, '21.0', false],
])('a batch of %i with "%s" typed', (count, typed, allowed) => {
  expect(isBatchConfirmed(count, typed, 20)).toBe(allowed);
});

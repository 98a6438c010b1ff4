import { expect, test } from 'vitest';
import { isRadarResultPath } from '../../common/book-files';
import {
  chapterDraftPath,
  exportPath,
  personaPendingPath,
  radarResultPath,
  resolveWriteDir,
  structureResearchResultPath,
} from './layout';

test.each([
  [chapterDraftPath('正文/', 12, ' 风起 / 云涌 '), '正文/第012章_风起 _ 云涌.md'],
  [chapterDraftPath('', 3, ''), '第003章.md'],
  [chapterDraftPath('正文', 1, '长'.repeat(50)), `正文/第001章_${'长'.repeat(40)}.md`],
  // Half a character would come back from the disk as another name.
  [chapterDraftPath('', 1, `${'长'.repeat(39)}😀`), `第001章_${'长'.repeat(39)}.md`],
  [exportPath(' ', 1, 20), '完稿/未命名-第001至020章.md'],
  [exportPath('山海', 1, 1234, 'txt'), '完稿/山海-第001至1234章.txt'],
  [structureResearchResultPath('上\n下: 册'), '素材工坊/结构研究/上 下_ 册-待确认.json'],
  [personaPendingPath('山海', ''), '素材工坊/角色研究/山海-角色-待确认.json'],
])('%s', (path, expected) => {
  expect(path).toBe(expected);
});

test('a radar result is known by its name, and no other file is taken for one', () => {
  const path = radarResultPath(new Date(2026, 0, 5, 7, 8, 9, 12));
  expect(path).toBe('选题雷达/20260105-070809012-雷达.json');
  expect(isRadarResultPath(path)).toBe(true);
  expect(isRadarResultPath('选题雷达/../20260105-070809012-雷达.json')).toBe(false);
});

test.each([
  ['the author’s choice', { writeDir: '稿' }, '正文', '正文/第一卷', '稿'],
  ['where the latest chapter lies', {}, '正文', '正文/第一卷', '正文/第一卷'],
  ['the manuscript, when the latest chapter lies elsewhere', {}, '正文', '正文稿', '正文'],
  ['the top of the book folder', {}, '', '', ''],
  ['the profile’s manuscript folder', { manuscriptDir: '稿件' }, '', null, '稿件'],
  ['a folder of its own', {}, '', null, '正文'],
])('new chapters go to %s', (_, profile, root, latest, expected) => {
  expect(resolveWriteDir(profile, root, latest === null ? null : { dir: latest })).toBe(expected);
});

import { expect, test } from 'vitest';
import { buildScopeRows, spaceLine } from './scope-rows';

test('lists the spaces hosted here, books first, and says of each other one why it is closed', () => {
  const here = { hostIsMe: true, localPath: '/books/a' };
  const { rows, others } = buildScopeRows(
    [
      { id: 'notes', name: '杂记', ...here },
      { id: 'a', name: 'yuye', ...here },
      { id: 'b', name: '大江东去', ...here },
      { id: 'loose', name: '散稿' },
      { id: 'lost', name: '旧稿', hostIsMe: true, localPath: null },
      { id: 'far', name: '远稿', hostIsMe: false, hostDeviceName: '书房', hostOnline: false },
      { id: 'cloud', name: '云稿', storageMode: 'cloud' },
    ],
    [
      { id: 'a', name: '雨夜归人' },
      { id: 'b', name: '大江东去' },
      { id: 'cloud', name: '云稿' },
    ],
  );
  expect(rows.map((row) => [row.title, spaceLine(row)])).toEqual([
    ['雨夜归人', '空间：yuye'],
    ['大江东去', null],
    ['杂记', '未加入书架的空间'],
  ]);
  expect(others.map(({ title, reason }) => [title, reason])).toEqual([
    ['云稿', '云空间，没有本机文件夹'],
    ['散稿', '还没有绑定本机文件夹'],
    ['旧稿', '本机文件夹路径缺失'],
    ['远稿', '托管在「书房」（离线）'],
  ]);
});

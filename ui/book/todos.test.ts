import { expect, test } from 'vitest';
import type { HostState } from '../state/host-state';
import { BLANK_STATS } from './blank-stats';
import type { BookStats } from './book-stats';
import { computeHookStats } from './hook-stats';
import { todosOf } from './todos';

const LOCAL = { kind: 'local', path: '/书' } as const;
const book = (id: string, stats: Partial<BookStats> | null, host: HostState = LOCAL) => ({
  id,
  title: id,
  stats: stats && { ...BLANK_STATS, workspaceId: id, loadedAt: 0, ...stats },
  host,
});
const due = computeHookStats([{ id: 'h', title: 'h', status: 'planted', dueChapter: 2 }], 9);
const chapters = (count: number) => Array.from({ length: count }, (_, at) => at + 1);
const texts = (...books: ReturnType<typeof book>[]) => todosOf(books).map(({ text }) => text);

test('the most urgent of all books comes first, and no book takes more than three lines', () => {
  const pendingSettle = chapters(4).map((chapter) => ({ chapter, path: `正文/${chapter}.md` }));
  const busy = book(
    '忙',
    { chapters: 9, unsettled: [...chapters(4), 8, 9], hooks: due, pendingSettle },
    { kind: 'unbound' },
  );
  const todos = todosOf([book('新', {}), busy, book('未读', null)]);
  expect(todos.map(({ bookId, text }) => [bookId, text])).toEqual([
    ['忙', '第 1、2、3 章的结算结果已写好，等你确认（共 4 章）'],
    ['忙', '第 8、9 章写完了还没结算'],
    ['忙', '1 条伏笔该收了'],
    ['新', '还没立项'],
  ]);
  expect(todos[0]!.target).toEqual({ route: 'settle', mode: 'single', settle: pendingSettle[0] });
});

test('a long backlog is rebuilt in one go', () => {
  expect(texts(book('甲', { chapters: 5, unsettled: chapters(5) }))).toEqual([
    '5 章没结算：用导入重建一次补上',
  ]);
});

test('only a book that no computer can write is said to lack one', () => {
  const written = { chapters: 1 };
  expect(texts(book('云', written, { kind: 'cloud', usedBytes: 1 }))).toEqual([]);
  expect(texts(book('远', written, { kind: 'remote', deviceName: '书房', online: true }))).toEqual([
    '文件在「书房」上，要在那台电脑上写',
  ]);
});

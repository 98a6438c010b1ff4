import { expect, test, vi } from 'vitest';
import type { ShelfEntry } from '../../common/records/shelf';
import { onShelfRename, renameShelfBook } from './shelf-renames';

test('whoever has a book open hears of its new name, once the shelf has it', async () => {
  const book: ShelfEntry = {
    id: 'book',
    kind: 'local-file',
    title: '夜航',
    addedAt: 1,
    localName: '夜航.txt',
  };
  const heard = vi.fn();
  const stop = onShelfRename(heard);
  const refuse = () => Promise.reject(new Error('磁盘满了'));
  await expect(renameShelfBook(refuse, book, '夜航船')).rejects.toThrow('磁盘满了');
  expect(heard).not.toHaveBeenCalled();
  const accept = vi.fn();
  await renameShelfBook(accept, book, '夜航船');
  expect(accept).toHaveBeenCalledWith('shelf:rename', { id: 'book', title: '夜航船' });
  expect(heard.mock.calls).toEqual([[{ ...book, title: '夜航船' }]]);
  stop();
  await renameShelfBook(accept, book, '夜渡');
  expect(heard).toHaveBeenCalledOnce();
});

import { expect, test } from 'vitest';
import { mapPool } from './map-pool';

test('the results stand in the order of the items, and after a failure nothing more is begun', async () => {
  const later = (item: number) => new Promise<number>((done) => setTimeout(() => done(item * 2), 4 - item));
  expect(await mapPool([1, 2, 3, 4], later, 2)).toEqual([2, 4, 6, 8]);

  const begun: number[] = [];
  const work = async (item: number) => {
    begun.push(item);
    if (item === 2) throw new Error('磁盘已满');
  };
  await expect(mapPool([1, 2, 3, 4, 5, 6, 7, 8], work, 2)).rejects.toThrow('磁盘已满');
  await new Promise((done) => setTimeout(done));
  expect(begun).not.toContain(8);
});

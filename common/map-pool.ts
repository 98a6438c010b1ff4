const AT_A_TIME = 6;

/** The results in the order of the items, a few of them worked on at a time. */
export async function mapPool<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  atATime = AT_A_TIME,
): Promise<Result[]> {
  const results: Result[] = [];
  const left = items.entries();
  const worker = async () => {
    for (const [index, item] of left) results[index] = await work(item);
  };
  await Promise.all(Array.from({ length: atATime }, worker));
  return results;
}

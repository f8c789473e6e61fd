/**
 * Works through `items` in order with `size` of them under way, so that a slow one keeps only its own place waiting.
 * After a failure nothing new begins, and the call fails when what was under way has ended.
 */
export async function forEachInPool<Item>(
  items: readonly Item[],
  size: number,
  work: (item: Item, index: number) => Promise<unknown>,
): Promise<void> {
  const waiting = items.entries();
  const failures: unknown[] = [];
  const takeItems = async () => {
    for (const [index, item] of waiting) {
      if (failures.length > 0) return;
      await work(item, index).catch((error: unknown) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: size }, takeItems));
  if (failures.length > 0) throw failures[0];
}

/** Works through `items` in order with `size` of them under way, so that a slow one keeps only its own place waiting. */
export async function forEachInPool<Item>(
  items: Item[],
  size: number,
  work: (item: Item, index: number) => Promise<void>,
): Promise<void> {
  const waiting = items.entries();
  const takeItems = async () => {
    for (const [index, item] of waiting) await work(item, index);
  };
  await Promise.all(Array.from({ length: size }, takeItems));
}

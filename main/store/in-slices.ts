import { setImmediate as nextTurn } from 'node:timers/promises';

const SLICE_MS = 8;

/** Lets the event loop turn between two steps whenever it has been held for a few milliseconds. */
export async function forEachInSlices<Item>(items: Iterable<Item>, step: (item: Item) => unknown): Promise<void> {
  let sliceStart = performance.now();
  for (const item of items) {
    step(item);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await nextTurn();
    sliceStart = performance.now();
  }
}

// Long work written as a generator that yields wherever it may be paused.

export type SlicedWork<Result> = Generator<void, Result, void>;

const SLICE_MS = 8;

export function finishAtOnce<Result>(work: SlicedWork<Result>): Result {
  let step = work.next();
  while (!step.done) step = work.next();
  return step.value;
}

/** Lets the event loop turn after every slice. Short work ends within its first one. */
export async function finishInSlices<Result>(work: SlicedWork<Result>): Promise<Result> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() < sliceEnd) continue;
    await new Promise((resume) => setImmediate(resume));
    sliceEnd = performance.now() + SLICE_MS;
  }
}

export function forEachInSlices<Item>(items: Iterable<Item>, step: (item: Item) => unknown): Promise<void> {
  function* steps(): SlicedWork<void> {
    for (const item of items) {
      step(item);
      yield;
    }
  }
  return finishInSlices(steps());
}

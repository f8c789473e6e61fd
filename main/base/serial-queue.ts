export type SerialQueue = <T>(job: () => T | Promise<T>) => Promise<T>;

/** Runs jobs one after another. A job's failure reaches its own caller and doesn't stop the later ones. */
export function createSerialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const result = last.then(job);
    last = result.catch(() => undefined);
    return result;
  };
}

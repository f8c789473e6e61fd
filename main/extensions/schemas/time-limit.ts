import { createContext, Script } from 'node:vm';

const callWork = new Script('work()');
let context: { work?: () => unknown } | undefined;

/** Interrupts synchronous work, a regular expression included, by throwing once its time is up. */
export function withinTimeLimit<T>(timeout: number, work: () => T): T {
  context ??= createContext({});
  context.work = work;
  try {
    return callWork.runInContext(context, { timeout });
  } finally {
    context.work = undefined;
  }
}

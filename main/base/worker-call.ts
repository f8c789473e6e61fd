import { parentPort, Worker, workerData, type WorkerOptions } from 'node:worker_threads';
import { abortError, isNothingDone, markNothingDone } from '../../contracts/errors.ts';

/** What a function that runs in a worker can do besides computing. */
export interface WorkerContext {
  /** Reads the flag that the caller's signal raises, so it also works inside a synchronous loop. */
  throwIfAborted(): void;
  /** From now on a stop only raises the flag and no longer ends the thread: call it before the first write. */
  beginWrites(): void;
}

// `never` lets each function declare its own input type.
export type WorkerFunctions = Record<string, (input: never, context: WorkerContext) => unknown>;

interface Job {
  name: string;
  input: unknown;
  state: Int32Array;
}
/** Errors cross as data: a thread boundary would drop their name, code and marks. */
type Outcome = { value: unknown } | { error: { name: string; message: string; code?: unknown; nothingDone: boolean } };

const [WORKING, WRITING, ENDING] = [0, 1, 2];
const [PHASE, ABORTED] = [0, 1];

/** The body of a `*.worker.ts` file: runs the one function that `callWorker` asked for. */
export async function serveWorker(functions: WorkerFunctions): Promise<void> {
  const { name, input, state } = workerData as Job;
  const context: WorkerContext = {
    throwIfAborted() {
      if (Atomics.load(state, ABORTED)) throw abortError();
    },
    beginWrites() {
      if (Atomics.compareExchange(state, PHASE, WORKING, WRITING) === ENDING) throw abortError();
    },
  };
  try {
    parentPort?.postMessage({ value: await functions[name]?.(input as never, context) } satisfies Outcome);
  } catch (thrown) {
    const error: NodeJS.ErrnoException = thrown instanceof Error ? thrown : new Error(String(thrown));
    const { name, message, code } = error;
    parentPort?.postMessage({ error: { name, message, code, nothingDone: isNothingDone(error) } } satisfies Outcome);
  }
}

/** Binds a worker file to the type of its functions. Each call gets a thread of its own, which a stop ends. */
export function workerCaller<Functions extends WorkerFunctions>(file: string, options: WorkerOptions = {}) {
  return function callWorker<Name extends keyof Functions & string>(
    name: Name,
    input: Parameters<Functions[Name]>[0],
    signal?: AbortSignal,
  ): Promise<Awaited<ReturnType<Functions[Name]>>> {
    return new Promise((resolve, reject) => {
      if (signal?.aborted) return reject(abortError());
      const state = new Int32Array(new SharedArrayBuffer(8));
      const worker = new Worker(file, { ...options, workerData: { name, input, state } satisfies Job });
      const end = (settle: () => void) => {
        signal?.removeEventListener('abort', stop);
        settle();
        void worker.terminate();
      };
      const stop = () => {
        Atomics.store(state, ABORTED, 1);
        if (Atomics.compareExchange(state, PHASE, WORKING, ENDING) === WORKING) end(() => reject(abortError()));
      };
      signal?.addEventListener('abort', stop, { once: true });
      worker.once('error', (error) => end(() => reject(error)));
      worker.once('exit', () => end(() => reject(new Error('后台计算意外结束。'))));
      worker.once('message', (outcome: Outcome) => {
        if ('value' in outcome) return end(() => resolve(outcome.value as Awaited<ReturnType<Functions[Name]>>));
        const { message, nothingDone, ...fields } = outcome.error;
        const error = Object.assign(new Error(message), fields);
        end(() => reject(nothingDone ? markNothingDone(error) : error));
      });
    });
  };
}

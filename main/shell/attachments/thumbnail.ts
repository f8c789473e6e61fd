import { stat } from 'node:fs/promises';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { workerCaller } from '../../base/worker-call.ts';
import type { ThumbnailFunctions } from './thumbnail.worker.ts';
import workerFile from './thumbnail.worker.ts?entry';

const MAX_SOURCE_BYTES = 128 * 1024 * 1024;

/** Draws PNG data addresses one at a time: a page of a hundred pictures must not start a hundred threads. */
export function createThumbnailer(): (file: string) => Promise<string | undefined> {
  const callWorker = workerCaller<ThumbnailFunctions>(workerFile);
  const inTurn = createSerialQueue();
  return async (file) => {
    const status = await stat(file);
    if (!status.isFile() || status.size > MAX_SOURCE_BYTES) return undefined;
    // A file that is no picture simply has no thumbnail.
    return inTurn(() => callWorker('drawThumbnail', file)).catch(() => undefined);
  };
}

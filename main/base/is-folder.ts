import { stat } from 'node:fs/promises';

/** False also for a path that can't be examined. */
export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

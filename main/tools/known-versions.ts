// Which version of a file the model knows. What it writes must not go over an edit that somebody has made since.

import type { FileChange } from '../../contracts/task.ts';
import { pathKey, withForwardSlashes } from '../workspace/workspace.ts';

/** One for each task: a model may remember what it read or wrote in an earlier turn, and write without another look. */
export class KnownVersions {
  readonly #hashes = new Map<string, string>();

  constructor(earlierChanges: readonly Pick<FileChange, 'path' | 'afterSha256'>[] = []) {
    for (const { path, afterSha256 } of earlierChanges) this.learn(path, afterSha256);
  }

  learn(path: string, sha256: string | undefined): void {
    if (sha256) this.#hashes.set(keyOf(path), sha256.toLowerCase());
  }

  knows(path: string): boolean {
    return this.#hashes.has(keyOf(path));
  }

  /** False for a file that the model has never seen: to replace it unread was the user's wish. */
  isOutdated(path: string, currentSha256: string): boolean {
    return this.knows(path) && this.#hashes.get(keyOf(path)) !== currentSha256;
  }
}

const keyOf = (path: string) => pathKey(withForwardSlashes(path));

export function changedSinceRead(path: string, verb = '更新'): string {
  return `无法${verb}“${path}”：SHA-256 已变化，请重新读取文件，Quillfen 未覆盖当前内容。`;
}

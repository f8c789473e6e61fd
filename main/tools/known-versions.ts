// Which version of a file the model knows. What it writes must not go over an edit that somebody has made since.

import type { PreparedTurn } from '../../contracts/run.ts';
import type { FileChange } from '../../contracts/task.ts';
import { pathKey, readWorkspaceBuffer, sha256OfBytes, withForwardSlashes } from '../workspace/workspace.ts';
import type { ToolContext } from './define-tool.ts';
import type { AgentToolServices } from './services.ts';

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

interface ReadPart {
  /** Of the whole file, where the reader has found it out. */
  sha256?: string;
  /** It shows nothing of what may have changed before it. */
  isLaterPart?: boolean;
}

/** Also what was read only in part counts as known: nothing else could ever lift a refusal. */
export async function rememberRead(
  { root, services: { knownVersions } }: ToolContext,
  path: string,
  { sha256, isLaterPart = false }: ReadPart = {},
): Promise<void> {
  if (!knownVersions || (isLaterPart && knownVersions.knows(path))) return;
  knownVersions.learn(path, sha256 ?? (await currentHash(root, path)));
}

/** Nothing for a file that no tool may write either, such as one of more than 64 MB. */
function currentHash(root: string, path: string): Promise<string | undefined> {
  return readWorkspaceBuffer(root, path).then(sha256OfBytes, () => undefined);
}

/** Their text stands in the prompt, so that the model need not read them. */
export async function rememberAttachments(
  { workspacePath: root, attachments }: PreparedTurn,
  services: AgentToolServices,
): Promise<void> {
  await Promise.all(attachments.map(({ path }) => rememberRead({ root, services }, path)));
}

export function changedSinceRead(path: string, verb = '更新'): string {
  return `无法${verb}“${path}”：SHA-256 已变化，请重新读取文件，Quillfen 未覆盖当前内容。`;
}

// What the model reads counts as known from then on.

import type { PreparedTurn } from '../../contracts/run.ts';
import { readWorkspaceBuffer, sha256OfBytes } from '../workspace/workspace.ts';
import type { ToolContext } from './define-tool.ts';
import type { AgentToolServices } from './services.ts';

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

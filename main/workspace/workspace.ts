// The gate to a task's project folder. Every function takes the folder first and confines its path to it.

export { readWorkspaceFileChunk } from './files/chunked-read.ts';
export {
  assertOutsideGitFolder,
  demandExisting,
  isWithinRoot,
  pathKey,
  resolveExistingWithinRoot,
  resolveExistingWithinRoot as resolveWorkspaceTarget,
  resolveWithinRoot,
  resolveWorkspaceMutationTarget,
  toWorkspacePath,
} from './files/containment.ts';
export { sha256OfBytes, sha256OfFile } from './files/content-hash.ts';
export {
  deleteWorkspaceFile,
  ensureWorkspace,
  readWorkspaceBuffer,
  writeWorkspaceBuffer,
  writeWorkspaceText,
} from './files/file-access.ts';
export { getWorkspaceInfo, listWorkspaceFiles } from './files/folder-listing.ts';
export { readTextBeginning, readWorkspaceFile, readWorkspaceText } from './files/preview.ts';
export { searchWorkspace } from './files/search.ts';
export { decodeEditableText, decodeText, type EncodedText, encodeText } from './files/text-encoding.ts';
export { normalizedRelative, withForwardSlashes } from './files/written-path.ts';

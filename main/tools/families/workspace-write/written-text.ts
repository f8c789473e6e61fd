// What text a model may put into a file.

import { ISOLATION_MARKER_PATTERN } from '../../../guards/untrusted-content-boundary.ts';
import { decodeEditableText } from '../../../workspace/workspace.ts';

export const MAX_TEXT_BYTES = 2 * 1024 * 1024;

const BROKEN_CHARACTER = '\ufffd';

export function exceedsTextLimit(text: string): boolean {
  return Buffer.byteLength(text) > MAX_TEXT_BYTES;
}

/** A model that was shown a file with unreadable characters must not write them over the real ones. */
export function refuseBrokenCharacters(path: string, existing: Buffer, newText: string): void {
  if (existing.length === 0 || !newText.includes(BROKEN_CHARACTER)) return;
  if (decodeEditableText(existing)?.includes(BROKEN_CHARACTER)) return;
  throw new Error(`“${path}”的编码无法识别，写回会丢失原文；请先用原软件把它另存为 UTF-8。`);
}

/**
 * A model reads files through the content boundary, which puts a marker in place of each suspicious sentence. Writing
 * back what it saw would replace the user's own sentences by those markers.
 */
export function refuseIsolationMarkers(path: string, oldText: string | undefined, newText: string): void {
  const markers = newText.match(ISOLATION_MARKER_PATTERN) ?? [];
  if (markers.every((marker) => oldText?.includes(marker))) return;
  throw new Error(
    `写入“${path}”的内容含有 Quillfen 的隔离标记；标记不是文件原文，写入会丢失被隔离的内容。请改用 apply_workspace_patch 的精确补丁，只替换需要修改且不含标记的片段。`,
  );
}

/*
 * Words file sizes and token counts for display.
 */
import { attachmentSizeLabel } from '../../contracts/file-types.ts';

/** Folders have none. */
export function formatFileSize(bytes: number | undefined): string {
  return bytes === undefined ? '' : attachmentSizeLabel(bytes);
}

export function formatTokenCount(tokens: number): string {
  if (tokens < 1_000) return String(tokens);
  // One decimal below 100,000, none from there on: 46,240 reads 46.2k and 128,000 reads 128k.
  if (tokens < 1_000_000) return `${(tokens / 1_000).toFixed(tokens < 100_000 ? 1 : 0)}k`;
  return `${(tokens / 1_000_000).toFixed(2)}M`;
}

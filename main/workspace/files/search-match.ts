import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';

export const MAX_SEARCH_RESULTS = 160;
const PREVIEW_LEAD_CHARS = 48;
const PREVIEW_CHARS = 180;

/** The first line of a file's text that holds `query`, which is already in lower case. */
export function contentHit(
  { name, path }: Pick<WorkspaceSearchHit, 'name' | 'path'>,
  text: string,
  query: string,
): WorkspaceSearchHit | undefined {
  // Most files hold no match and are never split into lines.
  if (!text.toLowerCase().includes(query)) return undefined;
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    const column = line.toLowerCase().indexOf(query);
    if (column < 0) continue;
    const from = Math.max(0, column - PREVIEW_LEAD_CHARS);
    const preview = line.slice(from, from + PREVIEW_CHARS).trim();
    return { name, path, type: 'file', matchKind: 'content', line: index + 1, preview };
  }
  return undefined;
}

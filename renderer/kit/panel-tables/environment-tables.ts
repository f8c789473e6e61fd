/*
 * Lists the git review scopes with their labels, and cuts a terminal's transcript to the length
 * kept for display.
 */
import type { GitReviewScope } from '../../../contracts/git.ts';

export const gitReviewScopes: readonly { scope: GitReviewScope; label: string }[] = [
  { scope: 'unstaged', label: '未暂存' },
  { scope: 'staged', label: '已暂存' },
  { scope: 'branch', label: '分支比较' },
  { scope: 'commit', label: '单次提交' },
];

/** The characters of a terminal's transcript that are kept for display. */
export const terminalOutputLimit = 1_000_000;

export function capTerminalOutput<Snapshot extends { output: string; truncated: boolean }>(
  snapshot: Snapshot,
): Snapshot {
  if (snapshot.output.length <= terminalOutputLimit) return snapshot;
  // The negative start keeps the end of the text, which is the newest output; the snapshot passed
  // in is not changed.
  return { ...snapshot, output: snapshot.output.slice(-terminalOutputLimit), truncated: true };
}

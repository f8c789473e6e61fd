/*
 * Checks how snapshots and events change a terminal view, without drawing anything. The table
 * starts each case from a snapshot with sequence 5 and text 'a' and applies one event to it; the
 * last test covers the display limit and the reuse of blocks.
 */
import { expect, test } from 'vitest';
import type { TerminalChange, TerminalSnapshot } from '../../../contracts/terminal.ts';
import { type TerminalView, withEvent, withSnapshot } from './terminal-view.ts';

function snapshot(sequence: number, output: string, sessionId = 'first'): TerminalSnapshot {
  const place = { workspacePath: '/', cwd: '/', cols: 120, rows: 30, createdAt: '', updatedAt: '' };
  return {
    ...place,
    taskId: 't',
    sessionId,
    shell: 'bash',
    status: 'ready',
    sequence,
    output,
    truncated: false,
    recovered: false,
  };
}

const apply = (view: TerminalView | undefined, sequence: number, change: TerminalChange, sessionId = 'first') =>
  withEvent(view, { ...change, taskId: 't', sessionId, sequence });
const textOf = (view?: TerminalView) => view?.blocks.map(({ text }) => text).join('');

test.each<[string, number, TerminalChange, string, string]>([
  ['newer output is added', 6, { type: 'data', data: 'b' }, 'first', 'ab'],
  ['output that the snapshot holds is not', 5, { type: 'data', data: 'b' }, 'first', 'a'],
  ["another session's output is not", 6, { type: 'data', data: 'b' }, 'second', 'a'],
  ['a clearing empties', 6, { type: 'clear' }, 'first', ''],
  ['a late snapshot is dropped', 4, { type: 'snapshot', snapshot: snapshot(4, 'old') }, 'first', 'a'],
  ['a new session replaces', 0, { type: 'snapshot', snapshot: snapshot(0, 'new', 'second') }, 'second', 'new'],
])('%s', (_, sequence, change, sessionId, text) => {
  // A data event counts only above sequence 5 and in session 'first'. For the two snapshot rows,
  // the snapshot's own session and sequence decide.
  expect(textOf(apply(withSnapshot(undefined, snapshot(5, 'a')), sequence, change, sessionId))).toBe(text);
});

test('keeps exactly the last million characters, and leaves the blocks in between as they are', () => {
  // The lines come to 1,288,890 characters, so the view is full before the second event. Its two
  // characters push two out of the first block and lengthen the last one; just these two blocks
  // may be new objects.
  const lines = Array.from({ length: 200_000 }, (_, line) => `${line}\n`).join('');
  const before = apply(withSnapshot(undefined, snapshot(0, 'x'.repeat(50_000))), 1, { type: 'data', data: lines });
  const after = apply(before, 2, { type: 'data', data: '末行' });
  expect([textOf(after) === `${lines}末行`.slice(-1_000_000), after?.truncated]).toEqual([true, true]);
  expect(after?.blocks.filter((block) => !before?.blocks.includes(block))).toHaveLength(2);
});

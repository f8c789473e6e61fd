/*
 * Checks when `revertedFiles` counts a file as gone, with a table of change histories that all
 * concern one path.
 */
import { expect, test } from 'vitest';
import type { ChangeOperation, FileChange, ReviewStatus } from '../../contracts/task.ts';
import { revertedFiles } from './reverted-files.ts';

const change = (operation: ChangeOperation, reviewStatus: ReviewStatus): FileChange => ({
  id: crypto.randomUUID(),
  path: '报告.md',
  operation,
  reviewStatus,
  kind: 'text',
  summary: '',
  reversible: true,
  createdAt: '2025-01-06T00:00:00.000Z',
  runId: 'run',
});

// The order within a history matters: its first change tells whether the task created the file,
// and a single change that is not reverted makes the answer false.
test.each([
  ['created, changed and taken back whole', [change('added', 'reverted'), change('modified', 'reverted')], true],
  ['whose last change alone was taken back', [change('added', 'accepted'), change('modified', 'reverted')], false],
  ['written again after a revert', [change('added', 'reverted'), change('added', 'pending')], false],
  ['that was there before the task', [change('modified', 'reverted')], false],
])('a file %s', (_, changes, isGone) => {
  expect(revertedFiles(changes).has('报告.md')).toBe(isGone);
});

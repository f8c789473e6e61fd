/*
 * Runs the panel against a real shell and a stubbed desktop. The stub records the ids of each
 * request and answers with an updated task, which the panel applies to the shell's store and so
 * gets back as its prop. The tests then read the toast, the group sizes and the dialog.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { FileChange, ReviewStatus, Task } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { createShell } from '../../shell/shell.ts';
import { ShellContext, useShellState } from '../../shell/shell-context.ts';
import { selectListedTask } from '../../shell/state/selectors.ts';
import { TaskChangesPanel } from './TaskChangesPanel.tsx';

afterEach(() => {
  // Unmounts the panel, so that the next test finds only its own buttons.
  cleanup();
  vi.unstubAllGlobals();
});

/** Forty changes, oldest first. The desktop refuses to take back the one that is named. */
function showChanges(conflictId?: string) {
  const change = (_: unknown, index: number): FileChange => ({
    id: `${index}`,
    path: `${index}.csv`,
    operation: 'added',
    kind: 'text',
    summary: '',
    reversible: true,
    reviewStatus: 'pending',
    createdAt: '',
    runId: '',
  });
  // Forty is more than one group holds, so a review of them all needs two requests.
  let task: Task = { ...createTaskRecord('', '/soil'), changes: Array.from({ length: 40 }, change) };
  const groups: string[][] = [];
  const review = (ids: string[], reviewStatus: ReviewStatus) => {
    groups.push(ids);
    // The answer builds on the previous one, so the marks of the first group are still there after
    // the second.
    task = { ...task, changes: task.changes.map((each) => (ids.includes(each.id) ? { ...each, reviewStatus } : each)) };
    return task;
  };
  const shell = createShell();
  shell.store.set({ booted: true, tasks: [task], listedTasks: [task], selectedId: task.id });
  shell.replaceSettings({
    ...shell.store.get().settings,
    recentWorkspaces: [{ name: '', path: '/soil', lastOpenedAt: '' }],
  });
  // `reviewRequests` looks up `window.quillfen` at each call; with this stub in place it does not
  // use its own fallback.
  vi.stubGlobal('quillfen', {
    acceptChanges: async ({ changeIds }: { changeIds: string[] }) => review(changeIds, 'accepted'),
    revertChanges: async ({ changeIds }: { changeIds: string[] }) => {
      const ok = !changeIds.includes(conflictId ?? '');
      return { ok, message: ok ? '' : '文件又被修改。', task: review(changeIds, ok ? 'reverted' : 'conflict') };
    },
  });
  // Reads the task from the store, so that the updates applied by the panel reach its prop.
  const Panel = () => <TaskChangesPanel task={useShellState(selectListedTask)} />;
  render(
    <ShellContext value={shell}>
      <Panel />
    </ShellContext>,
  );
  const told = (text: string) => waitFor(() => expect(shell.store.get().toast?.text).toBe(text));
  return { told, sizes: () => groups.map((ids) => ids.length), firstOf: (group: number) => groups[group]?.[0] };
}
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test('forty changes are kept in two groups, the newest first', async () => {
  const { told, sizes, firstOf } = showChanges();
  press('全部保留');
  await told('已保留 40 项文件变更');
  // The ids run from 0 to 39, oldest first. Reversed, the first group holds 39 to 8 and the second
  // 7 to 0.
  expect([sizes(), firstOf(0)]).toEqual([[32, 8], '39']);
});

test('taking back stops at the first refusal, says how far it came, and offers the rest', async () => {
  // Change 3 falls in the second group, so the first 32 succeed and the last 8 are refused
  // together.
  const { told, sizes } = showChanges('3');
  // This press only opens the dialog; the next one sends the request.
  press('全部撤销');
  press('校验并撤销');
  await told('已撤销 32 项文件变更，其余未处理：文件又被修改。');
  expect(sizes()).toEqual([32, 8]);
  // The dialog stays open with the ids that were left, ready for another try.
  expect(screen.getByRole('alertdialog').textContent).toContain('撤销 8 项文件变更？');
});

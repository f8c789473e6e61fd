import type { ApprovalRequest, Task } from '../../../contracts/task.ts';
import type { ShellState } from './shell-state.ts';
import type { StateChange } from './shell-store.ts';

function pendingApprovals(task: Task | undefined): ApprovalRequest[] {
  return task?.approvals.filter(({ status }) => status === 'pending') ?? [];
}

/** Lets the approvals of a task whose dialog the user closed come up again. */
export function reopenApprovals(state: ShellState, taskId: string): StateChange {
  if (state.closedApprovalIds.length === 0) return {};
  const pending = pendingApprovals(state.tasks.find(({ id }) => id === taskId));
  return { closedApprovalIds: state.closedApprovalIds.filter((id) => !pending.some((approval) => approval.id === id)) };
}

/**
 * An open dialog stays on its approval until that is settled or closed, or a click would approve the wrong action.
 * Then the next one opens: that of the selected task, else the one that has waited longest.
 */
export function promptNextApproval(state: ShellState, before: ShellState): StateChange | undefined {
  const { listedTasks, closedApprovalIds, approvalPrompt, selectedId } = state;
  if (listedTasks === before.listedTasks && closedApprovalIds === before.closedApprovalIds) return undefined;

  const waiting = listedTasks
    .flatMap((task) =>
      pendingApprovals(task).map(({ id, createdAt }) => ({ taskId: task.id, approvalId: id, createdAt })),
    )
    .filter(({ approvalId }) => !closedApprovalIds.includes(approvalId))
    .sort((a, b) => a.createdAt.localeCompare(b.createdAt));
  if (waiting.some(({ approvalId }) => approvalId === approvalPrompt?.approvalId)) return undefined;
  const next = waiting.find(({ taskId }) => taskId === selectedId) ?? waiting[0];
  return { approvalPrompt: next && { taskId: next.taskId, approvalId: next.approvalId } };
}

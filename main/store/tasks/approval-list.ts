/*
 * Joins approvals to their tasks for a combined list: each entry holds a copy of the approval
 * beside a few fields of its task. The function reads the tasks and changes none of them.
 */
import type { ApprovalListItem, ApprovalStatus, Task } from '../../../contracts/task.ts';
import { clamp, isFiniteNumber } from '../../../contracts/values.ts';
import { copyJson } from '../copy-json.ts';
import { compareTimes } from '../stored-values.ts';

const DEFAULT_LIMIT = 200;
const MAX_LIMIT = 500;

export interface ApprovalFilter {
  status?: ApprovalStatus | 'all';
  limit?: number;
}

/** The approvals of all tasks, the latest first. */
export function listApprovals(tasks: readonly Task[], { status = 'all', limit }: ApprovalFilter): ApprovalListItem[] {
  // Sorting comes before the cut, so the limit drops the oldest matches. A limit of 0 becomes 1,
  // 2.6 becomes 3 and 9999 becomes 500; a missing or non-finite one gives 200.
  return tasks
    .flatMap((task) => task.approvals.map((approval) => ({ task, approval })))
    .filter(({ approval }) => status === 'all' || approval.status === status)
    .sort((a, b) => compareTimes(b.approval.createdAt, a.approval.createdAt))
    .slice(0, isFiniteNumber(limit) ? clamp(Math.round(limit), 1, MAX_LIMIT) : DEFAULT_LIMIT)
    .map(({ task, approval }) => ({
      approval: copyJson(approval),
      taskTitle: task.title,
      taskStatus: task.status,
      professionalProfile: task.professionalProfile,
      workspacePath: task.workspacePath,
      archived: Boolean(task.archivedAt),
    }));
}

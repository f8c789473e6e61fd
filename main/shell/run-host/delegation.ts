// A run hands read-only sub-tasks to queued runs of their own and waits for their summaries.

import { abortError, nothingDoneError } from '../../../contracts/errors.ts';
import type { PreparedTurn } from '../../../contracts/run.ts';
import type { CollaborationResult, DelegationRequest, Task } from '../../../contracts/task.ts';
import { queueAgentTurn } from '../../agent/agent.ts';
import type { Shell } from '../shell.ts';
import { lastAnswer } from '../task-lookup.ts';

/**
 * Counts all sub-tasks the parent still has, finished ones included, and not just those of one
 * call.
 */
const MAX_SUB_TASKS = 6;
const MAX_SUMMARY_LENGTH = 24_000;

interface LaunchedRun {
  taskId: string;
  runId: string;
}

/**
 * A failed sub-task still gives a result, with its error and a placeholder summary if it has no
 * answer. An answer is trimmed first and then cut at 24,000 characters.
 */
export function collaborationResult(task: Task): CollaborationResult {
  const withoutAnswer = task.lastError ? '子任务未形成可用摘要。' : '子任务尚未返回摘要。';
  return {
    taskId: task.id,
    role: task.collaboration?.role || task.title,
    status: task.status,
    summary: lastAnswer(task)?.trim().slice(0, MAX_SUMMARY_LENGTH) ?? withoutAnswer,
    ...(task.lastError && { error: task.lastError.message }),
  };
}

function subTaskBrief({ role, objective, expectedOutput }: DelegationRequest): string {
  return [
    '你是由 Quillfen 主任务临时委派的独立协作智能体。',
    `专业角色：${role}`,
    `独立目标：${objective}`,
    `预期输出：${expectedOutput}`,
    '执行约束：仅可读取项目文件、核验文献元数据、术语和只读分析结果；不得写入或修改文件，不得运行终端命令，不得再创建子任务。只报告亲自核验到的证据，明确文件路径、页码/表号或文献标识，并区分事实、推断与不确定性。最后返回一份给主任务使用的紧凑摘要，不与用户直接对话。',
  ].join('\n\n');
}

/**
 * Everything is checked before the first sub-task is created, so a refused delegation leaves
 * nothing to undo.
 */
function assertMayDelegate({ store }: Shell, { taskId, runId }: PreparedTurn, requests: DelegationRequest[]): void {
  if (store.getTask(taskId)?.activeRunId !== runId) throw nothingDoneError('主任务运行已失效，不能创建协作子任务。');
  const existing = store.childTasks(taskId);
  // With 4 existing sub-tasks, 2 more make 6 and pass, while 3 more make 7 and the whole request
  // is refused.
  if (existing.length + requests.length > MAX_SUB_TASKS) {
    throw nothingDoneError('单个主任务最多保留 6 个协作子任务，请先复用已有结果。');
  }
  // Spacing and case do not make an objective new: "Check  Table 2" and "check table 2" are equal.
  // The default covers a child without collaboration data.
  const normalized = (objective = '') => objective.replaceAll(/\s+/g, ' ').toLowerCase();
  const taken = new Set(existing.map(({ collaboration }) => normalized(collaboration?.objective)));
  if (requests.some(({ objective }) => taken.has(normalized(objective)))) {
    throw nothingDoneError('已有目标相同的协作子任务，请先检查并复用其结果。');
  }
}

async function launchSubTask(
  { store, runs }: Shell,
  parent: PreparedTurn,
  request: DelegationRequest,
): Promise<LaunchedRun> {
  const { id } = await store.createDelegatedTask({
    parentTaskId: parent.taskId,
    delegatedByRunId: parent.runId,
    ...request,
  });
  // The sub-task gets the parent's attachments along with its brief. The run is announced only
  // once it is queued and has an id.
  const { runId, task } = await queueAgentTurn(store, id, subTaskBrief(request), parent.attachments);
  runs.announce(runId, task);
  return { taskId: id, runId };
}

/**
 * Launches the sub-tasks one after another, waits for all of them together and returns the results
 * in the order of the requests. If launching or waiting fails, the ones already launched are
 * stopped before the error goes on.
 */
export async function delegateParallelTasks(
  shell: Shell,
  parent: PreparedTurn,
  requests: DelegationRequest[],
  signal: AbortSignal,
): Promise<CollaborationResult[]> {
  const { runs } = shell;
  assertMayDelegate(shell, parent, requests);
  const parentRun = runs.runById(parent.runId);
  const launched: LaunchedRun[] = [];
  try {
    // Marks the parent for as long as it waits on its children. The finally block clears the mark
    // on success, failure and abort alike; a parent that is no longer hosted has nothing to mark.
    if (parentRun) parentRun.isDelegating = true;
    for (const request of requests) {
      // Looked at before each launch, so an abort during the second launch prevents the third.
      if (signal.aborted) throw abortError();
      // Entered one by one, so the catch block knows exactly which runs exist when a later launch
      // fails.
      launched.push(await launchSubTask(shell, parent, request));
    }
    const ended = await Promise.all(
      launched.map(({ taskId, runId }) => runs.waiters.waitForRun(taskId, runId, signal)),
    );
    return ended.map(collaborationResult);
  } catch (error) {
    // allSettled waits for every stop and ignores failures among them, so the caller sees the
    // error that caused the stopping.
    await Promise.allSettled(launched.map(({ taskId, runId }) => runs.stopTaskRun(taskId, runId)));
    throw error;
  } finally {
    if (parentRun) parentRun.isDelegating = false;
  }
}

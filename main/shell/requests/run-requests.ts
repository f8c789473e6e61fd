/*
 * Starts, stops and steers agent runs, manages the follow-up messages waiting behind them, and
 * settles the approvals and questions that a run raises. Starting and retrying share
 * launchAgentRun. A follow-up is stored first and started at once only if the task is free and the
 * message isn't meant for manual sending. Handlers that may start the next follow-up read the task
 * again after storing, since its state can change during the wait.
 */
import type { RunInput } from '../../../contracts/run.ts';
import { isTaskBusy, type Task } from '../../../contracts/task.ts';
import { asText } from '../../../contracts/values.ts';
import { runAgentTurn } from '../../agent/agent.ts';
import { demand } from '../demand.ts';
import { projectContext } from '../run-host/run-context.ts';
import { ensureTaskFolderReady, launchAgentRun, startNextFollowUp } from '../run-host/run-launch.ts';
import { steerActiveRun } from '../run-host/steering-inbox.ts';
import { baseAgentToolServices } from '../run-host/tool-services.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

const MAX_FOLLOW_UPS = 20;

/** A turn outside the queue: it can't be stopped, and its events reach only the journal. */
async function runDirectTurn(shell: Shell, { taskId, prompt, attachments }: RunInput): Promise<Task> {
  // The folder has to be ready before the project context is read from it and the turn begins.
  await ensureTaskFolderReady(shell, taskId);
  const workspace = taskWorkspace(shell.store, taskId);
  const context = await projectContext(shell, workspace);
  const validated = await shell.attachments.validateAttachments(taskId, attachments);
  return runAgentTurn(
    shell.store,
    taskId,
    asText(prompt),
    validated,
    baseAgentToolServices(shell, workspace, taskId),
    context,
  );
}

async function queueFollowUp(
  shell: Shell,
  { taskId, prompt, attachments }: RunInput,
  manualOnly: boolean,
): Promise<Task> {
  const { store } = shell;
  // Validated before queueing, so a rejected attachment leaves no message in the queue.
  const validated = await shell.attachments.validateAttachments(taskId, attachments);
  await store.enqueueFollowUp(taskId, asText(prompt), validated, manualOnly);
  // Read anew: the run may have ended while the message was being stored.
  const task = requireTask(store, taskId);
  if (manualOnly || isTaskBusy(task)) return task;
  // The message is already stored at this point, so a failed start is logged and not passed on.
  // Otherwise the page would take the message for lost and might send it twice.
  return startNextFollowUp(shell, taskId).catch((error: unknown) => {
    console.error('Failed to start newly queued follow-up', error);
    return requireTask(store, taskId);
  });
}

export function runRequests(shell: Shell) {
  const { store, runs, approvals, questionCards, contextCompactions } = shell;
  return {
    startRun: (_, input) => launchAgentRun(shell, { ...input, prompt: asText(input?.prompt) }),
    retryRun: (_, input) => launchAgentRun(shell, { taskId: input?.taskId, prompt: '' }, true),
    sendMessage: (_, input) => runDirectTurn(shell, input),
    async stopRun(_, input) {
      // With neither a task nor a run named there is nothing to stop.
      if (!input?.taskId && !input?.runId) return false;
      const { taskId = '', runId } = input;
      // A start that still compacts the context has no run yet.
      const compaction = contextCompactions.get(taskId);
      compaction?.abort();
      // The compaction found before the wait is used, since its map entry may be gone by now. The
      // answer is true if either a run was stopped or a compaction was aborted.
      return (await runs.stopTaskRun(taskId, runId)) || compaction !== undefined;
    },

    updateFollowUp: (_, { taskId, messageId, prompt }) => store.updateFollowUp(taskId, messageId, asText(prompt)),
    deleteFollowUp: (_, { taskId, messageId }) => store.deleteFollowUp(taskId, messageId),
    startNextFollowUp: (_, taskId, messageId) => startNextFollowUp(shell, taskId, messageId),
    queueFollowUp(_, input) {
      demand(input?.taskId, '缺少任务标识。');
      return queueFollowUp(shell, input, input.manualOnly === true);
    },
    moveFollowUp(_, { taskId, messageId, direction }) {
      // A message moves one place at a time, up or down; 0 or 2 is refused.
      demand(direction === -1 || direction === 1, '待发送消息移动方向无效。');
      return store.moveFollowUp(taskId, messageId, direction);
    },
    reorderFollowUps(_, { taskId, messageIds }) {
      // Only the shape and the length are checked here; the ids themselves go to the store as they
      // came.
      demand(Array.isArray(messageIds) && messageIds.length <= MAX_FOLLOW_UPS, '待发送消息排序清单无效。');
      return store.reorderFollowUps(taskId, messageIds);
    },
    async setFollowUpQueueEnabled(_, { taskId, enabled }) {
      await store.setFollowUpQueueEnabled(taskId, enabled === true);
      const task = requireTask(store, taskId);
      // Enabling the queue on a free task starts the next message straight away. When disabling,
      // or while the task is busy, the task is just returned.
      return enabled === true && !isTaskBusy(task) ? startNextFollowUp(shell, taskId) : task;
    },
    steerRun(_, input) {
      demand(input?.taskId && input.messageId, '调整方向参数不完整。');
      return steerActiveRun(shell, input.taskId, input.messageId);
    },

    listApprovals: (_, filter) => store.listApprovals(filter),
    // Only a literal true approves, so a malformed answer counts as a rejection. An unknown source
    // is recorded as the task card.
    resolveApproval: (_, { approvalId, approved, source }) =>
      approvals.settleApproval(
        approvalId,
        approved === true ? 'approved' : 'rejected',
        source === 'approval-center' ? source : 'task-card',
      ),
    resolveUserInput(_, input) {
      demand(input?.requestId, '缺少问题卡标识。');
      // Here the default is the other way round: anything but a literal true for dismissed counts
      // as submitted.
      const status = input.dismissed === true ? 'dismissed' : 'submitted';
      return questionCards.settleUserInput(input.requestId, status, input.answers, 'question-card');
    },
  } satisfies SomeRequests;
}

// The start of a prompt's road: what Enter and the run button do.

import { useEffect, useRef } from 'react';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { failureText, hasSamePath, useStableCallback } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import {
  createFollowUp,
  type Submission,
  withFollowUp,
  withOptimisticTurn,
  withoutRefusedFollowUp,
  withoutStoppedTurn,
  withRefusedTurn,
} from './optimistic-task.ts';
import { type CommandContext, runSlashCommand, typedCommand } from './slash-commands.ts';

const ATTACHMENTS_ONLY_PROMPT = '请查看并处理附件。';
/**
 * Matches `/review` alone or with instructions after white space, over several lines if need be;
 * `/reviewer` does not match.
 */
const REVIEW_COMMAND = /^\/review(?:\s+([\s\S]*))?$/i;
const START_FAILED = '任务运行失败';

/** Answers `submitPrompt`. */
export function useSubmission(commands: CommandContext): () => void {
  const { scope } = commands;
  const { task, creating } = scope;
  // Set only while a submission waits for a task to be created; holds the createdAt of the task
  // shown at the press.
  const waitingSince = useRef<string>(undefined);

  const submitPrompt = useStableCallback(() => {
    const prompt = scope.prompt.trim() || (scope.attachments.length > 0 ? ATTACHMENTS_ONLY_PROMPT : '');
    if (!prompt || scope.isBusy || scope.contextAction) return;
    const submission = { prompt, attachments: scope.attachments };
    const review = REVIEW_COMMAND.exec(prompt);
    const command = typedCommand(prompt);
    // The first case that fits wins. During a creation nothing is sent; the effect below submits
    // later. Review and slash commands come before the queue, so they are never queued as
    // messages. A plain prompt is queued also when earlier messages are still pending, which keeps
    // it from overtaking them.
    if (creating) waitingSince.current = task.createdAt;
    else if (review) requestReview(scope, review[1]?.trim() || undefined);
    else if (command) runSlashCommand(command, commands);
    else if (scope.running || task.pendingMessages?.length) queueFollowUp(scope, submission);
    else startRun(scope, submission, isCompactedFirst(commands));
  });

  useEffect(() => {
    const since = waitingSince.current;
    if (creating || !since) return;
    // Cleared before submitting, so that one press is not sent again when the effect next runs.
    waitingSince.current = undefined;
    // When the creation has failed or the user has moved on, an older task is selected and the text stays in the box.
    if (task.createdAt >= since) submitPrompt();
  }, [creating, task.createdAt, submitPrompt]);

  return submitPrompt;
}

/** Waits for no other request: what it stops may itself still be starting. */
export function stopCurrentRun({ task, running, requests, stoppedStarts, onToast }: ComposerScope): void {
  if (!running) return;
  const { id: taskId, activeRunId: runId } = task;
  // Marked before the request goes out, so that `startRun` can tell a stopped start from a refused
  // one, whichever answer comes first.
  if (runId) stoppedStarts.add(runId);
  // The cancellation event brings the stopped task.
  requests.stopRun({ runId, taskId }).catch((error: unknown) => onToast(failureText(error, '停止任务失败'), 'failure'));
}

export function retryLastRun({ task, running, requests, send, onTask }: ComposerScope): void {
  if (running) return;
  send('重新运行失败', async () => onTask((await requests.retryRun({ taskId: task.id })).task));
}

function requestReview(scope: ComposerScope, instructions: string | undefined): void {
  scope.send('启动 Git 审查失败', async () => {
    scope.setPrompt('');
    // The box is already empty here, but `scope.prompt` still holds the text of the press. Only an
    // answer of exactly false brings it back.
    if ((await scope.onReview(instructions)) === false) scope.onReturnPrompt(scope.task.id, scope.prompt);
    scope.focusPrompt();
  });
}

function isCompactedFirst({ scope, context: { metrics } }: CommandContext): boolean {
  const isNearBudget = metrics?.status === 'critical' || metrics?.status === 'overflow';
  return isNearBudget && metrics.canCompact && scope.task.agentPreferences.autoCompact;
}

function startRun(scope: ComposerScope, submission: Submission, compactsFirst: boolean): void {
  const { task: earlier, requests, stoppedStarts, onChangeTask } = scope;
  const taskId = earlier.id;
  const clientRunId = crypto.randomUUID();
  // A refused start gives back text and files in either case. If the user has stopped it, the
  // optimistic turn is withdrawn and nothing is thrown; otherwise the turn is marked as refused
  // and the error goes on to `send`.
  const takeBack = (error: unknown) => {
    putBack(scope, submission.attachments);
    if (stoppedStarts.has(clientRunId))
      return onChangeTask(taskId, (task) => withoutStoppedTurn(task, clientRunId, earlier));
    onChangeTask(taskId, (task) => withRefusedTurn(task, clientRunId, failureText(error, START_FAILED)));
    throw error;
  };
  scope.send(START_FAILED, async () => {
    // The turn appears and the box empties before the request, under an id made here, so that a
    // stop has something to name while the start is still under way.
    onChangeTask(taskId, (task) => withOptimisticTurn(task, submission, clientRunId, compactsFirst));
    emptyBox(scope);
    const started = await requests.startRun({ taskId, ...submission }).catch(takeBack);
    if (!started) return;
    scope.onTask(started.task);
    // A stop pressed during the start knew only the client's id; the run is now stopped by the id
    // that the answer brought.
    if (stoppedStarts.has(clientRunId)) await requests.stopRun({ runId: started.runId, taskId });
  });
}

function queueFollowUp(scope: ComposerScope, submission: Submission): void {
  // Taken once at the press, so that the optimistic message, the request and the notice agree even
  // if the run ends meanwhile.
  const { task, running: manualOnly } = scope;
  const followUp = createFollowUp(submission);
  scope.send('后续消息排队失败', async () => {
    scope.onChangeTask(task.id, (current) => withFollowUp(current, followUp, manualOnly));
    emptyBox(scope);
    try {
      scope.onTask(await scope.requests.queueFollowUp({ taskId: task.id, ...submission, manualOnly }));
      scope.onToast(manualOnly ? '已加入待发送；点击“调整方向”后才发送' : '消息已保存并继续发送');
    } catch (error) {
      scope.onChangeTask(task.id, (current) => withoutRefusedFollowUp(current, followUp.id, task.followUpQueueEnabled));
      putBack(scope, submission.attachments);
      throw error;
    }
  });
}

function emptyBox({ task, setPrompt, onAttachments, focusPrompt }: ComposerScope): void {
  setPrompt('');
  onAttachments(task.id, () => []);
  focusPrompt();
}

/** What was sent comes back to its task. What the user has typed or attached there since stays, after it. */
function putBack({ task, prompt, onReturnPrompt, onAttachments }: ComposerScope, sent: AttachmentRecord[]): void {
  onReturnPrompt(task.id, prompt);
  // A file attached again meanwhile is not doubled: if a was sent and a and b were added since,
  // the list becomes a, b.
  onAttachments(task.id, (addedSince) => [...sent, ...addedSince.filter((file) => !hasSamePath(sent, file))]);
}

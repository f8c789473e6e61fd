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
  withRefusedTurn,
} from './optimistic-task.ts';
import { type CommandContext, runSlashCommand, typedCommand } from './slash-commands.ts';

const ATTACHMENTS_ONLY_PROMPT = '请查看并处理附件。';
const REVIEW_COMMAND = /^\/review(?:\s+([\s\S]*))?$/i;
const START_FAILED = '任务运行失败';

/** Answers `submitPrompt`. */
export function useSubmission(commands: CommandContext): () => void {
  const { scope } = commands;
  const { task, creating } = scope;
  const latestScope = useStableCallback(() => scope);
  const waitingSince = useRef<string>(undefined);

  const submitPrompt = useStableCallback(() => {
    const prompt = scope.prompt.trim() || (scope.attachments.length > 0 ? ATTACHMENTS_ONLY_PROMPT : '');
    if (!prompt || scope.isBusy || scope.contextAction) return;
    const submission = { prompt, attachments: scope.attachments };
    const review = REVIEW_COMMAND.exec(prompt);
    const command = typedCommand(prompt);
    if (creating) waitingSince.current = task.createdAt;
    else if (review) requestReview(scope, review[1]?.trim() || undefined);
    else if (command) runSlashCommand(command, commands);
    else if (scope.running || task.pendingMessages?.length) queueFollowUp(scope, submission);
    else startRun(scope, submission, latestScope);
  });

  useEffect(() => {
    const since = waitingSince.current;
    if (creating || !since) return;
    waitingSince.current = undefined;
    // When the creation has failed or the user has moved on, an older task is selected and the text stays in the box.
    if (task.createdAt >= since) submitPrompt();
  }, [creating, task.createdAt, submitPrompt]);

  return submitPrompt;
}

export function stopCurrentRun({ task, running, requests, send }: ComposerScope): void {
  if (!running) return;
  // The cancellation event brings the stopped task.
  send('停止任务失败', () => requests.stopRun({ runId: task.activeRunId, taskId: task.id }));
}

export function retryLastRun({ task, running, requests, send, onTask }: ComposerScope): void {
  if (running) return;
  send('重新运行失败', async () => onTask((await requests.retryRun({ taskId: task.id })).task));
}

function requestReview(scope: ComposerScope, instructions: string | undefined): void {
  scope.send('启动 Git 审查失败', async () => {
    scope.setPrompt('');
    await scope.onReview(instructions);
    scope.focusPrompt();
  });
}

function startRun(scope: ComposerScope, submission: Submission, latestScope: () => ComposerScope): void {
  const taskId = scope.task.id;
  const clientRunId = crypto.randomUUID();
  scope.send(START_FAILED, async () => {
    scope.onChangeTask(taskId, (task) => withOptimisticTurn(task, submission, clientRunId));
    emptyBox(scope);
    try {
      scope.onTask((await scope.requests.startRun({ taskId, ...submission })).task);
    } catch (error) {
      scope.onChangeTask(taskId, (task) => withRefusedTurn(task, clientRunId, failureText(error, START_FAILED)));
      putBackAttachments(scope, submission.attachments);
      // An event has replaced the record, and the refused turn with it: the text must not be lost altogether.
      const { task } = latestScope();
      const isReplaced = task.id === taskId && task.messages !== scope.task.messages;
      if (isReplaced && !task.messages.some(({ runId }) => runId === clientRunId))
        putBackText(scope, submission.prompt);
      throw error;
    }
  });
}

function queueFollowUp(scope: ComposerScope, submission: Submission): void {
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
      putBackAttachments(scope, submission.attachments);
      putBackText(scope, scope.prompt);
      throw error;
    }
  });
}

function emptyBox({ task, setPrompt, onAttachments, focusPrompt }: ComposerScope): void {
  setPrompt('');
  onAttachments(task.id, () => []);
  focusPrompt();
}

/** What the user has typed or attached since stays, after what comes back. */
function putBackText({ setPrompt }: ComposerScope, text: string): void {
  setPrompt((typedSince) => [text, typedSince].filter(Boolean).join('\n'));
}

function putBackAttachments({ task, onAttachments }: ComposerScope, sent: AttachmentRecord[]): void {
  onAttachments(task.id, (addedSince) => [...sent, ...addedSince.filter((file) => !hasSamePath(sent, file))]);
}

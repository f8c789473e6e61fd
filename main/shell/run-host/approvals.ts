/*
 * Asks the user to allow an action and holds the run until there is an answer. A request is
 * recorded in the task, announced to the windows and awaited through UserWaits; a decision or an
 * expiry then settles it by its id. A journal span covers the whole wait and ends with its
 * outcome. The task keeps the approval after it is settled, with its status, time and source.
 */
import { randomUUID } from 'node:crypto';
import { abortError, nothingDoneError } from '../../../contracts/errors.ts';
import {
  APPROVAL_TIMEOUT_MS,
  type ApprovalDecisionSource,
  type ApprovalRequest,
  type ApprovalStatus,
  type Task,
} from '../../../contracts/task.ts';
import type { ApprovalDraft } from '../../../contracts/tools.ts';
import type { RunJournal } from '../../agent/run-journal.ts';
import { normalizeApprovalMetadata } from '../../tools/approval-policy.ts';
import type { AppWindows } from '../windows/app-windows.ts';
import type { HostedRun } from './hosted-run.ts';
import { type UserRequest, UserWaits, type WaitParts } from './user-waits.ts';

const MAX_NOTIFICATION_LENGTH = 180;

export interface ApprovalParts extends WaitParts {
  runJournal: RunJournal;
  windows: Pick<AppWindows, 'broadcast' | 'notifyAboutTask'>;
}

/**
 * Both times come from one reading of the clock, so they lie exactly APPROVAL_TIMEOUT_MS apart.
 * The arguments are cloned, so later changes to the draft cannot alter what the user was shown.
 */
function newApproval({ turn }: HostedRun, draft: ApprovalDraft): ApprovalRequest {
  const now = Date.now();
  return {
    id: randomUUID(),
    taskId: turn.taskId,
    title: draft.title,
    description: draft.description,
    toolName: draft.toolName,
    arguments: structuredClone(draft.arguments),
    status: 'pending',
    ...normalizeApprovalMetadata(draft, turn.workspacePath),
    createdAt: new Date(now).toISOString(),
    expiresAt: new Date(now + APPROVAL_TIMEOUT_MS).toISOString(),
    runId: turn.runId,
  };
}

/** Puts actions to the user. Whatever reaches this is asked, also under full access. */
export class Approvals {
  private readonly waits: UserWaits<boolean>;

  constructor(private readonly parts: ApprovalParts) {
    this.waits = new UserWaits(parts, false);
  }

  /**
   * Resolves to true only for an approval. A signal that is already aborted throws before a span
   * is opened or a request recorded.
   */
  async requestApproval(run: HostedRun, draft: ApprovalDraft, signal = run.signal): Promise<boolean> {
    if (signal.aborted) throw abortError();
    const { runJournal } = this.parts;
    const { runId, taskId, autonomyMode } = run.turn;
    const attributes = { 'quillfen.approval.tool': draft.toolName, 'quillfen.approval.autonomy': autonomyMode };
    const spanId = runJournal.startSpan({ runId, taskId, name: `approval.${draft.toolName}`, attributes });
    const approval = newApproval(run, draft);
    // Stays false when asking throws, so the finally block can close the span either way.
    let isApproved = false;
    try {
      isApproved = await this.ask(run, approval, signal);
      return isApproved;
    } finally {
      // A refusal with a live signal ends the span as 'error', and an abort as 'cancelled'. An
      // approval counts as 'ok' even if the signal is aborted by then.
      runJournal.endSpan(spanId, isApproved ? 'ok' : signal.aborted ? 'cancelled' : 'error', {
        'quillfen.approval.id': approval.id,
        'quillfen.approval.decision': isApproved ? 'approved' : 'rejected-or-expired',
      });
    }
  }

  /**
   * The user's decision and the expiry both come through here. The message is for an id that no
   * longer has an open wait.
   */
  async settleApproval(
    approvalId: string,
    status: Exclude<ApprovalStatus, 'pending'>,
    decisionSource: ApprovalDecisionSource,
  ): Promise<Task> {
    return this.waits.settle(approvalId, '该审批已处理、已过期或不存在。', () => ({
      answer: status === 'approved',
      // Finds the approval again by id in the task it is given, because the object created for the
      // request need not be the one now stored.
      record: ({ approvals }) => {
        const approval = approvals.find(({ id }) => id === approvalId);
        if (approval) Object.assign(approval, { status, resolvedAt: new Date().toISOString(), decisionSource });
      },
    }));
  }

  private ask(run: HostedRun, approval: ApprovalRequest, signal: AbortSignal): Promise<boolean> {
    const request: UserRequest = {
      id: approval.id,
      record: (task) => {
        // Checked as part of recording, before the push, so a run that has lost its place in the
        // task adds no approval and does not change the status.
        if (task.activeRunId !== approval.runId) throw nothingDoneError('当前运行已失效，不能创建审批。');
        task.approvals.push(approval);
        task.status = 'waiting_approval';
      },
      // Expiry settles with a status other than 'approved', so the waiting run gets false.
      expire: (source) => this.settleApproval(approval.id, 'expired', source),
      timeLimitMs: APPROVAL_TIMEOUT_MS,
      announce: (task) => this.announce(task, approval),
    };
    return this.waits.ask(run, request, signal);
  }

  private announce(task: Task, approval: ApprovalRequest): void {
    const { windows } = this.parts;
    const broadcast = () => windows.broadcast('approvalRequested', { taskId: task.id, approvalId: approval.id });
    // Runs of whitespace, line breaks included, become single spaces before the cut, so the 180
    // characters are not spent on layout.
    const body = `${task.title} · ${approval.title}`.replaceAll(/\s+/g, ' ').slice(0, MAX_NOTIFICATION_LENGTH);
    // Sent at once, whatever becomes of the notification, which gets the same function as its
    // callback.
    broadcast();
    windows.notifyAboutTask(task.id, { title: 'Quillfen 需要批准操作', body, onlyWhenUnfocused: true }, broadcast);
  }
}

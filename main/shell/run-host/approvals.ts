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
import type { VeskStore } from '../../store/store.ts';
import { normalizeApprovalMetadata } from '../../tools/approval-policy.ts';
import { unwaited } from '../unwaited.ts';
import type { AppWindows } from '../windows/app-windows.ts';
import { emitSnapshot, type HostedRun, parkRun, resumeRun } from './hosted-run.ts';

const MAX_NOTIFICATION_LENGTH = 180;

interface PendingApproval {
  run: HostedRun;
  stopWatching: () => void;
  release: (isApproved: boolean) => void;
}

export interface ApprovalParts {
  store: VeskStore;
  runJournal: RunJournal;
  windows: Pick<AppWindows, 'broadcast' | 'notifyAboutTask'>;
  /** The run waits now, and its place is free for another. */
  onParked: () => void;
}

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
  private readonly pendingApprovals = new Map<string, PendingApproval>();
  /** A page that loads meanwhile sees an approval while it is still being stored; an answer to it waits for that. */
  private readonly beingStored = new Map<string, Promise<Task>>();

  constructor(private readonly parts: ApprovalParts) {}

  async requestApproval(run: HostedRun, draft: ApprovalDraft, signal = run.signal): Promise<boolean> {
    if (signal.aborted) throw abortError();
    const { runJournal } = this.parts;
    const { runId, taskId, autonomyMode } = run.turn;
    const attributes = { 'quillfen.approval.tool': draft.toolName, 'quillfen.approval.autonomy': autonomyMode };
    const spanId = runJournal.startSpan({ runId, taskId, name: `approval.${draft.toolName}`, attributes });
    const approval = newApproval(run, draft);
    let isApproved = false;
    try {
      isApproved = await this.ask(run, approval, signal);
      return isApproved;
    } finally {
      runJournal.endSpan(spanId, isApproved ? 'ok' : signal.aborted ? 'cancelled' : 'error', {
        'quillfen.approval.id': approval.id,
        'quillfen.approval.decision': isApproved ? 'approved' : 'rejected-or-expired',
      });
    }
  }

  async settleApproval(
    approvalId: string,
    status: Exclude<ApprovalStatus, 'pending'>,
    decisionSource: ApprovalDecisionSource,
  ): Promise<Task> {
    if (this.beingStored.has(approvalId)) await this.beingStored.get(approvalId);
    const pending = this.pendingApprovals.get(approvalId);
    if (!pending) throw new Error('该审批已处理、已过期或不存在。');
    this.pendingApprovals.delete(approvalId);
    pending.stopWatching();
    try {
      const task = await resumeRun(this.parts.store, pending.run, ({ approvals }) => {
        const approval = approvals.find(({ id }) => id === approvalId);
        if (approval) Object.assign(approval, { status, resolvedAt: new Date().toISOString(), decisionSource });
      });
      pending.release(status === 'approved');
      return task;
    } catch (error) {
      pending.release(false);
      throw error;
    }
  }

  private async ask(run: HostedRun, approval: ApprovalRequest, signal: AbortSignal): Promise<boolean> {
    const parking = parkRun(this.parts.store, run, (task) => {
      if (task.activeRunId !== approval.runId) throw nothingDoneError('当前运行已失效，不能创建审批。');
      task.approvals.push(approval);
      task.status = 'waiting_approval';
    });
    const stored = parking.finally(() => this.beingStored.delete(approval.id));
    this.beingStored.set(approval.id, stored);
    const task = await stored;
    const decision = this.register(run, approval.id, signal);
    emitSnapshot(run, task);
    if (!signal.aborted) this.announce(task, approval);
    this.parts.onParked();
    return decision;
  }

  private register(run: HostedRun, approvalId: string, signal: AbortSignal): Promise<boolean> {
    const expire = (source: ApprovalDecisionSource) =>
      unwaited('Failed to expire an approval', this.settleApproval(approvalId, 'expired', source));
    const onAbort = () => expire('run-stopped');
    const timer = setTimeout(() => expire('system-timeout'), APPROVAL_TIMEOUT_MS);
    const stopWatching = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', onAbort);
    };
    return new Promise((release) => {
      this.pendingApprovals.set(approvalId, { run, stopWatching, release });
      if (signal.aborted) onAbort();
      else signal.addEventListener('abort', onAbort);
    });
  }

  private announce(task: Task, approval: ApprovalRequest): void {
    const { windows } = this.parts;
    const broadcast = () => windows.broadcast('approvalRequested', { taskId: task.id, approvalId: approval.id });
    const body = `${task.title} · ${approval.title}`.replaceAll(/\s+/g, ' ').slice(0, MAX_NOTIFICATION_LENGTH);
    broadcast();
    windows.notifyAboutTask(task.id, { title: 'Quillfen 需要批准操作', body, onlyWhenUnfocused: true }, broadcast);
  }
}

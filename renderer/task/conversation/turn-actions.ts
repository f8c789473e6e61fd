import { useState } from 'react';
import type { AttachmentRecord, Task } from '../../../contracts/task.ts';
import { type ShowToast, useStableCallback } from '../../kit/kit.ts';

/** What can be started from inside a turn. */
export interface TurnActions {
  onStopCollaboration: (subTask: Task) => void;
  onRetryCollaboration: (subTask: Task) => void;
  onForkFromMessage: (messageId: string) => void;
  onOpenArtifact: (path: string) => void;
  onRevealArtifact: (path: string) => void;
  onOpenTurnArtifacts: () => void;
  onOpenTurnChanges: () => void;
  onRetryCurrentInfo: () => void;
  /** Brings the dialogs back that the user has closed without a decision. */
  onOpenApprovals: (subTask?: Task) => void;
  onApprovalResolved: (task: Task) => void;
  onReuseAttachment: (attachment: AttachmentRecord) => void;
  onToast: ShowToast;
}

/** One object for the view's whole life that calls the latest callbacks, so that unchanged turns are skipped. */
export function useStableActions(actions: TurnActions): TurnActions {
  const latest = useStableCallback(() => actions);
  const [stable] = useState<TurnActions>(() => ({
    onStopCollaboration: (subTask) => latest().onStopCollaboration(subTask),
    onRetryCollaboration: (subTask) => latest().onRetryCollaboration(subTask),
    onForkFromMessage: (messageId) => latest().onForkFromMessage(messageId),
    onOpenArtifact: (path) => latest().onOpenArtifact(path),
    onRevealArtifact: (path) => latest().onRevealArtifact(path),
    onOpenTurnArtifacts: () => latest().onOpenTurnArtifacts(),
    onOpenTurnChanges: () => latest().onOpenTurnChanges(),
    onRetryCurrentInfo: () => latest().onRetryCurrentInfo(),
    onOpenApprovals: (subTask) => latest().onOpenApprovals(subTask),
    onApprovalResolved: (task) => latest().onApprovalResolved(task),
    onReuseAttachment: (attachment) => latest().onReuseAttachment(attachment),
    onToast: (...toast) => latest().onToast(...toast),
  }));
  return stable;
}

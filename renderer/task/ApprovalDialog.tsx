/*
 * Shows one approval with its risk, its texts and its remaining arguments, and sends the user's
 * answer over the window's bridge. Approval and refusal take the same path and differ by one flag;
 * the task that comes back goes to the parent. While an answer is under way, the busy flag locks
 * both decision buttons and the closing of the dialog.
 */
import { FileTextIcon, GlobeIcon, type Icon, TerminalWindowIcon, XIcon } from '@phosphor-icons/react';
import { useLayoutEffect, useMemo, useState } from 'react';
import type { ApprovalKind, ApprovalRequest, RiskLevel, Task } from '../../contracts/task.ts';
import { argumentPathLabel, argumentValueLabel } from '../../contracts/tool-arguments.ts';
import {
  approvalKindLabels,
  failureText,
  IconButton,
  Modal,
  riskLevelLabels,
  type ShowToast,
  Spinner,
  TextButton,
} from '../kit/kit.ts';
import { ApprovalArguments } from './ApprovalArguments.tsx';
import { splitApprovalArguments } from './approval-texts.ts';
import './task.css';

/**
 * Kinds without an entry here get the terminal icon.
 */
const kindIcons: Partial<Record<ApprovalKind, Icon>> = {
  'external-service': GlobeIcon,
  'workspace-write': FileTextIcon,
};
/**
 * High and critical share the danger tone, so the written risk label has to tell them apart.
 */
const riskTones: Record<RiskLevel, string> = { low: 'info', medium: 'caution', high: 'danger', critical: 'danger' };

interface ApprovalDialogProps {
  task: Task;
  approval: ApprovalRequest;
  onResolved: (task: Task) => void;
  onClose: () => void;
  onToast: ShowToast;
}

/** It pops up while the user types, so it takes the focus on itself: no key typed on may decide anything. */
export function ApprovalDialog({ task, approval, onResolved, onClose, onToast }: ApprovalDialogProps) {
  const [isBusy, setBusy] = useState(false);
  const KindIcon = kindIcons[approval.kind] ?? TerminalWindowIcon;
  const tone = riskTones[approval.riskLevel];
  // Remembered by the identity of the arguments, so a change of busy does not split them again.
  const { texts, rest } = useMemo(() => splitApprovalArguments(approval.arguments), [approval.arguments]);
  // The caret stays in a text box that has lost the focus, and an input method would go on writing there.
  useLayoutEffect(() => getSelection()?.removeAllRanges(), []);

  const decide = async (approved: boolean) => {
    // Without the bridge a click has no effect, and busy is not set.
    if (!window.quillfen) return;
    setBusy(true);
    try {
      // The parent gets the new task before the message appears; a rejected request skips both.
      onResolved(await window.quillfen.resolveApproval({ approvalId: approval.id, approved, source: 'task-card' }));
      onToast(approved ? '已批准，正在恢复对应操作' : '已拒绝这项操作');
    } catch (error) {
      onToast(failureText(error, '审批处理失败'), 'failure');
      // Only a failure gives the buttons back for another try. After success busy stays on, so a
      // second click cannot answer again before the parent takes the dialog away.
      setBusy(false);
    }
  };
  // Modal gets this function too, so closing through it also waits for the answer.
  const close = () => {
    if (!isBusy) onClose();
  };

  // An empty text shows a label instead, looked up by the last part of its dotted name:
  // "edits.0.newText" becomes "newText". Without remaining arguments or risk reasons, their blocks
  // are left out.
  return (
    <Modal label={approval.title} className="approval" backdropClassName="topmost" onClose={close}>
      <header>
        <p className="hint clip">{task.title}</p>
        <KindIcon className={`icon large ${tone}`} />
        <h2>{approval.title}</h2>
        <p>{approval.description}</p>
        <IconButton label="暂时关闭审批窗口" disabled={isBusy} onClick={close}>
          <XIcon />
        </IconButton>
      </header>
      <div className="content">
        <p className="facts">
          <strong className={tone}>{riskLevelLabels[approval.riskLevel]}</strong>
          <span>{approvalKindLabels[approval.kind]}</span>
          <span>{approval.sourceLabel}</span>
        </p>
        {texts.map(({ name, text }) => (
          <figure key={name}>
            <figcaption>{argumentPathLabel(approval.toolName, name)}</figcaption>
            <pre className="code">{text || argumentValueLabel(approval.toolName, name.replace(/^.*\./, ''), text)}</pre>
          </figure>
        ))}
        {Object.keys(rest).length > 0 && <ApprovalArguments toolName={approval.toolName} args={rest} />}
        {approval.riskReasons.length > 0 && (
          <ul className="reasons">
            {approval.riskReasons.map((reason, index) => (
              <li key={index}>{reason}</li>
            ))}
          </ul>
        )}
      </div>
      <footer>
        <TextButton className="large" disabled={isBusy} onClick={() => void decide(false)}>
          拒绝
        </TextButton>
        <TextButton className="large primary" disabled={isBusy} onClick={() => void decide(true)}>
          {isBusy && <Spinner />}
          批准并继续
        </TextButton>
      </footer>
    </Modal>
  );
}

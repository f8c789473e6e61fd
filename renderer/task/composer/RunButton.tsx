/*
 * Shows the composer's single main button, which submits, queues a follow-up or stops, depending
 * on the run and on whether there is input. Its label and tooltip come from one lookup, while the
 * click action follows a separate flag, so the two conditions have to agree: running without input
 * means stopping.
 */
import { ArrowUpIcon, StopIcon } from '@phosphor-icons/react';
import { classNames, Spinner, TextButton } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { stopCurrentRun } from './use-submission.ts';

const faces = {
  dequeue: { label: '停止', hoverText: '取消当前排队' },
  stop: { label: '停止', hoverText: '停止当前轮次' },
  followUp: { label: '提交', hoverText: '提交，但不中断模型运行' },
  resume: { label: '继续', hoverText: '保存消息并继续待发送队列' },
  plan: { label: '规划', hoverText: '开始规划（Enter）' },
  agent: { label: '运行', hoverText: '运行（Enter）' },
};

/**
 * Outside a run, pending messages take precedence over the interaction mode, whose values serve
 * directly as keys of faces. During a run, input wins over stopping.
 */
function faceOf({ task, running }: ComposerScope, hasInput: boolean): keyof typeof faces {
  if (!running) return task.pendingMessages?.length ? 'resume' : task.interactionMode;
  if (hasInput) return 'followUp';
  return task.status === 'queued' ? 'dequeue' : 'stop';
}

export function RunButton({ scope, onSubmit }: { scope: ComposerScope; onSubmit: () => void }) {
  // Spaces alone are no input, but an attachment without text is.
  const hasInput = scope.prompt.trim() !== '' || scope.attachments.length > 0;
  const stops = scope.running && !hasInput;
  // Excludes stopping, so a busy scope does not block the stop button.
  const isWaiting = !stops && (scope.isBusy || scope.contextAction !== undefined);
  const { label, hoverText } = faces[faceOf(scope, hasInput)];
  const icon = stops ? <StopIcon weight="fill" /> : <ArrowUpIcon />;
  return (
    <TextButton
      className={classNames(!stops && 'primary', 'run')}
      aria-label={label}
      data-tooltip={hoverText}
      disabled={isWaiting || (!scope.running && !hasInput)}
      onClick={() => (stops ? stopCurrentRun(scope) : onSubmit())}
    >
      {isWaiting ? <Spinner /> : icon}
      <span className="fold-last">{label}</span>
      <kbd className="fold-first">Enter</kbd>
    </TextButton>
  );
}

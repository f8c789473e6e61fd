import {
  ArrowClockwiseIcon,
  CaretRightIcon,
  CheckCircleIcon,
  HourglassMediumIcon,
  LockSimpleIcon,
  StopCircleIcon,
  UsersThreeIcon,
  WarningIcon,
} from '@phosphor-icons/react';
import { type ReactElement, useState } from 'react';
import { isRetryableStatus, type Task, type TaskActivity, type TaskStatus } from '../../../contracts/task.ts';
import { IconButton, isRunning, LazyAssistantMarkdown, Spinner, taskStatusLabel } from '../../kit/kit.ts';
import { ActivityRow } from './ActivityTimeline.tsx';
import { ApprovalButton } from './ApprovalButton.tsx';
import { RunMetrics } from './RunMetrics.tsx';

/**
 * One element serves three statuses; React elements are immutable, so it can be shared between
 * rows.
 */
const failureSign = <WarningIcon className="icon danger" />;
/**
 * A status without an entry falls back to the hourglass in the row, which therefore stands for
 * every form of waiting.
 */
const stateSigns: Partial<Record<TaskStatus, ReactElement>> = {
  running: <Spinner className="running" />,
  completed: <CheckCircleIcon className="icon good" weight="fill" />,
  failed: failureSign,
  interrupted: failureSign,
  budget_exhausted: failureSign,
  cancelled: <StopCircleIcon />,
};

interface CollaborationPanelProps {
  tasks: readonly Task[];
  onStop: (subTask: Task) => void;
  onRetry: (subTask: Task) => void;
  onOpenApprovals: (subTask: Task) => void;
}

export function CollaborationPanel({ tasks, onStop, onRetry, onOpenApprovals }: CollaborationPanelProps) {
  // A single id means at most one row is unfolded, and opening another closes the first. If that
  // task leaves the list, no row matches and all are closed.
  const [expandedId, setExpandedId] = useState<string>();
  // Must stay below useState, since hooks have to run in the same order on every render, also when
  // the list is empty.
  if (tasks.length === 0) return null;
  const running = tasks.filter(isRunning).length;
  const completed = tasks.filter(({ status }) => status === 'completed').length;
  // Running tasks take over the wording. With 3 tasks, 1 running gives the text for 1 agent at
  // work; with none running and 2 completed it reads 2/3, where the third may have failed or still
  // be waiting.
  const state = running > 0 ? `${running} 个智能体正在并行核验` : `${completed}/${tasks.length} 个子任务已完成`;
  return (
    <section className="collaboration" aria-label="协作子任务">
      <header className="marked">
        <UsersThreeIcon />
        <p>
          <strong>专业协作</strong>
          <span className="hint">{`${state} · 独立上下文`}</span>
        </p>
        <span className="sign aside">
          <LockSimpleIcon />
          只读
        </span>
      </header>
      {tasks.map((task) => {
        const isExpanded = task.id === expandedId;
        // Prefers the latest activity still running, then the last one of any status. Without
        // activities it is undefined, and the row shows the status label alone.
        const step = task.activities.findLast(({ status }) => status === 'running') ?? task.activities.at(-1);
        return (
          <div key={task.id} className="sub-task" data-status={task.status}>
            <button
              type="button"
              className="fold-line marked"
              aria-expanded={isExpanded}
              onClick={() => setExpandedId(isExpanded ? undefined : task.id)}
            >
              {stateSigns[task.status] ?? <HourglassMediumIcon />}
              <b className="clip">{task.collaboration?.role || task.title}</b>
              <small className="clip">{[taskStatusLabel(task.status), step?.label].filter(Boolean).join(' · ')}</small>
              <CaretRightIcon className="icon caret" />
            </button>
            {isRunning(task) && (
              <IconButton label="停止这个协作子任务" onClick={() => onStop(task)}>
                <StopCircleIcon />
              </IconButton>
            )}
            {isRetryableStatus(task.status) && (
              <IconButton label="重新运行这个协作子任务" onClick={() => onRetry(task)}>
                <ArrowClockwiseIcon />
              </IconButton>
            )}
            {task.status === 'waiting_approval' && <ApprovalButton onOpen={() => onOpenApprovals(task)} />}
            {isExpanded && <SubTaskDetails task={task} step={step} />}
          </div>
        );
      })}
    </section>
  );
}

function SubTaskDetails({ task, step }: { task: Task; step: TaskActivity | undefined }) {
  // Looks for the last assistant message with more than white space, so a new message that is
  // still empty does not push out an earlier summary. Without one, the text below falls back to
  // the step's detail and then to a fixed line about waiting for a slot; the heading changes to
  // match.
  const summary = task.messages.findLast(({ role, content }) => role === 'assistant' && content.trim());
  return (
    <div className="fold-body">
      <h4>独立目标</h4>
      <p>{task.collaboration?.objective}</p>
      <h4>返回要求</h4>
      <p>{task.collaboration?.expectedOutput}</p>
      {task.activities.length > 0 && (
        <>
          <h4>执行轨迹</h4>
          <ol className="timeline">
            {task.activities.map((activity) => (
              <ActivityRow key={activity.id} activity={activity} isHeld={task.status === 'waiting_approval'} />
            ))}
          </ol>
        </>
      )}
      <h4>{summary ? '返回主任务的摘要' : '当前进度'}</h4>
      <LazyAssistantMarkdown
        content={summary?.content || step?.detail || '等待获得并行执行槽。'}
        streaming={summary?.status === 'streaming'}
        compact
      />
      {task.lastRun && <RunMetrics run={task.lastRun} isBrief />}
    </div>
  );
}

/*
 * Turns a list of activities into a foldable timeline. The activities are collapsed first, and
 * both the number in the summary and the rows below it come from that collapsed list. One helper
 * decides the status to show for a row, so the count of unsettled rows and the row icons follow
 * the same rule. The row component is exported because it can also draw a single activity outside
 * this timeline.
 */
import { CaretRightIcon, StopIcon } from '@phosphor-icons/react';
import { memo, type ReactNode } from 'react';
import type { ActivityStatus, TaskActivity } from '../../../contracts/task.ts';
import { activityStatusIcon, formatClockTime, isSameList } from '../../kit/kit.ts';
import { humanizeActivityDetail, humanizeActivityLabel, wasStopped } from './activity-wording.ts';
import { collapseActivities } from './collapse-activities.ts';
import { ResearchTrace } from './ResearchTrace.tsx';

/**
 * Widens the stored status for display only: 'stopped' is worked out through wasStopped and is not
 * read from the status field.
 */
type ShownStatus = ActivityStatus | 'stopped';

const statusWords: Record<ShownStatus, string> = {
  running: '进行中',
  failed: '失败',
  waiting: '等待中',
  completed: '已完成',
  stopped: '已停止',
};

interface ActivityTimelineProps {
  activities: readonly TaskActivity[];
  collapseWhenComplete?: boolean;
  /** The run waits for the user, and its running step with it. */
  isHeld?: boolean;
}

/**
 * The comparator replaces the shallow check of memo, so a new prop must be added there or its
 * changes will not redraw the timeline.
 */
export const ActivityTimeline = memo(
  ({ activities, collapseWhenComplete = false, isHeld = false }: ActivityTimelineProps) => {
    const rows = collapseActivities(activities);
    if (rows.length === 0) return null;
    // Counts shown statuses, not stored ones. With isHeld, a running row and a failed row that was
    // not stopped give 2, while a row shown as stopped adds nothing.
    const unsettled = rows.filter((row) => ['failed', 'waiting'].includes(shownStatus(row, isHeld))).length;
    // Once there is an answer, the run has found another way.
    const note = unsettled > 0 ? ` · ${unsettled} 项${collapseWhenComplete ? '未成功' : '需处理'}` : '';
    return (
      <details className="disclosure timeline" open={!collapseWhenComplete}>
        <summary>
          {`工作过程 · ${rows.length} 项${note}`}
          <CaretRightIcon className="icon caret" />
        </summary>
        <ol>
          {/* A merged row takes the id of its latest member but keeps its place. */}
          {rows.map((row, index) => (
            <ActivityRow key={index} activity={row} isHeld={isHeld}>
              {row.research && <ResearchTrace progress={row.research} isLive={!isHeld && row.status === 'running'} />}
            </ActivityRow>
          ))}
        </ol>
      </details>
    );
  },
  (before, after) =>
    before.collapseWhenComplete === after.collapseWhenComplete &&
    before.isHeld === after.isHeld &&
    isSameList(before.activities, after.activities),
);

function shownStatus(row: TaskActivity, isHeld: boolean): ShownStatus {
  // The hold is checked before wasStopped and touches running rows only; completed or failed rows
  // keep their own status under a hold.
  if (isHeld && row.status === 'running') return 'waiting';
  return wasStopped(row) ? 'stopped' : row.status;
}

interface ActivityRowProps {
  activity: TaskActivity;
  isHeld: boolean;
  children?: ReactNode;
}

/**
 * Icon, data attribute and screen reader word use the shown status. The label is worded from the
 * stored status instead, and from none while held, so it cannot be phrased as running beside a
 * waiting icon.
 */
export function ActivityRow({ activity, isHeld, children }: ActivityRowProps) {
  const status = shownStatus(activity, isHeld);
  return (
    <li className="marked" data-status={status}>
      {status === 'stopped' ? <StopIcon weight="fill" /> : activityStatusIcon(status)}
      <span className="sr-only">{statusWords[status]}</span>
      <b>{humanizeActivityLabel(activity.label, isHeld ? undefined : activity.status)}</b>
      <span>{humanizeActivityDetail(activity.detail)}</span>
      <time dateTime={activity.createdAt}>{formatClockTime(activity.createdAt)}</time>
      {children}
    </li>
  );
}

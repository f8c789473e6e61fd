import { CaretRightIcon } from '@phosphor-icons/react';
import { memo, type ReactNode } from 'react';
import type { ActivityStatus, TaskActivity } from '../../../contracts/task.ts';
import { activityStatusIcon, formatClockTime, isSameList } from '../../kit/kit.ts';
import { humanizeActivityDetail, humanizeActivityLabel } from './activity-wording.ts';
import { collapseActivities } from './collapse-activities.ts';
import { ResearchTrace } from './ResearchTrace.tsx';

const statusWords: Record<ActivityStatus, string> = {
  running: '进行中',
  failed: '失败',
  waiting: '等待中',
  completed: '已完成',
};

interface ActivityTimelineProps {
  activities: readonly TaskActivity[];
  collapseWhenComplete?: boolean;
  /** The run waits for the user, and its running step with it. */
  isHeld?: boolean;
}

export const ActivityTimeline = memo(
  ({ activities, collapseWhenComplete = false, isHeld = false }: ActivityTimelineProps) => {
    const shown = collapseActivities(activities);
    const rows = isHeld ? shown.map(holdRow) : shown;
    if (rows.length === 0) return null;
    const unsettled = rows.filter(({ status }) => status === 'failed' || status === 'waiting').length;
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
            <ActivityRow key={index} activity={row}>
              {row.research && <ResearchTrace progress={row.research} isLive={row.status === 'running'} />}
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

/** The running step of a run that waits for the user. */
export function holdRow(row: TaskActivity): TaskActivity {
  return row.status === 'running' ? { ...row, status: 'waiting' } : row;
}

export function ActivityRow({ activity, children }: { activity: TaskActivity; children?: ReactNode }) {
  return (
    <li className="marked" data-status={activity.status}>
      {activityStatusIcon(activity.status)}
      <span className="sr-only">{statusWords[activity.status]}</span>
      <ActivityCopy activity={activity} />
      <time dateTime={activity.createdAt}>{formatClockTime(activity.createdAt)}</time>
      {children}
    </li>
  );
}

function ActivityCopy({ activity }: { activity: TaskActivity }) {
  return (
    <>
      <b>{humanizeActivityLabel(activity.label)}</b>
      <span>{humanizeActivityDetail(activity.detail)}</span>
    </>
  );
}

/*
 * Shows the task's lasting goal above the composer, with its age and buttons to clear, pause or
 * resume, and edit it. Status changes are sent as a task control update, and the task that comes
 * back is handed to the scope, which in turn supplies the new goal. While a request is busy the
 * buttons are disabled.
 */
import { PauseIcon, PencilSimpleIcon, PlayIcon, TargetIcon, XIcon } from '@phosphor-icons/react';
import { useEffect, useState } from 'react';
import type { GoalStatus, TaskGoal } from '../../../contracts/task.ts';
import { formatElapsed, IconButton, Spinner, useRequests } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';

const CLOCK_TICK_MS = 1_000;

const goalTitles: Record<GoalStatus, string> = {
  active: '进行中的目标',
  blocked: '已暂停的目标',
  completed: '已完成的目标',
};
const notices = { cleared: '目标已删除', active: '目标已继续', blocked: '目标已暂停' };

export function GoalStrip({ scope, goal }: { scope: ComposerScope; goal: TaskGoal }) {
  const { isBusy, send } = useRequests(scope.onToast, scope.task.id);
  // A completed goal counts as not active, so its toggle offers to resume it, just as for a
  // blocked one.
  const isActive = goal.status === 'active';
  const toggleIcon = isActive ? <PauseIcon /> : <PlayIcon />;

  /** Without a status the goal is cleared, and its plan with it. */
  const setGoalStatus = (status?: 'active' | 'blocked') =>
    send('目标状态更新失败', async () => {
      // Pausing or resuming resends the objective and source with the new status and does not
      // mention the plan.
      const control = status
        ? { goal: { objective: goal.objective, source: goal.source, status } }
        : { goal: null, plan: null };
      // If the request fails, the await throws, so neither the task nor the success notice is
      // passed on.
      scope.onTask(await scope.requests.updateTaskControl({ taskId: scope.task.id, ...control }));
      scope.onToast(notices[status ?? 'cleared']);
    });

  return (
    <section className="strip marked" aria-label="当前持久目标">
      <TargetIcon />
      <strong>{goalTitles[goal.status]}</strong>
      <span className="clip" title={goal.objective}>
        {goal.objective}
      </span>
      <Elapsed since={goal.createdAt} />
      <IconButton label="清除目标" disabled={isBusy} onClick={() => setGoalStatus()}>
        <XIcon />
      </IconButton>
      <IconButton
        label={isActive ? '暂停目标' : '恢复目标'}
        disabled={isBusy}
        onClick={() => setGoalStatus(isActive ? 'blocked' : 'active')}
      >
        {isBusy ? <Spinner /> : toggleIcon}
      </IconButton>
      <IconButton label="编辑目标" disabled={isBusy} onClick={() => scope.onGoal()}>
        <PencilSimpleIcon />
      </IconButton>
    </section>
  );
}

/**
 * A component of its own, so that the tick each second redraws only the time and not the whole
 * strip.
 */
function Elapsed({ since }: { since: string }) {
  // Date.now is passed uncalled, so React calls it once for the first value.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), CLOCK_TICK_MS);
    return () => clearInterval(clock);
  }, []);
  return <time>{formatElapsed(since, now)}</time>;
}

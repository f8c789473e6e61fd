/*
 * Turns tasks and automations into the activity list: running tasks apart, the rest grouped by
 * day, plus the automations that need attention and an unread count. The display mode decides
 * first what is shown, and grouping and counting then work on that selection only.
 */
import { type AutomationRecord, isFinishedRun, isUnreadRun } from '../../../contracts/automations.ts';
import type { Task } from '../../../contracts/task.ts';
import { isRunning, newestFirst, timeValue } from '../../kit/kit.ts';
import { isUnreadTask, selectAutomationUnread } from '../state/selectors.ts';
import type { ReadMarks } from '../state/shell-state.ts';

export type ActivityDisplayMode = 'priority' | 'pinned' | 'scheduled';

export interface ActivityList {
  running: Task[];
  days: [label: string, tasks: Task[]][];
  automations: AutomationRecord[];
  unreadCount: number;
}

const DAY_MS = 86_400_000;
const WEEKDAYS = '日一二三四五六';

export function activityDayLabel(time: string, now = new Date()): string {
  // Copies the date first, because `setHours` changes the object it is called on.
  const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);
  const date = new Date(timeValue(time));
  // Rounded, since a day on which the clocks change is not 24 hours long.
  const days = Math.round((midnight(now) - midnight(date)) / DAY_MS);
  // Times later than today also land here.
  if (days <= 0) return '今天';
  // One to six days back gives a weekday, where `getDay` 0 picks 日. Seven days back would repeat
  // today's weekday, so the date takes over; `getMonth` counts from 0, hence the 1.
  return days < 7 ? `星期${WEEKDAYS[date.getDay()]}` : `${date.getMonth() + 1}月${date.getDate()}日`;
}

function needsAttention({ status, runs }: AutomationRecord): boolean {
  // A paused automation stays listed while a run is unfinished or unread.
  return status === 'active' || runs.some((run) => !isFinishedRun(run) || isUnreadRun(run));
}

export function buildActivityList(
  tasks: Task[],
  allAutomations: AutomationRecord[],
  mode: ActivityDisplayMode,
  marks: ReadMarks,
): ActivityList {
  // In `scheduled` mode no task passes. `filter` returns a new array, so the sort leaves the
  // caller's order alone.
  const shown = tasks
    .filter((task) => mode === 'priority' || (mode === 'pinned' && task.pinnedAt))
    .sort((a, b) => newestFirst(a.updatedAt, b.updatedAt));
  const automations = mode === 'pinned' ? [] : allAutomations.filter(needsAttention);

  // A Map keeps insertion order, so sorted tasks yield the days newest first.
  const days = new Map<string, Task[]>();
  for (const task of shown.filter((other) => !isRunning(other))) {
    const label = activityDayLabel(task.updatedAt);
    if (!days.has(label)) days.set(label, []);
    days.get(label)?.push(task);
  }
  return {
    running: shown.filter(isRunning),
    days: [...days],
    automations,
    unreadCount: shown.filter((task) => isUnreadTask(task, marks)).length + selectAutomationUnread({ automations }),
  };
}

/*
 * Turns the states of automations and their runs into what the panel shows: a word, an icon and,
 * for some, a tone. The tables are records over every status, so a status added to the contracts
 * fails type checking until it has a look here. `automationStanding` gives the key for the first
 * table, which has two states more than a record can store, because they are worked out from the
 * shell's tasks.
 */
import {
  CheckCircleIcon,
  ClockIcon,
  HourglassIcon,
  type Icon,
  PauseCircleIcon,
  SkipForwardCircleIcon,
  StopCircleIcon,
  WarningCircleIcon,
} from '@phosphor-icons/react';
import type { AutomationRecord, AutomationRunStatus, AutomationStatus } from '../../../contracts/automations.ts';
import type { EnvironmentMode } from '../../../contracts/task.ts';
import { findTask } from '../../shell/state/selectors.ts';
import type { ShellState } from '../../shell/state/shell-state.ts';

interface StatusLook {
  word: string;
  Sign: Icon;
  tone?: 'good' | 'caution' | 'danger';
}

type AutomationStanding = AutomationStatus | 'task-archived' | 'task-deleted';

export const automationStandings: Record<AutomationStanding, StatusLook> = {
  active: { word: '运行中', Sign: ClockIcon, tone: 'good' },
  paused: { word: '已暂停', Sign: PauseCircleIcon },
  completed: { word: '已完成', Sign: CheckCircleIcon },
  'task-archived': { word: '目标任务已归档', Sign: WarningCircleIcon, tone: 'danger' },
  'task-deleted': { word: '目标任务已删除', Sign: WarningCircleIcon, tone: 'danger' },
};

/** The automation's status, unless the task that it returns to is out of reach and its next run would fail. */
export function automationStanding(state: ShellState, record: AutomationRecord): AutomationStanding {
  const { status, destination, taskId } = record;
  // A paused or completed record keeps its own status even when its task is gone. Only an active
  // one that returns to an existing task is looked up.
  if (status !== 'active' || destination !== 'existing-task') return status;
  const task = findTask(state, taskId);
  if (!task) return 'task-deleted';
  return task.archivedAt ? 'task-archived' : status;
}

export const runStatuses: Record<AutomationRunStatus, StatusLook> = {
  completed: { word: '已完成', Sign: CheckCircleIcon, tone: 'good' },
  failed: { word: '失败', Sign: WarningCircleIcon, tone: 'danger' },
  running: { word: '运行中', Sign: ClockIcon },
  queued: { word: '排队中', Sign: HourglassIcon },
  skipped: { word: '已跳过', Sign: SkipForwardCircleIcon },
  cancelled: { word: '已停止', Sign: StopCircleIcon },
};

export const environmentWords: Record<EnvironmentMode, string> = { local: 'Local', worktree: 'Worktree' };

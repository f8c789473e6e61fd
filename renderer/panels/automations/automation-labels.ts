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
import type { AutomationRunStatus, AutomationStatus } from '../../../contracts/automations.ts';
import type { EnvironmentMode } from '../../../contracts/task.ts';

interface StatusLook {
  word: string;
  Sign: Icon;
  tone?: 'good' | 'caution' | 'danger';
}

export const automationStatuses: Record<AutomationStatus, StatusLook> = {
  active: { word: '运行中', Sign: ClockIcon, tone: 'good' },
  paused: { word: '已暂停', Sign: PauseCircleIcon },
  completed: { word: '已完成', Sign: CheckCircleIcon },
};

export const runStatuses: Record<AutomationRunStatus, StatusLook> = {
  completed: { word: '已完成', Sign: CheckCircleIcon, tone: 'good' },
  failed: { word: '失败', Sign: WarningCircleIcon, tone: 'danger' },
  running: { word: '运行中', Sign: ClockIcon },
  queued: { word: '排队中', Sign: HourglassIcon },
  skipped: { word: '已跳过', Sign: SkipForwardCircleIcon },
  cancelled: { word: '已停止', Sign: StopCircleIcon },
};

export const environmentWords: Record<EnvironmentMode, string> = { local: 'Local', worktree: 'Worktree' };

/*
 * Draws the two kinds of row in the activity view, one for a task and one for an automation. Both
 * choose a sign, a time and a phrase from their record and hand them to a shared row, which takes
 * care of the click, the keyboard and the unread mark. Opening a row marks its record as read
 * through the shell and then goes to the matching page.
 */
import {
  CalendarBlankIcon,
  ChatTextIcon,
  CheckIcon,
  CircleNotchIcon,
  ClockIcon,
  FolderIcon,
  ShieldCheckIcon,
  WarningIcon,
} from '@phosphor-icons/react';
import { memo, type ReactNode } from 'react';
import { type AutomationRecord, type AutomationRunStatus, isUnreadRun } from '../../../contracts/automations.ts';
import type { Task, TaskStatus } from '../../../contracts/task.ts';
import {
  baseName,
  classNames,
  clickOnEnterOrSpace,
  formatRelativeTime,
  formatTimeUntil,
  IconButton,
  Spinner,
  scheduleSummaryLabel,
  taskStatusLabel,
} from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';
import { isClickOnRow } from './row-pointer.ts';
import { troubledStatuses } from './sections.ts';

/**
 * Covers the statuses of a task that is waiting or under way. A status with no entry here falls
 * back, in ActivityTaskItem, to its general label with a warning or a check sign.
 */
const activeStates: Partial<Record<TaskStatus, { phrase: string; sign: ReactNode }>> = {
  waiting_input: { phrase: '需要你的回复', sign: <ChatTextIcon className="icon info" /> },
  waiting_approval: { phrase: '需要你的授权', sign: <ShieldCheckIcon className="icon caution" /> },
  running: { phrase: '正在运行', sign: <Spinner /> },
  queued: { phrase: '等待运行', sign: <CircleNotchIcon /> },
};

/**
 * A run status with no entry here is shown with the general phrase for an updated plan.
 */
const runPhrases: Partial<Record<AutomationRunStatus, string>> = {
  running: '正在运行',
  failed: '运行失败',
  completed: '运行完成',
  queued: '等待运行',
};

interface ItemProps {
  sign: ReactNode;
  title: string;
  time: string;
  unread: boolean;
  current?: boolean;
  onOpen: () => void;
  action?: ReactNode;
  children: ReactNode;
}

/**
 * The row is a div with the button role because HTML does not allow the action button to stand
 * inside a real button. For the same reason a click opens the row only if isClickOnRow accepts it,
 * and tabIndex and the key handler supply what a real button would bring along.
 */
function Item({ sign, title, time, unread, current, onOpen, action, children }: ItemProps) {
  return (
    <div
      className={classNames('row activity-item', unread && 'unread')}
      role="button"
      tabIndex={0}
      aria-current={current || undefined}
      onClick={(event) => isClickOnRow(event) && onOpen()}
      onKeyDown={clickOnEnterOrSpace}
    >
      {sign}
      <b className="clip" title={title}>
        {title}
      </b>
      <time>{time}</time>
      <small>{children}</small>
      {unread && <i className="unread-mark" role="img" aria-label="未读" title="未读" />}
      {action}
    </div>
  );
}

/**
 * The memo compares props one by one. Time, unread and current are plain values, so a row is drawn
 * again only when one of them changes or the task is another object. Passing a new object or
 * function from the parent would undo this.
 */
export const ActivityTaskItem = memo(function ActivityTaskItem({
  task,
  ...item
}: { task: Task } & Pick<ItemProps, 'time' | 'unread' | 'current'>) {
  const shell = useShell();
  const { phrase, sign } = activeStates[task.status] ?? {
    phrase: taskStatusLabel(task.status),
    sign: troubledStatuses.has(task.status) ? <WarningIcon className="icon danger" /> : <CheckIcon />,
  };
  const open = () => {
    shell.markTaskRead(task);
    shell.goToTask(task.id);
  };
  // This is false for a read task, which React draws as nothing, so the button goes away together
  // with the unread mark.
  const readButton = item.unread && (
    <IconButton className="small" label="标为已读" onClick={() => shell.markTaskRead(task)}>
      <CheckIcon />
    </IconButton>
  );
  return (
    <Item sign={sign} title={task.title} onOpen={open} action={readButton} {...item}>
      <FolderIcon />
      <span className="clip">
        {task.environment.branch || baseName(task.workspacePath) || task.professionalProfile || '个人空间'}
      </span>
      <span>{phrase}</span>
    </Item>
  );
});

export function ActivityAutomationItem({ automation }: { automation: AutomationRecord }) {
  const shell = useShell();
  // Takes the first run as the newest, so the runs must be ordered newest first. With no run at
  // all, the row shows the time until the next run and the schedule in place of the last run's
  // time and result.
  const [newest] = automation.runs;
  const open = () => {
    // Names the automation and no single run, which fits the unread mark: that one shows as soon
    // as any run of the automation is unread.
    shell.markRunsRead({ automationId: automation.id });
    shell.showActivity(false);
    shell.openAutomations();
  };
  return (
    <Item
      sign={<ClockIcon />}
      title={automation.name}
      time={newest ? formatRelativeTime(newest.triggeredAt) : formatTimeUntil(automation.nextRunAt ?? '')}
      unread={automation.runs.some(isUnreadRun)}
      onOpen={open}
    >
      <CalendarBlankIcon />
      <span>{newest ? (runPhrases[newest.status] ?? '计划已更新') : scheduleSummaryLabel(automation.schedule)}</span>
    </Item>
  );
}

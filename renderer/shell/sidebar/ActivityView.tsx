/*
 * Lists tasks and automations by what is going on, as the alternative to the sidebar's normal
 * lists. The active tasks, the automations, the chosen mode and the read marks go into
 * buildActivityList, and the groups it returns are drawn in order: running, days, automations. The
 * menu changes the mode or acts on all tasks through the shell, and the changed state leads to a
 * new list.
 */
import {
  ArchiveIcon,
  BellIcon,
  ChecksIcon,
  ClockIcon,
  type Icon,
  PushPinIcon,
  SlidersHorizontalIcon,
  TrayIcon,
} from '@phosphor-icons/react';
import { Fragment, useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { EmptyState, formatRelativeTime, type MenuEntry, TextButton } from '../../kit/kit.ts';
import { useReadMarks, useShell, useShellState } from '../shell-context.ts';
import { isUnreadTask, selectActiveTasks, selectShownTaskId } from '../state/selectors.ts';
import { ActivityAutomationItem, ActivityTaskItem } from './ActivityItems.tsx';
import { type ActivityDisplayMode, buildActivityList } from './activity-list.ts';
import { MenuButton } from './MenuButton.tsx';

const MENU_WIDTH_PX = 200;

const displayModes: { mode: ActivityDisplayMode; label: string; Sign: Icon }[] = [
  { mode: 'priority', label: '优先事项部分', Sign: TrayIcon },
  { mode: 'pinned', label: '置顶', Sign: PushPinIcon },
  { mode: 'scheduled', label: '已安排', Sign: ClockIcon },
];

/** The sidebar's second face: what needs the user. */
export function ActivityView() {
  const shell = useShell();
  // Kept in the component, so the choice lasts only while the view is mounted. Sidebar removes the
  // view when the activity is closed, and the next opening starts at 'priority' again.
  const [shownMode, setShownMode] = useState<ActivityDisplayMode>('priority');
  const tasks = useShellState(selectActiveTasks);
  const selectedId = useShellState(selectShownTaskId);
  // The same marks serve the list with its unread count and the unread flag of each row, so both
  // are judged from one state.
  const marks = useReadMarks();
  // The call to useShellState among the arguments is a hook like the others. It must run on every
  // render, so this call cannot move behind a condition.
  const { running, days, automations, unreadCount } = buildActivityList(
    tasks,
    useShellState((state) => state.automations),
    shownMode,
    marks,
  );

  // Built on each render, so the check mark and the disabled entries follow the present state.
  // Marking as read depends on the unread count of the built list, while archiving depends on all
  // active tasks, even those the chosen mode leaves out.
  const menuEntries: MenuEntry[] = [
    { heading: '显示' },
    ...displayModes.map(({ mode, label, Sign }) => ({
      label,
      icon: <Sign />,
      checked: mode === shownMode,
      run: () => setShownMode(mode),
    })),
    'separator',
    { label: '全部标为已读', icon: <ChecksIcon />, disabled: unreadCount === 0, run: shell.markAllRead },
    { label: '归档聊天', icon: <ArchiveIcon />, disabled: tasks.length === 0, run: () => void shell.archiveAll() },
  ];
  // Shared by the running group and the day groups. The time is formatted here and passed as text,
  // so a memoized row is spared a new drawing as long as the wording stays the same.
  const taskItem = (task: Task) => (
    <ActivityTaskItem
      key={task.id}
      task={task}
      time={formatRelativeTime(task.updatedAt)}
      unread={isUnreadTask(task, marks)}
      current={task.id === selectedId}
    />
  );

  // The empty state appears only if all three groups are empty. With 0 running tasks, 0 days and 1
  // automation the sum is 1, and only the automation group is drawn.
  return (
    <section className="activity" aria-label="活动">
      <div className="group-title">
        <strong>活动</strong>
        <MenuButton label="显示活动选项" menuLabel="活动显示选项" entries={menuEntries} width={MENU_WIDTH_PX}>
          <SlidersHorizontalIcon />
        </MenuButton>
      </div>
      {running.length > 0 && (
        <h3 className="group-title">
          正在运行
          {unreadCount > 0 && (
            <TextButton className="quiet small" onClick={shell.markAllRead}>
              全部已读
            </TextButton>
          )}
        </h3>
      )}
      {running.map(taskItem)}
      {days.map(([label, dayTasks]) => (
        <Fragment key={label}>
          <h3 className="group-title">{label}</h3>
          {dayTasks.map(taskItem)}
        </Fragment>
      ))}
      {automations.length > 0 && <h3 className="group-title">自动化</h3>}
      {automations.map((automation) => (
        <ActivityAutomationItem key={automation.id} automation={automation} />
      ))}
      {running.length + days.length + automations.length === 0 && (
        <EmptyState icon={BellIcon} title="暂时没有任务记录" text="新建任务后，会按优先级和日期自动整理在这里。" />
      )}
    </section>
  );
}

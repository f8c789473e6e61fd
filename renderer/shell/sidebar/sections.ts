/*
 * Turns the flat task and project lists into the sidebar's pinned, project and recent sections.
 * Tasks are first put in manual order and wrapped as entries with a rank and a time; projects then
 * gather their members and take the highest of both. Pinned entries are split off, and an unpinned
 * task that no listed project holds goes to the recent ones. Sorting works on copies, so the
 * inputs keep their order.
 */
import type { RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task, TaskStatus } from '../../../contracts/task.ts';
import { inProject, isRunning, timeValue } from '../../kit/kit.ts';
import { isChangedSinceRead } from '../state/selectors.ts';
import type { ReadMarks } from '../state/shell-state.ts';
import type { SidebarSortMode } from './preferences.ts';

export const troubledStatuses: ReadonlySet<TaskStatus> = new Set(['failed', 'interrupted', 'budget_exhausted']);

interface Ranked {
  /** `task:` and the id, or `project:` and the project's key. */
  key: string;
  attention: number;
  recency: number;
}

export interface TaskEntry extends Ranked {
  kind: 'task';
  task: Task;
}

export interface ProjectEntry extends Ranked {
  kind: 'project';
  project: RecentWorkspace;
  pinned: boolean;
  /** Without the pinned ones, which stand in their own section. */
  tasks: Task[];
}

export type PinnedEntry = TaskEntry | ProjectEntry;

export interface SidebarSections {
  /** The base of every task list. */
  orderedTasks: Task[];
  pinned: PinnedEntry[];
  projects: ProjectEntry[];
  recent: TaskEntry[];
}

export interface SidebarOrder {
  pinnedSort: SidebarSortMode;
  projectSort: SidebarSortMode;
  recentSort: SidebarSortMode;
  pinnedProjects: string[];
  projectOrder: string[];
  pinnedOrder: string[];
  taskOrder: string[];
}

/**
 * Lower-cased, so `/A/b` and `/a/b` share a key; `pinnedProjects` and `projectOrder` are matched
 * against this form.
 */
export const projectKey = ({ path }: RecentWorkspace) => path.toLowerCase();
export const taskEntryKey = ({ id }: Task) => `task:${id}`;

/**
 * The first match wins: a failed task ranks 2 while its change is unread and drops to 1 once it is
 * read.
 */
export function attentionRank(task: Task, marks: ReadMarks): number {
  if (isRunning(task)) return 3;
  if (isChangedSinceRead(task, marks)) return 2;
  return troubledStatuses.has(task.status) ? 1 : 0;
}

/** Items that the order does not name follow the others as they came. */
function inManualOrder<Item>(items: Item[], order: string[], keyOf: (item: Item) => string): Item[] {
  const places = new Map(order.map((key, place) => [key, place]));
  // Unnamed items share the place after the last named one, and the stable sort keeps their
  // sequence: with two keys in the order they get place 2.
  const placeOf = (item: Item) => places.get(keyOf(item)) ?? order.length;
  return items.toSorted((a, b) => placeOf(a) - placeOf(b));
}

function sorted<Entry extends Ranked>(manual: Entry[], assembled: Entry[], mode: SidebarSortMode): Entry[] {
  if (mode === 'manual') return manual;
  // Equal attention gives 0, which lets recency decide; in recent mode recency alone counts,
  // latest first.
  return assembled.toSorted((a, b) => (mode === 'priority' ? b.attention - a.attention : 0) || b.recency - a.recency);
}

export function buildSections(
  tasks: Task[],
  listed: RecentWorkspace[],
  order: SidebarOrder,
  marks: ReadMarks,
): SidebarSections {
  const orderedTasks = inManualOrder(tasks, order.taskOrder, ({ id }) => id);
  const taskEntries = orderedTasks.map(
    (task): TaskEntry => ({
      kind: 'task',
      key: taskEntryKey(task),
      task,
      attention: attentionRank(task, marks),
      recency: timeValue(task.updatedAt),
    }),
  );

  // Holds the entry objects themselves, so the lookup for `recent` depends on both using the same
  // `taskEntries`.
  const inSomeProject = new Set<TaskEntry>();
  const projectEntries = listed.map((project): ProjectEntry => {
    const contains = inProject(project.path);
    const members = taskEntries.filter(({ task }) => contains(task));
    for (const member of members) inSomeProject.add(member);
    // Attention and recency count pinned members too, though `tasks` leaves them out. The leading
    // 0 keeps a project without members from ranking at -Infinity.
    return {
      kind: 'project',
      key: `project:${projectKey(project)}`,
      project,
      pinned: order.pinnedProjects.includes(projectKey(project)),
      tasks: members.map(({ task }) => task).filter(({ pinnedAt }) => !pinnedAt),
      attention: Math.max(0, ...members.map(({ attention }) => attention)),
      recency: Math.max(timeValue(project.lastOpenedAt), ...members.map(({ recency }) => recency)),
    };
  });

  // Projects before tasks is the sequence that remains between entries the manual order does not
  // name, and between full ties in the other modes.
  const pinned = [
    ...projectEntries.filter((entry) => entry.pinned),
    ...taskEntries.filter(({ task }) => task.pinnedAt),
  ];
  const projects = projectEntries.filter((entry) => !entry.pinned);
  const recent = taskEntries.filter((entry) => !entry.task.pinnedAt && !inSomeProject.has(entry));
  return {
    orderedTasks,
    pinned: sorted(
      inManualOrder(pinned, order.pinnedOrder, ({ key }) => key),
      pinned,
      order.pinnedSort,
    ),
    // Priority puts pinned projects first, and those stand in their own section: what remains is the manual order.
    projects: sorted(
      inManualOrder(projects, order.projectOrder, ({ project }) => projectKey(project)),
      projects,
      order.projectSort === 'recent' ? 'recent' : 'manual',
    ),
    recent: sorted(recent, recent, order.recentSort),
  };
}

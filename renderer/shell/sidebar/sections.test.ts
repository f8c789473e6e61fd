/*
 * Checks how tasks and projects spread over the sidebar's lists, when a dragged entry changes its
 * place, and how days are named. The `sections` helper builds the lists from fixed tasks in two
 * nested folders, and a test passes just the order fields it varies. The drag and day tests call
 * their functions directly with literal values.
 */
import { expect, test } from 'vitest';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { activityDayLabel } from './activity-list.ts';
import { reorderByPointer } from './reorder.ts';
import { buildSections, type SidebarOrder } from './sections.ts';

const day = (date: number) => new Date(2026, 2, date, 12).toISOString();
const task = (id: string, date: number, fields: Partial<Task> = {}, folder = '/a'): Task => ({
  ...createTaskRecord(id, folder),
  id,
  updatedAt: day(date),
  ...fields,
});

const tasks = [
  task('failed', 3, { pinnedAt: day(1), status: 'failed' }),
  task('running', 1, { pinnedAt: day(1), status: 'running' }),
  task('unread', 9, {}, '/a/b'),
  task('plain', 2),
];
const projects = ['/a', '/a/b'].map((path) => ({ name: path, path, lastOpenedAt: day(1) }));

function sections(order: Partial<SidebarOrder>) {
  const manual = { pinnedSort: 'manual', projectSort: 'manual', recentSort: 'manual' } as const;
  const lists = {
    pinnedProjects: ['/a/b'],
    projectOrder: [],
    pinnedOrder: ['gone', 'task:running'],
    taskOrder: ['plain'],
  };
  return buildSections(
    tasks,
    projects,
    { ...manual, ...lists, ...order },
    { activityBaseline: day(5), activityReadAt: {} },
  );
}

// `gone` matches no entry, and unnamed entries follow `task:running`. By recency the project comes
// first, since it takes day 9 from its task `unread`.
test.each([
  ['manual', ['task:running', 'project:/a/b', 'task:failed']],
  ['recent', ['project:/a/b', 'task:failed', 'task:running']],
  ['priority', ['task:running', 'project:/a/b', 'task:failed']],
] as const)('pinned entries in %s order', (pinnedSort, keys) => {
  expect(sections({ pinnedSort }).pinned.map(({ key }) => key)).toEqual(keys);
});

test('a task of two nested projects shows under both, and a pinned one under neither', () => {
  const groups = sections({ pinnedProjects: [], projectOrder: ['/a/b'] }).projects;
  expect(groups.map((group) => group.tasks.map(({ id }) => id))).toEqual([['unread'], ['plain', 'unread']]);
});

// A move down takes effect between 0.61 and 0.62 of the hovered row, a move up between 0.39 and
// 0.38.
test.each([
  ['a', 'b', 0.61, undefined],
  ['a', 'b', 0.62, 'bac'],
  ['c', 'a', 0.39, undefined],
  ['c', 'a', 0.38, 'cab'],
  ['x', 'a', 0, undefined],
])('%s dragged over %s at %f gives %s', (dragged, hovered, share, order) => {
  expect(reorderByPointer(['a', 'b', 'c'], dragged, hovered, share)?.join('')).toBe(order);
});

// Noon on the 11th is only some twelve hours before the given time, yet no longer today: calendar
// days count.
test('days are named by their distance from today', () => {
  const labels = [13, 12, 11, 5].map((date) => activityDayLabel(day(date), new Date(2026, 2, 12, 0, 5)));
  expect(labels).toEqual(['今天', '今天', '星期三', '3月5日']);
});

/*
 * Pins the kit's helpers at the values where their result changes: rounding, path separators, time
 * zones, shortcut conflicts and menu rules. Most cases are plain calls compared with literal
 * results, so a changed wording has to be changed here too. Only the relative times need a fake
 * clock, which is put back after each test.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import {
  acceleratorFromEvent,
  baseName,
  boxAt,
  createTaskRecord,
  fileTypeBadge,
  findShortcutConflicts,
  formatAccelerator,
  formatDuration,
  formatElapsed,
  formatRelativeTime,
  formatTokenCount,
  parentPath,
  placeBelow,
  rubberBand,
  scheduleSummaryLabel,
  shownEntries,
  taskInProject,
} from './kit.ts';

afterEach(() => vi.useRealTimers());

test.each([
  [-600, '刚刚'],
  [29, '刚刚'],
  [30, '1 分钟前'],
  [3570, '1 小时前'],
  [86_400, '1 天前'],
])('%i seconds ago reads %s', (seconds, text) => {
  // The clock stands still, so that "now" is the same here and inside the helper; otherwise a few
  // milliseconds could tip a case at the boundary. A time in the future reads as just now, and
  // 3570 s, which is 59.5 minutes, already reads as an hour.
  vi.useFakeTimers();
  expect(formatRelativeTime(new Date(Date.now() - seconds * 1000).toISOString())).toBe(text);
});

test('figures are worded at their boundaries', () => {
  expect(formatElapsed(new Date(0).toISOString(), 3_605_000)).toBe('1h 0m 5s');
  // 119,800 ms rounds to 120 s and has to carry over into "2m 0s", not read "1m 60s".
  expect([999, 1500, 12_400, 119_800].map(formatDuration)).toEqual(['999 ms', '1.5 s', '12 s', '2m 0s']);
  expect([999, 46_240, 128_000, 1_250_000].map(formatTokenCount)).toEqual(['999', '46.2k', '128k', '1.25M']);
  // 52 under 252 comes out 11.44 under; 152 under comes out only 18 under, where the same ratio
  // would give 33.44.
  expect([rubberBand(200, 252), rubberBand(100, 252)]).toEqual([240.56, 234]);
});

test('paths', () => {
  expect(['/', 'C:\\data\\maps\\'].map(baseName)).toEqual(['/', 'maps']);
  expect(['.', 'a', 'a/b/c'].map(parentPath)).toEqual(['.', '.', 'a/b']);
  const badges = ['plots.CSV', 'notes', 'a.tar.gz'].map((name) => fileTypeBadge({ name, kind: 'other' }));
  expect(badges).toEqual(['CSV', 'FILE', 'GZ']);
});

// Case, slash direction and a trailing separator do not count, a folder that merely begins with
// the same letters is no match, and an empty project path holds no task.
test.each([
  ['d:/data/soil/plots', 'D:\\Data\\Soil\\', true],
  ['d:/data/soil2', 'D:\\Data\\Soil\\', false],
  ['/work', '', false],
])('a task in %s and the project %s: %s', (folder, project, expected) => {
  // The workspace path lies outside the project, so the match has to come from the folder the task
  // was created with.
  const inWorktree = { ...createTaskRecord('', folder), workspacePath: '/worktrees/1' };
  expect(taskInProject(inWorktree, project)).toBe(expected);
});

describe('shortcuts', () => {
  // The Command key is recorded as Ctrl, and a press that tells only its `key` is still mapped
  // where possible, "+" to `Equal`. Enter, and a letter without a modifier, give no shortcut.
  test.each<[KeyboardEventInit, string | undefined]>([
    [{ code: 'KeyP', shiftKey: true, metaKey: true }, 'Ctrl+Shift+KeyP'],
    [{ key: '+', ctrlKey: true }, 'Ctrl+Equal'],
    [{ key: 'é', ctrlKey: true }, undefined],
    [{ code: 'Enter', ctrlKey: true }, undefined],
    [{ code: 'KeyK' }, undefined],
  ])('%j is %s', (press, accelerator) => {
    expect(acceleratorFromEvent(new KeyboardEvent('keydown', press))).toBe(accelerator);
  });

  test('are shown for the platform and checked for conflicts', () => {
    expect([formatAccelerator('Ctrl+Shift+KeyP', true), formatAccelerator('Ctrl+Equal', false)]).toEqual([
      '⌘⇧P',
      'Ctrl++',
    ]);
    // The palette is not mentioned in the argument, so its default takes part in the check; the
    // empty list below removes that default, and the conflict with it.
    expect([...findShortcutConflicts({ settings: ['Ctrl+KeyK'] })]).toEqual([
      ['Ctrl+KeyK', ['commandPalette', 'settings']],
    ]);
    expect(findShortcutConflicts({ commandPalette: [], settings: ['Ctrl+KeyK'] }).size).toBe(0);
  });
});

test('schedules are worded in their own zone', () => {
  const timezone = 'Asia/Shanghai';
  const runAt = '2026-03-04T16:05:00.000Z';
  // 16:05 UTC is 00:05 on the next day in Shanghai, which is eight hours ahead.
  expect(scheduleSummaryLabel({ type: 'once', runAt, timezone })).toBe('单次 · 3/5 00:05');
  const rrule = 'FREQ=WEEKLY;INTERVAL=2;BYHOUR=9';
  // Without BYMINUTE the minutes read 00; they are not taken from the start time, which has 05.
  expect(scheduleSummaryLabel({ type: 'rrule', startsAt: runAt, rrule, timezone })).toBe('每 2 周 · 09:00');
});

test('a menu stays inside the window and has no idle rules', () => {
  const nearCorner = boxAt({ left: 20, top: window.innerHeight - 50 });
  // 300 does not fit into the 50 below the point, so the menu opens upwards: 50 + 300 and a gap of
  // 6 make 356.
  expect(placeBelow(nearCorner)({ width: 228, height: 300 })).toEqual({ left: 8, top: window.innerHeight - 356 });
  const item = { heading: '显示' };
  // Once the `false` between them is gone, two rules stand side by side, and only the one before
  // the item stays. The rules at both ends go as well.
  expect(shownEntries([false, 'separator', item, 'separator', false, 'separator', item, 'separator'])).toEqual([
    item,
    'separator',
    item,
  ]);
});

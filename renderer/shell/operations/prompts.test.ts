/*
 * Checks which task a prompt belongs to when texts are typed, seeded or refused while the user
 * moves between tasks. Each test drives a real shell through `openBox`, which plays the part of
 * the composer, and reads the box's text back from the store. The order of calls matters: a text
 * belongs to the task that was shown when it was typed, and showing a task is what takes its
 * waiting prompt.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { createShell } from '../shell.ts';
import { emptySettings } from '../state/initial-state.ts';
import { selectShownTaskId } from '../state/selectors.ts';
import { withTasks } from './records.ts';

/**
 * The id doubles as the title, and is set after the spread to replace the id that the record came
 * with.
 */
const task = (id: string, fields: Partial<Task> = {}): Task => ({ ...createTaskRecord(id, '/soil'), id, ...fields });

/** A shell whose prompt box does what the composer does: it tells its text, and takes what waits for the shown task. */
function openBox() {
  const shell = createShell();
  const recentWorkspaces = [{ name: 'soil', path: '/soil', lastOpenedAt: '' }];
  shell.store.set({
    booted: true,
    settings: { ...emptySettings, workspacePath: '/soil', recentWorkspaces },
    ...withTasks([task('a'), task('b')]),
    selectedId: 'a',
  });
  const text = () => shell.store.get().promptDraft;
  // A waiting prompt is taken and its result noted as the new text. Otherwise the old text is
  // noted again, which leaves its owner alone unless that task is gone.
  const show = (taskId: string) => {
    shell.selectTask(taskId);
    if (shell.store.get().initialPrompts[taskId]) shell.notePromptDraft(shell.takeInitialPrompt(taskId, text()));
    else shell.notePromptDraft(text());
    return text();
  };
  return { shell, show, type: shell.notePromptDraft };
}

beforeEach(() => localStorage.clear());

test('a text that comes with another task leaves what was typed to the task in which it was typed', () => {
  const { shell, show, type } = openBox();
  type('写到一半');
  expect(show('b')).toBe('写到一半');
  shell.store.set(({ tasks }) => withTasks([task('new'), ...tasks]));
  shell.seedPrompt('new', '请创建图像：剖面');
  expect(show('new')).toBe('请创建图像：剖面');
  expect(show('b')).toBe('请创建图像：剖面');
  // Showing 'a' takes back its waiting text and sends the image prompt in the box to 'new', where
  // it was noted. That is why the last step finds it there again.
  expect(show('a')).toBe('写到一半');
  expect(show('new')).toBe('请创建图像：剖面');
});

test('in the same task it stands before what is typed, once', () => {
  const { shell, show, type } = openBox();
  type('只要近三年的');
  // On the second press the box already starts with the seeded line, so `putBefore` returns the
  // text unchanged instead of adding the line again.
  for (let press = 0; press < 2; press++) {
    shell.seedPrompt('a', '继续检索');
    expect(show('a')).toBe('继续检索\n只要近三年的');
  }
});

test.each([
  ['waits while another task shows', {}, 'b', '新的', '被拒的'],
  ['joins what is typed when its task is archived', { archivedAt: '2026-01-01' }, 'b', '被拒的\n新的', ''],
])('a refused prompt %s', (_name, fields, shown, there, later) => {
  const { shell, show, type } = openBox();
  show(shown);
  type('新的');
  shell.changeTask('a', (old) => ({ ...old, ...fields }));
  shell.returnPrompt('a', '被拒的');
  // In the first case 'a' still has a box, so the prompt waits there. Once 'a' is archived the
  // prompt goes to the shown 'b' and stands before the typed text.
  expect([selectShownTaskId(shell.store.get()), show(shown)]).toEqual([shown, there]);
  if (later) expect(show('a')).toBe(later);
});

test('a text typed while its task was being created belongs to the stored task', () => {
  const { shell, show, type } = openBox();
  shell.store.set(({ tasks }) => ({ ...withTasks([task('draft'), ...tasks]), selectedId: 'draft' }));
  type('新任务的话');
  shell.store.set({ ...withTasks([task('stored'), task('a'), task('b')]), selectedId: 'stored' });
  // Noting the unchanged text moves its ownership from the vanished 'draft' to 'stored'. Without
  // this step, showing 'a' would join both texts in one box.
  show('stored');
  shell.seedPrompt('a', '继续检索');
  expect([show('a'), show('stored')]).toEqual(['继续检索', '新任务的话']);
});

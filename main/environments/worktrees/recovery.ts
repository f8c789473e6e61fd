// Settles the changes that a crash, a quit or a failed undoing has left half done.

import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '../../../contracts/errors.ts';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { gitPath } from '../git/queries.ts';
import { entryAt } from '../paths.ts';
import { archive } from './archiving.ts';
import {
  type ChangeKind,
  type ChangeKindName,
  type ChangeNote,
  findNote,
  listNotes,
  removeNote,
  removeUnwrittenNotes,
  UNDONE_LATER,
  writeNote,
} from './change-note.ts';
import { creation } from './creation.ts';
import { toLocal } from './handoff-to-local.ts';
import { toWorktree } from './handoff-to-worktree.ts';
import type { WorktreeHome, WorktreeTask } from './worktree-home.ts';

const kinds: Record<ChangeKindName, ChangeKind> = {
  creation,
  archive,
  'to-local': toLocal,
  'to-worktree': toWorktree,
};

const isHandoff = ({ kind }: ChangeNote) => kind === 'to-local' || kind === 'to-worktree';

const LOCK_WAIT_MS = 10_000;
const LOCK_PAUSE_MS = 100;

/** A git process that outlived a crash finishes its step first. An older lock than that stays for the user to judge. */
async function awaitIndexLock(checkout: Git): Promise<void> {
  const lock = await gitPath(checkout, 'index.lock');
  for (let waitedMs = 0; waitedMs < LOCK_WAIT_MS && (await entryAt(lock)); waitedMs += LOCK_PAUSE_MS) {
    await delay(LOCK_PAUSE_MS);
  }
}

/** In doubt a change is undone: that loses nothing. */
async function judge(home: WorktreeHome, note: ChangeNote, environment?: TaskEnvironment): Promise<ChangeNote> {
  if (note.isStored !== undefined) return note;
  const judged = { ...note, isStored: environment !== undefined && environment.updatedAt > note.recordDate };
  await writeNote(home, judged);
  return judged;
}

/** Completes a change whose record was stored, and undoes any other. Answers what the user must know of it. */
async function settle(home: WorktreeHome, note: ChangeNote, environment?: TaskEnvironment): Promise<string[]> {
  // The repository may be on a disk that is unplugged, or the task's record lost with the store: the note waits.
  if (!(await entryAt(note.repositoryRoot)) || (note.isStored && !environment)) return [];
  await awaitIndexLock(home.git(note.repositoryRoot));
  const remarks: string[] = [];
  if (note.isStored && environment) await kinds[note.kind].complete(home, note, environment);
  else {
    if (isHandoff(note)) remarks.push('上次退出时 Handoff 未完成，已恢复到之前的状态。');
    remarks.push(...(await kinds[note.kind].undo(home, note)));
  }
  await removeNote(home, note.taskId);
  return remarks;
}

/** Before a task's environment is changed again. */
export async function settleTask(
  home: WorktreeHome,
  { taskId, environment }: Pick<WorktreeTask, 'taskId' | 'environment'>,
): Promise<void> {
  const note = await findNote(home, taskId);
  if (note) await settle(home, await judge(home, note, environment), environment);
}

/** Answers what to tell the user: a text for each hand-off that was undone, or couldn't be. */
export async function settleAll(
  home: WorktreeHome,
  environmentOf: (taskId: string) => TaskEnvironment | undefined,
): Promise<string[]> {
  const reports: string[] = [];
  await removeUnwrittenNotes(home);
  for (const found of await listNotes(home)) {
    const environment = environmentOf(found.taskId);
    const note = await judge(home, found, environment);
    try {
      const remarks = await settle(home, note, environment);
      if (remarks.length > 0) reports.push(remarks.join('\n'));
    } catch (error) {
      console.error('Failed to settle a change of a worktree', error);
      if (!isHandoff(note) || note.isStored) continue;
      reports.push(`上次退出时 Handoff 未完成，自动恢复失败：${errorMessage(error)}\n${UNDONE_LATER}`);
    }
  }
  return reports;
}

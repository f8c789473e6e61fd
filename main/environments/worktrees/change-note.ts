// Each change of a worktree leaves a note on disk before it moves anything, and removes it when it is complete. What a
// crash has left half done can so be undone, or finished when the task's new record was stored already.

import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { asRecord, asText } from '../../../contracts/values.ts';
import { loadStateFile, writeStateFile } from '../../base/state-file.ts';
import { throwIfAborted } from '../../base/time-limit.ts';
import type { CheckoutPoint } from './workspace-info.ts';
import { taskSegment, type WorktreeHome } from './worktree-home.ts';

/** No file is lost meanwhile: each is in its place, in the worktree's folder or in the repository's git folder. */
export const UNDONE_LATER = '尚未放回的文件保存在仓库 Git 目录的 quillfen-handoff 中；下次启动时会再次尝试恢复。';
const NOTE_EXTENSION = '.json';
const CHANGE_KINDS = ['creation', 'archive', 'to-local', 'to-worktree'] as const;
export type ChangeKindName = (typeof CHANGE_KINDS)[number];

const CHANGE_NAMES: Record<ChangeKindName, string> = {
  creation: '创建工作树',
  archive: '归档',
  'to-local': 'Handoff ',
  'to-worktree': 'Handoff ',
};

export interface ChangeNote {
  kind: ChangeKindName;
  taskId: string;
  /** `updatedAt` of the record that the change began with. After a crash, a later date tells that the new one is stored. */
  recordDate: string;
  /** Whether the change stands, written as soon as it is known: any refresh dates the record anew. */
  isStored?: boolean;
  repositoryRoot: string;
  worktreePath: string;
  /** The user's checkout before the change, and where the change takes it. */
  checkout?: CheckoutPoint;
  checkoutTarget?: CheckoutPoint;
  /** The worktree before the change. */
  worktree?: CheckoutPoint;
  hadSnapshot?: boolean;
}

/** How a change is undone and completed. Both may be interrupted and begin anew, and know only note and disk. */
export interface ChangeKind {
  /** Answers a sentence for each thing that the user must know. */
  undo(home: WorktreeHome, note: ChangeNote): Promise<string[]>;
  /** Clears away what the undoing would have needed. */
  complete(home: WorktreeHome, note: ChangeNote, stored: TaskEnvironment): Promise<void>;
}

/** Stores a task's new record; from then on the change stands. */
export type StoreRecord<Stored> = (environment: TaskEnvironment) => Promise<Stored>;

const notePath = (home: WorktreeHome, taskId: string) => join(home.noteRoot, `${taskSegment(taskId)}${NOTE_EXTENSION}`);

function readPoint(value: unknown): CheckoutPoint | undefined {
  const { headCommit, branch } = asRecord(value);
  return asText(headCommit) ? { headCommit: asText(headCommit), branch: asText(branch) || undefined } : undefined;
}

function readNote(content: unknown): ChangeNote | undefined {
  const stored = asRecord(content);
  const kind = CHANGE_KINDS.find((name) => name === stored.kind);
  const [taskId, repositoryRoot, worktreePath] = [stored.taskId, stored.repositoryRoot, stored.worktreePath].map(
    asText,
  );
  if (!kind || !taskId || !repositoryRoot || !worktreePath) return undefined;
  return {
    kind,
    taskId,
    recordDate: asText(stored.recordDate),
    isStored: typeof stored.isStored === 'boolean' ? stored.isStored : undefined,
    repositoryRoot,
    worktreePath,
    checkout: readPoint(stored.checkout),
    checkoutTarget: readPoint(stored.checkoutTarget),
    worktree: readPoint(stored.worktree),
    hadSnapshot: stored.hadSnapshot === true,
  };
}

export async function listNotes(home: WorktreeHome): Promise<ChangeNote[]> {
  const names = (await readdir(home.noteRoot)).filter((name) => name.endsWith(NOTE_EXTENSION));
  const notes = await Promise.all(names.map((name) => loadStateFile(join(home.noteRoot, name), readNote)));
  return notes.flatMap((note) => note ?? []);
}

export function findNote(home: WorktreeHome, taskId: string): Promise<ChangeNote | undefined> {
  return loadStateFile(notePath(home, taskId), readNote);
}

export function writeNote(home: WorktreeHome, note: ChangeNote): Promise<void> {
  return writeStateFile(notePath(home, note.taskId), note);
}

/** A note that a crash has cut off while it was written is of a change that had not begun. */
export async function removeUnwrittenNotes(home: WorktreeHome): Promise<void> {
  const names = (await readdir(home.noteRoot)).filter((name) => name.endsWith('.tmp'));
  await Promise.all(names.map((name) => rm(join(home.noteRoot, name), { force: true })));
}

export async function removeNote(home: WorktreeHome, taskId: string): Promise<void> {
  await rm(notePath(home, taskId), { force: true });
}

/** Gives the error to raise: the first one, with what the user must know of the undoing. */
async function undoAfter(first: unknown, home: WorktreeHome, kind: ChangeKind, note: ChangeNote): Promise<unknown> {
  try {
    const remarks = await kind.undo(home, note);
    await removeNote(home, note.taskId);
    return remarks.length > 0 ? new Error([errorMessage(first), ...remarks].join('\n')) : first;
  } catch (second) {
    const failures = `${errorMessage(first)}；恢复错误：${errorMessage(second)}`;
    return new Error(`${CHANGE_NAMES[note.kind]}失败，自动恢复也未完整完成：${failures}\n${UNDONE_LATER}`);
  }
}

/**
 * Carries out a change that can be undone until its record is stored. A stop leaves the undoing to the next start: the
 * process ends before it could be done.
 */
export async function changeUnderNote<Stored>(
  home: WorktreeHome,
  kind: ChangeKind,
  note: ChangeNote,
  steps: () => Promise<TaskEnvironment>,
  store: StoreRecord<Stored>,
): Promise<Stored> {
  await writeNote(home, note);
  let environment: TaskEnvironment;
  let stored: Stored;
  try {
    environment = await steps();
    throwIfAborted(home.stopped);
    stored = await store(environment);
  } catch (error) {
    // A full disk refuses this, but not the undoing.
    await writeNote(home, { ...note, isStored: false }).catch(() => undefined);
    throw home.stopped.aborted ? error : await undoAfter(error, home, kind, note);
  }
  try {
    await writeNote(home, { ...note, isStored: true });
    await kind.complete(home, note, environment);
    await removeNote(home, note.taskId);
  } catch (error) {
    // The change stands. What is left over goes at the next start.
    if (!home.stopped.aborted) console.error('Failed to clear up after a change of a worktree', error);
  }
  return stored;
}

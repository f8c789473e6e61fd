// Putting a managed worktree away, with a snapshot or for good.

import { rm } from 'node:fs/promises';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { asideFolder, moveAside, moveBack, removeAside } from './aside-folder.ts';
import { type ChangeKind, changeUnderNote, type StoreRecord } from './change-note.ts';
import { deleteSnapshot, takeSnapshot } from './snapshots.ts';
import { checkoutPointOf } from './workspace-info.ts';
import { changed, isManagedWorktree, ownPathsIn, type WorktreeHome, type WorktreeTask } from './worktree-home.ts';

export const archive: ChangeKind = {
  async undo(home, note) {
    // The folder goes back first. If that fails, the snapshot is still there.
    const remarks = await moveBack(home, note);
    // A snapshot from before the change must survive its undoing; without an earlier one, whatever
    // lies there now came from this change.
    if (!note.hadSnapshot) await deleteSnapshot(home, note.taskId, note.repositoryRoot);
    return remarks;
  },
  async complete(home, note, { snapshotPath }) {
    await removeAside(home, note);
    // The stored record decides: once it names no snapshot, nothing refers to the files any more.
    if (!snapshotPath) await deleteSnapshot(home, note.taskId, note.repositoryRoot);
  },
};

/** Refuses whatever a snapshot can't hold. The snapshot itself is kept only on demand. */
export async function archiveWorktree<Stored>(
  home: WorktreeHome,
  task: WorktreeTask,
  store: StoreRecord<Stored>,
  keepsSnapshot = true,
): Promise<Stored> {
  const { taskId, environment } = task;
  // Without a managed worktree there is nothing to move, so the record is stored as it is and no
  // note is written.
  if (!isManagedWorktree(environment)) return store(environment);
  const { repositoryRoot, worktreePath, repositorySubpath, snapshotPath, updatedAt: recordDate } = environment;
  const hadSnapshot = snapshotPath !== undefined;
  const note = { kind: 'archive', taskId, recordDate, repositoryRoot, worktreePath, hadSnapshot } as const;
  const putAway = async () => {
    // With the folder already gone, the environment keeps the snapshotPath it had, and an earlier
    // snapshot stays in use.
    if (!(await entryAt(worktreePath))) return environment;
    // Moved before the snapshot is taken, so that a save under the old path can't alter what is
    // being read.
    await moveAside(note);
    const ownPaths = ownPathsIn(task, repositorySubpath);
    return takeSnapshot(home, taskId, environment, { folder: asideFolder(note), ownPaths, transfer: 'share' });
  };
  const steps = async () => {
    const saved = await putAway();
    // The snapshot is taken even when it isn't kept, because taking it is what brings up the
    // refusals. The undefined path then makes `complete` delete it.
    return changed(saved, { status: 'removed', ...(keepsSnapshot ? {} : { snapshotPath: undefined }) });
  };
  return changeUnderNote(home, archive, note, steps, store);
}

/** Removes the worktree and its snapshot, whatever they hold. */
export async function destroyWorktree(home: WorktreeHome, taskId: string, environment: TaskEnvironment): Promise<void> {
  if (isManagedWorktree(environment)) {
    const { repositoryRoot, worktreePath } = environment;
    const remove = () => home.removeWorktree(repositoryRoot, worktreePath, '工作树');
    const { code, stderr } = await remove();
    // A failure counts only while the folder still exists.
    if (code !== 0 && (await entryAt(worktreePath))) {
      // Git won't remove a folder that has lost its repository. Any other refusal, such as a lock, stands.
      const isOrphan = !(await checkoutPointOf(home.git(worktreePath)));
      // Deleting by hand needs both: git finds no checkout in the folder, and the path is the one
      // allocated to this very task. Otherwise the error leaves folder and snapshot in place.
      if (!isOrphan || !isSamePath(worktreePath, home.allocateWorktreePath(repositoryRoot, taskId))) {
        throw new Error(stderr || 'Git 未能移除工作树。');
      }
      await rm(worktreePath, { recursive: true, force: true });
      // With the folder gone, this second run is for what git may still have listed; its result
      // doesn't matter.
      await remove();
    }
  }
  await deleteSnapshot(home, taskId, environment.repositoryRoot);
}

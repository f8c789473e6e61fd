// Moves the work that lies in the user's checkout into a new managed worktree. Until the task's record is stored, the
// checkout's own files are kept, so that a hand-off that fails or is cut off gives them back.

import { join } from 'node:path';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { resolveCommit } from '../git/queries.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { assertNamesDecodable, assertNothingUnfinished, localCopyCandidates, trackedChanges } from './carried-files.ts';
import { type ChangeKind, type ChangeNote, changeUnderNote, type StoreRecord } from './change-note.ts';
import {
  checkOutMissing,
  moveBeside,
  readTakenList,
  removeEmptiedFolders,
  removeTakenFolder,
  returnChanges,
  returnIndex,
  takeChanges,
  takenFilesIn,
  takenFolder,
} from './checkout-changes.ts';
import { isAtPoint, switchBack, switchCheckout } from './checkout-switch.ts';
import { fillNewWorktree, planWorktree, removeNewWorktree } from './creation.ts';
import { deleteFiles, filesBelow, replaceFiles } from './file-copies.ts';
import { deleteSnapshot } from './snapshots.ts';
import { type CheckoutPoint, checkoutPointOf, inspectWorkspace } from './workspace-info.ts';
import { changed, countedHandoff, ownPathsIn, type WorktreeHome, type WorktreeTask } from './worktree-home.ts';

/** Where the checkout stood before the work was handed to it; the commit alone when that branch is gone. */
async function returnPointOf(checkout: Git, environment: TaskEnvironment): Promise<CheckoutPoint | undefined> {
  const { localReturnBranch: branch, localReturnCommit: headCommit } = environment;
  if (!headCommit) return undefined;
  return branch && (await resolveCommit(checkout, `refs/heads/${branch}`)) ? { branch, headCommit } : { headCommit };
}

/** The worktree was filled while other programs went on saving. Makes it hold what was taken from the checkout. */
async function matchTakenFiles(worktree: Git, folder: string): Promise<void> {
  const files = takenFilesIn(folder);
  const taken = new Set(await filesBelow(files));
  const { deleted } = await readTakenList(folder);
  const [tracked, { untracked }] = await Promise.all([trackedChanges(worktree), localCopyCandidates(worktree, [])]);
  const outdated = [...tracked.edited, ...untracked].filter((path) => !taken.has(path));
  await deleteFiles(worktree.folder, outdated);
  await removeEmptiedFolders(worktree.folder, outdated);
  await checkOutMissing(worktree);
  await deleteFiles(worktree.folder, deleted);
  await removeEmptiedFolders(worktree.folder, deleted);
  // A program that still has one of them open then goes on writing into the worktree, not into a deleted file.
  await replaceFiles(files, worktree.folder, [...taken], 'share');
}

export const toWorktree: ChangeKind = {
  async undo(home, note) {
    const { taskId, repositoryRoot, worktreePath, checkout: point, checkoutTarget } = note;
    const checkout = home.git(repositoryRoot);
    const folder = await takenFolder(checkout, taskId);
    const remarks: string[] = [];
    if (point && (await entryAt(folder))) {
      if (checkoutTarget) {
        // A branch can be checked out only once.
        if (await entryAt(worktreePath)) {
          await home.git(worktreePath).run(['switch', '--detach', point.headCommit], { allowFailure: true });
        }
        const isWhereLeft = isAtPoint(await checkoutPointOf(checkout), checkoutTarget);
        if (isWhereLeft || (await entryAt(join(folder, 'saved-since')))) await switchBack(checkout, point, folder);
      }
      await returnChanges(checkout, folder, async (path) =>
        remarks.push(await moveBeside(takenFilesIn(folder), checkout.folder, path)),
      );
      await returnIndex(checkout, folder, point.headCommit);
    }
    await removeNewWorktree(home, repositoryRoot, worktreePath);
    await removeTakenFolder(folder);
    return remarks;
  },

  async complete(home, { taskId, repositoryRoot }) {
    await removeTakenFolder(await takenFolder(home.git(repositoryRoot), taskId));
    await deleteSnapshot(home, taskId, repositoryRoot);
  },
};

export async function handoffToWorktree<Stored>(
  home: WorktreeHome,
  task: WorktreeTask,
  store: StoreRecord<Stored>,
): Promise<Stored> {
  const { taskId, environment } = task;
  if (environment.mode !== 'local') throw new Error('当前任务已经在 Worktree 中。');
  const { sourceWorkspacePath } = environment;
  const local = await inspectWorkspace(home, sourceWorkspacePath);
  const { repositoryRoot, repositorySubpath, branch, headCommit, error } = local;
  if (!repositoryRoot || !headCommit) {
    throw new Error(error ?? '当前 Local 工作区不是可用的 Git 仓库，不能执行 Handoff。');
  }
  if (environment.repositoryRoot && !isSamePath(environment.repositoryRoot, repositoryRoot)) {
    throw new Error('Local 检出与任务关联 Worktree 不属于同一 Git 仓库。');
  }
  const checkout = home.git(repositoryRoot);
  await assertNothingUnfinished(checkout);
  const ownPaths = ownPathsIn(task, repositorySubpath);
  assertNamesDecodable((await localCopyCandidates(checkout, ownPaths)).undecodableNames);
  const point = { branch, headCommit };
  const returnPoint = await returnPointOf(checkout, environment);
  const isReturning = returnPoint && !isAtPoint(point, returnPoint);
  // A branch can be checked out only once: the one that the checkout returns to stays there.
  const movedBranch = isReturning ? branch : undefined;
  const plan = await planWorktree(home, {
    taskId,
    sourceWorkspacePath,
    ownPaths,
    baseRef: headCommit,
    includeLocalChanges: true,
  });
  const note: ChangeNote = {
    kind: 'to-worktree',
    taskId,
    recordDate: environment.updatedAt,
    repositoryRoot,
    worktreePath: plan.worktreePath,
    checkout: point,
    checkoutTarget: isReturning ? returnPoint : undefined,
  };
  const steps = async () => {
    const created = await fillNewWorktree(home, plan);
    const worktree = home.git(created.worktreePath);
    const folder = await takenFolder(checkout, taskId);
    await takeChanges(checkout, folder, ownPaths);
    await matchTakenFiles(worktree, folder);
    if (isReturning) await switchCheckout(checkout, returnPoint);
    if (movedBranch) await switchCheckout(worktree, { branch: movedBranch, headCommit });
    return changed(created, { branch: movedBranch, ...countedHandoff(environment) });
  };
  return changeUnderNote(home, toWorktree, note, steps, store);
}

// Moves the work of a managed worktree into the user's checkout. Until the task's record is stored, the worktree's
// folder is kept under another name, so that a hand-off that fails or is cut off gives it back.

import { join } from 'node:path';
import { distinct } from '../../../contracts/values.ts';
import type { Git } from '../git/git-runner.ts';
import { resolveCommit } from '../git/queries.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { asideFolder, moveAside, moveBack, removeAside } from './aside-folder.ts';
import {
  assertNothingUnfinished,
  carriedPaths,
  localCopyCandidates,
  namePaths,
  trackedChanges,
} from './carried-files.ts';
import { type ChangeKind, type ChangeNote, changeUnderNote, type StoreRecord } from './change-note.ts';
import {
  checkOutMissing,
  readTakenList,
  removeEmptiedFolders,
  removeTakenFolder,
  returnChanges,
  takenFilesIn,
  takenFolder,
  writeTakenList,
} from './checkout-changes.ts';
import { isAtPoint, switchBack, switchCheckout } from './checkout-switch.ts';
import { compareFiles, deleteFiles, replaceFiles } from './file-copies.ts';
import { deleteSnapshot, takeSnapshot } from './snapshots.ts';
import { type CheckoutPoint, checkoutPointOf, inspectWorkspace } from './workspace-info.ts';
import {
  changed,
  countedHandoff,
  isManagedWorktree,
  type ManagedWorktree,
  ownPathsIn,
  ownsWorktree,
  type WorktreeHome,
  type WorktreeTask,
} from './worktree-home.ts';

const NO_READY_WORKTREE = '当前任务没有可移交到 Local 的可用 Worktree。';

async function cleanCheckoutPoint(home: WorktreeHome, environment: ManagedWorktree): Promise<CheckoutPoint> {
  const local = await inspectWorkspace(home, environment.sourceWorkspacePath);
  if (!isSamePath(local.repositoryRoot, environment.repositoryRoot)) {
    throw new Error(local.error ?? 'Local 检出已移动或不再属于原 Git 仓库。');
  }
  if (!local.headCommit) throw new Error('无法识别 Local 当前提交。');
  if (local.dirty) {
    throw new Error(
      `Local 当前有 ${local.changedFiles} 个未提交或未跟踪改动。请先提交、暂存到 stash 或清理后再 Handoff，Quillfen 不会覆盖这些文件。`,
    );
  }
  return { branch: local.branch, headCommit: local.headCommit };
}

/**
 * The files that travel and that the checkout has already, out of git's reach. Of two versions one would be lost. A file
 * that the checkout tracks makes way when it switches.
 */
async function findSharedFiles(worktree: Git, checkout: Git, ownPaths: readonly string[]): Promise<string[]> {
  const carried = carriedPaths(await localCopyCandidates(worktree, ownPaths));
  const tracked = new Set((await checkout.run(['ls-files', '-z'])).stdout.toString().split('\0'));
  const untracked = carried.filter((path) => !tracked.has(path));
  const { same, other } = await compareFiles(worktree.folder, checkout.folder, untracked);
  if (other.length === 0) return same;
  throw new Error(`以下被忽略的文件在 Worktree 与 Local 中内容不同，请先保留其中一份再 Handoff：${namePaths(other)}`);
}

/** Gathers in git's own folder what the checkout is to receive, so that it then takes only renames. */
async function gatherFiles(worktree: Git, checkout: Git, folder: string, ownPaths: readonly string[]): Promise<void> {
  const shared = new Set(await findSharedFiles(worktree, checkout, ownPaths));
  const [{ edited, deleted }, carried] = await Promise.all([
    trackedChanges(worktree),
    localCopyCandidates(worktree, ownPaths),
  ]);
  const files = distinct([...edited, ...carriedPaths(carried)]).filter((path) => !shared.has(path));
  await writeTakenList(folder, { files, deleted });
  await replaceFiles(worktree.folder, takenFilesIn(folder), files, 'share');
}

/** Takes out only what the hand-off has put there. What has been saved in its place since stays. */
async function takeBack(worktreeFolder: string, checkout: Git, folder: string): Promise<void> {
  const { files } = await readTakenList(folder);
  await deleteFiles(checkout.folder, (await compareFiles(worktreeFolder, checkout.folder, files)).same);
  await removeEmptiedFolders(checkout.folder, files);
  await checkOutMissing(checkout);
}

export const toLocal: ChangeKind = {
  async undo(home, note) {
    const { taskId, repositoryRoot, checkout: point, checkoutTarget, worktree: worktreePoint } = note;
    const checkout = home.git(repositoryRoot);
    const aside = home.git(asideFolder(note));
    const folder = await takenFolder(checkout, taskId);
    if (await entryAt(folder)) {
      if (await entryAt(aside.folder)) await takeBack(aside.folder, checkout, folder);
      const isWhereLeft = checkoutTarget && isAtPoint(await checkoutPointOf(checkout), checkoutTarget);
      if (point && (isWhereLeft || (await entryAt(join(folder, 'saved-since'))))) {
        await switchBack(checkout, point, folder);
      }
      await removeTakenFolder(folder);
    }
    const { branch, headCommit } = worktreePoint ?? {};
    if (branch && (await resolveCommit(checkout, `refs/heads/${branch}`)) === headCommit) {
      // Unlike a switch, this touches no file.
      await aside.run(['symbolic-ref', 'HEAD', `refs/heads/${branch}`], { allowFailure: true });
    }
    const remarks = await moveBack(home, note);
    if (!note.hadSnapshot) await deleteSnapshot(home, taskId, repositoryRoot);
    return remarks;
  },

  async complete(home, note) {
    await removeAside(home, note);
    await removeTakenFolder(await takenFolder(home.git(note.repositoryRoot), note.taskId));
  },
};

export async function handoffToLocal<Stored>(
  home: WorktreeHome,
  task: WorktreeTask,
  store: StoreRecord<Stored>,
): Promise<Stored> {
  const { taskId, environment } = task;
  if (!ownsWorktree(environment) || environment.status !== 'ready') throw new Error(NO_READY_WORKTREE);
  if (!isManagedWorktree(environment)) throw new Error('Worktree 关联信息不完整，不能执行 Handoff。');
  const { repositoryRoot, worktreePath, repositorySubpath, snapshotPath, updatedAt: recordDate } = environment;
  const ownPaths = ownPathsIn(task, repositorySubpath);
  const checkout = home.git(repositoryRoot);
  // Before the check for changes: its advice would ruin a merge.
  await assertNothingUnfinished(checkout);
  const returnPoint = await cleanCheckoutPoint(home, environment);
  const point = await checkoutPointOf(home.git(worktreePath));
  if (!point) throw new Error(NO_READY_WORKTREE);
  // A detached worktree on the same commit leaves the checkout its branch, so that later commits land on one.
  const isSwitching = Boolean(point.branch) || point.headCommit !== returnPoint.headCommit;
  const note: ChangeNote = {
    kind: 'to-local',
    taskId,
    recordDate,
    repositoryRoot,
    worktreePath,
    checkout: returnPoint,
    checkoutTarget: isSwitching ? point : undefined,
    worktree: point,
    hadSnapshot: snapshotPath !== undefined,
  };
  const steps = async () => {
    await moveAside(note);
    const worktree = home.git(asideFolder(note));
    const saved = await takeSnapshot(home, taskId, environment, {
      folder: worktree.folder,
      ownPaths,
      transfer: 'copy',
    });
    const folder = await takenFolder(checkout, taskId);
    await gatherFiles(worktree, checkout, folder, ownPaths);
    if (isSwitching) {
      // A branch can be checked out only once.
      await worktree.run(['update-ref', '--no-deref', 'HEAD', point.headCommit]);
      await switchCheckout(checkout, point);
    }
    await returnChanges(checkout, folder, async (path) => {
      throw new Error(`“${path}”刚刚在 Local 中被保存，Handoff 已停止，不会覆盖该文件。`);
    });
    return changed(saved, {
      mode: 'local',
      status: 'local',
      localReturnBranch: returnPoint.branch,
      localReturnCommit: returnPoint.headCommit,
      ...countedHandoff(environment),
    });
  };
  return changeUnderNote(home, toLocal, note, steps, store);
}

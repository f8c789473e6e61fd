// Moves a task's work between its managed worktree and the user's checkout. At every moment each file is in the
// checkout, the worktree, the snapshot or the stash, and a hand-off that fails undoes its own steps.

import { errorMessage } from '../../../contracts/errors.ts';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { resolveCommit } from '../git/queries.ts';
import { isSamePath } from '../paths.ts';
import { archiveWorktree, restoreWorktree } from './archiving.ts';
import { assertNamesDecodable, carriedPaths, localCopyCandidates, namePaths } from './carried-files.ts';
import { createManagedWorktree } from './creation.ts';
import { counterpartOf } from './file-copies.ts';
import { dropHandoffStash, pushHandoffStash, restoreHandoffStash } from './handoff-stash.ts';
import { applySnapshotContents, deleteSnapshot, readSnapshot } from './snapshots.ts';
import { type CheckoutPoint, checkoutPointOf, inspectWorkspace } from './workspace-info.ts';
import { changed, isManagedWorktree, type ManagedWorktree, ownsWorktree, type WorktreeHome } from './worktree-home.ts';

const NO_READY_WORKTREE = '当前任务没有可移交到 Local 的可用 Worktree。';

type OnFailure = (undo: () => Promise<unknown>) => void;

/** Each step says how it is undone. After a failure they are undone from the last to the first. */
async function undoingOnFailure<Result>(steps: (onFailure: OnFailure) => Promise<Result>): Promise<Result> {
  const undoings: (() => Promise<unknown>)[] = [];
  try {
    return await steps((undo) => undoings.unshift(undo));
  } catch (first) {
    try {
      for (const undo of undoings) await undo();
    } catch (second) {
      throw new Error(`Handoff 失败，自动恢复也未完整完成：${errorMessage(first)}；恢复错误：${errorMessage(second)}`);
    }
    throw first;
  }
}

async function switchCheckout(git: Git, { branch, headCommit }: CheckoutPoint): Promise<void> {
  // By default git overwrites, without a word, an ignored file that the other side tracks.
  const args = ['switch', '--no-overwrite-ignore', ...(branch ? [branch] : ['--detach', headCommit])];
  const { code, stderr } = await git.run(args, { allowFailure: true });
  if (code === 0) return;
  // A failing post-checkout hook gives its exit code to a switch that has taken place.
  const now = await checkoutPointOf(git);
  const hasSwitched = now && now.branch === branch && (branch || now.headCommit === headCommit);
  if (!hasSwitched) throw new Error(stderr || `Git 命令失败（退出码 ${code}）。`);
}

function countedHandoff({ handoffCount = 0 }: TaskEnvironment): Partial<TaskEnvironment> {
  return { handoffCount: handoffCount + 1, lastHandoffAt: new Date().toISOString() };
}

async function cleanCheckoutPoint(home: WorktreeHome, environment: ManagedWorktree): Promise<CheckoutPoint> {
  const local = await inspectWorkspace(home, environment.sourceWorkspacePath);
  if (!isSamePath(local.repositoryRoot, environment.repositoryRoot)) {
    throw new Error('Local 检出已移动或不再属于原 Git 仓库。');
  }
  if (!local.headCommit) throw new Error('无法识别 Local 当前提交。');
  if (local.dirty) {
    throw new Error(
      `Local 当前有 ${local.changedFiles} 个未提交或未跟踪改动。请先提交、暂存到 stash 或清理后再 Handoff，Quillfen 不会覆盖这些文件。`,
    );
  }
  return { branch: local.branch, headCommit: local.headCommit };
}

/** A copy never overwrites, so of two versions of an ignored file the worktree's would be lost. */
async function assertNoRivalFiles(worktree: Git, checkout: Git): Promise<void> {
  const differing: string[] = [];
  for (const path of carriedPaths(await localCopyCandidates(worktree))) {
    if ((await counterpartOf(worktree.folder, checkout.folder, path)) === 'other') differing.push(path);
  }
  if (differing.length === 0) return;
  // A file that the checkout tracks makes way when it switches.
  const tracked = new Set((await checkout.run(['ls-files', '-z'])).stdout.toString().split('\0'));
  const rivals = differing.filter((path) => !tracked.has(path));
  if (rivals.length === 0) return;
  throw new Error(`以下被忽略的文件在 Worktree 与 Local 中内容不同，请先保留其中一份再 Handoff：${namePaths(rivals)}`);
}

export async function handoffToLocal(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<TaskEnvironment> {
  if (!ownsWorktree(environment) || environment.status !== 'ready') throw new Error(NO_READY_WORKTREE);
  if (!isManagedWorktree(environment)) throw new Error('Worktree 关联信息不完整，不能执行 Handoff。');
  const [checkout, worktree] = [home.git(environment.repositoryRoot), home.git(environment.worktreePath)];
  const returnPoint = await cleanCheckoutPoint(home, environment);
  // Without its folder, an older snapshot would be handed over in the worktree's place.
  if (!(await checkoutPointOf(worktree))) throw new Error(NO_READY_WORKTREE);
  await assertNoRivalFiles(worktree, checkout);

  const archived = await archiveWorktree(home, taskId, environment);
  const snapshot = await readSnapshot(home, taskId, archived);
  return undoingOnFailure(async (onFailure) => {
    onFailure(() => restoreWorktree(home, taskId, archived));
    await switchCheckout(checkout, snapshot);
    onFailure(async () => {
      const stash = await pushHandoffStash(checkout, `${taskId}-recovery`);
      await switchCheckout(checkout, returnPoint);
      if (stash) await dropHandoffStash(checkout, stash);
    });
    return changed(archived, {
      mode: 'local',
      status: 'local',
      ...(await applySnapshotContents(snapshot, checkout)),
      localReturnBranch: returnPoint.branch,
      localReturnCommit: returnPoint.headCommit,
      ...countedHandoff(environment),
    });
  });
}

/** Where the checkout stood before the work was handed to it; the commit alone when that branch is gone. */
async function returnPointOf(checkout: Git, environment: TaskEnvironment): Promise<CheckoutPoint | undefined> {
  const { localReturnBranch: branch, localReturnCommit: headCommit } = environment;
  if (!headCommit) return undefined;
  return branch && (await resolveCommit(checkout, `refs/heads/${branch}`)) ? { branch, headCommit } : { headCommit };
}

export async function handoffToWorktree(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<TaskEnvironment> {
  if (environment.mode !== 'local') throw new Error('当前任务已经在 Worktree 中。');
  const { sourceWorkspacePath } = environment;
  const { repositoryRoot, branch, headCommit } = await inspectWorkspace(home, sourceWorkspacePath);
  if (!repositoryRoot || !headCommit) throw new Error('当前 Local 工作区不是可用的 Git 仓库，不能执行 Handoff。');
  if (environment.repositoryRoot && !isSamePath(environment.repositoryRoot, repositoryRoot)) {
    throw new Error('Local 检出与任务关联 Worktree 不属于同一 Git 仓库。');
  }
  const checkout = home.git(repositoryRoot);
  assertNamesDecodable(await localCopyCandidates(checkout));
  const returnPoint = await returnPointOf(checkout, environment);
  // A branch can be checked out only once: the one that the checkout returns to stays there.
  const movedBranch = returnPoint && branch !== returnPoint.branch ? branch : undefined;

  const request = { taskId, sourceWorkspacePath, baseRef: headCommit, includeLocalChanges: true };
  const created = await createManagedWorktree(home, request);
  const worktree = home.git(created.worktreePath);
  return undoingOnFailure(async (onFailure) => {
    onFailure(() => home.removeWorktree(repositoryRoot, created.worktreePath, '失败工作树'));
    const stash = await pushHandoffStash(checkout, taskId);
    if (stash) onFailure(() => restoreHandoffStash(checkout, stash));
    if (returnPoint) {
      await switchCheckout(checkout, returnPoint);
      onFailure(() => switchCheckout(checkout, { branch, headCommit }));
    }
    if (movedBranch) {
      await switchCheckout(worktree, { branch: movedBranch, headCommit });
      onFailure(() => worktree.run(['switch', '--detach', headCommit], { allowFailure: true }));
    }
    // A snapshot that stays behind is replaced by the next one.
    await deleteSnapshot(home, taskId, repositoryRoot).catch(() => undefined);
    if (stash) await dropHandoffStash(checkout, stash);
    return changed(created, { branch: movedBranch, ...countedHandoff(environment) });
  });
}

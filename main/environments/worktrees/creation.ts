// New managed worktrees, and new branches in them.

import type { TaskEnvironment } from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { resolveCommit } from '../git/queries.ts';
import { assertInside, entryAt } from '../paths.ts';
import { applyPatch, carriedPaths, localCopyCandidates, uncommittedPatch } from './carried-files.ts';
import { copyRegularFiles } from './file-copies.ts';
import { inspectWorkspace } from './workspace-info.ts';
import { changed, type ManagedWorktree, type WorktreeHome } from './worktree-home.ts';

const MAX_BRANCH_NAME_CHARS = 160;

export interface WorktreeRequest {
  taskId: string;
  sourceWorkspacePath: string;
  baseRef?: string;
  includeLocalChanges?: boolean;
}

interface NewWorktree {
  repositoryRoot: string;
  worktreePath: string;
  commit: string;
  /** What a refusal calls the folder. */
  role: string;
}

/** Adds a detached worktree at a free path and fills it. When either fails, no folder stays behind. */
export async function addWorktree<Filled>(
  home: WorktreeHome,
  { repositoryRoot, worktreePath, commit, role }: NewWorktree,
  fill: () => Promise<Filled>,
): Promise<Filled> {
  const remove = () => home.removeWorktree(repositoryRoot, worktreePath, role);
  // Git may still list a folder that was deleted by hand, and would refuse to add it again.
  await remove();
  try {
    await home.git(repositoryRoot).run(['worktree', 'add', '--detach', worktreePath, commit]);
    return await fill();
  } catch (error) {
    await remove();
    throw error;
  }
}

export async function createManagedWorktree(home: WorktreeHome, request: WorktreeRequest): Promise<ManagedWorktree> {
  await home.createRoots();
  const source = await inspectWorkspace(home, request.sourceWorkspacePath);
  const { repositoryRoot } = source;
  if (!source.gitAvailable) throw new Error(source.error || 'Git 当前不可用。');
  if (!repositoryRoot) throw new Error('Worktree 仅适用于 Git 仓库；当前项目将继续使用 Local 模式。');

  const checkout = home.git(repositoryRoot);
  const baseRef = trimmedText(request.baseRef) || source.branch || 'HEAD';
  const baseCommit = await resolveCommit(checkout, baseRef);
  if (!baseCommit) throw new Error(`起始分支或提交不存在：${baseRef}`);
  const worktreePath = home.allocateWorktreePath(repositoryRoot, request.taskId);
  if (await entryAt(worktreePath)) throw new Error('该任务的托管工作树目录已存在，请刷新状态或先恢复原任务。');

  const createdAt = new Date().toISOString();
  const includeLocalChanges = Boolean(request.includeLocalChanges);
  return addWorktree(home, { repositoryRoot, worktreePath, commit: baseCommit, role: '失败工作树' }, async () => {
    const worktree = home.git(worktreePath);
    if (includeLocalChanges) await applyPatch(worktree, await uncommittedPatch(checkout));
    const carried = await localCopyCandidates(checkout);
    const paths = includeLocalChanges ? carriedPaths(carried) : carried.ignored;
    return {
      mode: 'worktree',
      sourceWorkspacePath: source.sourcePath,
      repositoryRoot,
      repositorySubpath: source.repositorySubpath,
      status: 'ready',
      managed: true,
      worktreePath,
      baseRef,
      baseCommit,
      headCommit: await worktree.read(['rev-parse', 'HEAD']),
      includeLocalChanges,
      ...(await copyRegularFiles(repositoryRoot, worktreePath, paths)),
      createdAt,
      updatedAt: new Date().toISOString(),
    };
  });
}

export async function createBranch(
  home: WorktreeHome,
  environment: TaskEnvironment,
  name: string,
): Promise<TaskEnvironment> {
  const { mode, status, worktreePath, managed } = environment;
  if (mode !== 'worktree' || status !== 'ready' || !worktreePath) throw new Error('当前任务没有可用的 Worktree。');
  if (!managed) throw new Error('只能在 Quillfen 托管的工作树中创建分支。');
  const worktree = home.git(assertInside(home.managedRoot, worktreePath, '工作树'));

  const branch = trimmedText(name);
  if (!branch || branch.length > MAX_BRANCH_NAME_CHARS) throw new Error('请输入有效的分支名称。');
  const check = await worktree.run(['check-ref-format', '--branch', branch], { allowFailure: true });
  if (check.code !== 0) throw new Error(check.stderr || '分支名称不符合 Git 规则。');
  await worktree.run(['switch', '-c', branch]);
  return changed(environment, { branch, headCommit: await worktree.read(['rev-parse', 'HEAD']) });
}

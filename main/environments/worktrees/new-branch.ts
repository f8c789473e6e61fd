/*
 * Starts a branch at the commit a managed worktree stands on and switches to it, then answers the
 * changed environment. The state of the environment and the name are checked first, and the switch
 * is the only step that alters the repository, so a refusal leaves worktree and record as they
 * were.
 */
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { assertInside } from '../paths.ts';
import { changed, type WorktreeHome } from './worktree-home.ts';

const MAX_BRANCH_NAME_CHARS = 160;

/** Puts the commits that follow in a managed worktree on a branch of their own. */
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
  // `-c` fails when the branch exists already, where `-C` would move it.
  await worktree.run(['switch', '-c', branch]);
  return changed(environment, { branch, headCommit: await worktree.read(['rev-parse', 'HEAD']) });
}

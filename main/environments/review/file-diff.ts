/*
 * Gives the diff of one chosen file. The path is checked first and then looked up in a fresh
 * listing of the scope, so a file that has left the scope since is refused. An untracked file
 * takes a way of its own, as git has nothing to compare it with.
 */
import type { GitDiffRequest, GitDiffResult } from '../../../contracts/git.ts';
import type { Git } from '../git/git-runner.ts';
import { PLAIN_DIFF } from '../git/queries.ts';
import { safePath } from './review-paths.ts';
import { diffFiles, pathsOfFile, scopeArgs } from './scopes.ts';
import { untrackedDiff } from './untracked-files.ts';

const MAX_DIFF_BYTES = 4_194_304;

export async function readFileDiff(git: Git, request: GitDiffRequest): Promise<GitDiffResult> {
  const path = safePath(git.folder, request.path);
  const scope = await scopeArgs(git, request);
  const file = (await diffFiles(git, scope)).find((listed) => listed.path === path);
  if (!file) throw new Error('所选文件不在当前 Git 审查范围内，请刷新后重试。');

  const named = { scope: request.scope ?? 'unstaged', path, oldPath: file.oldPath, status: file.status };
  if (file.untracked) return { ...named, ...(await untrackedDiff(git.folder, path)) };
  const args = [scope.command, ...scope.prefix, ...PLAIN_DIFF, '--find-renames', '--', ...pathsOfFile(file)];
  const diff = (await git.run(args, { maxBytes: MAX_DIFF_BYTES })).stdout.toString();
  // An empty diff is replaced by a notice, while `binary` is judged by git's own output.
  return {
    ...named,
    diff: diff || '该文件没有可显示的文本差异。',
    truncated: false,
    binary: /^(Binary files |GIT binary patch)/m.test(diff),
  };
}

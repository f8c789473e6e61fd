/*
 * Puts together the answer to a review: the state of the branch, the files of the chosen scope and
 * their line counts. The selection gets its missing base or commit from the branch state, is
 * turned into git arguments, and then drives both the file list and the counts. A failure while
 * reading the scope becomes an error text beside the branch state, whereas a failure to read the
 * branch state rejects the whole call.
 */
import { errorMessage } from '../../../contracts/errors.ts';
import type { GitReviewFile, GitReviewSnapshot, GitSelection } from '../../../contracts/git.ts';
import { trimmedText } from '../../../contracts/values.ts';
import type { Git } from '../git/git-runner.ts';
import { type BranchState, readBranchState } from './branch-state.ts';
import { diffFiles, type GitScopeArguments, metrics, scopeArgs } from './scopes.ts';
import type { UntrackedLineCounter } from './untracked-files.ts';

const MAX_REVIEW_FILES = 2_000;
const PARALLEL_READS = 16;
const USUAL_BASES = ['origin/main', 'origin/master', 'main', 'master'];

function withDefaults(selection: GitSelection, { baseRefs, recentCommits }: BranchState): GitSelection {
  const { scope, baseRef, commit } = selection;
  if (scope === 'branch' && !baseRef) {
    // With "dev" and "main" to choose from, this takes "main". Without a usual name it takes the
    // first, and without any names the base stays undefined.
    return { ...selection, baseRef: USUAL_BASES.find((name) => baseRefs.includes(name)) ?? baseRefs[0] };
  }
  return scope === 'commit' && !commit ? { ...selection, commit: recentCommits[0]?.hash } : selection;
}

async function limitedFiles(git: Git, scope: GitScopeArguments): Promise<GitReviewFile[]> {
  const files = await diffFiles(git, scope);
  if (files.length > MAX_REVIEW_FILES) throw new Error(`当前范围包含超过 ${MAX_REVIEW_FILES} 个文件，请缩小审查范围。`);
  return files;
}

async function countedFiles(
  git: Git,
  scope: GitScopeArguments,
  counter: UntrackedLineCounter,
): Promise<GitReviewFile[]> {
  const [files, counts] = await Promise.all([limitedFiles(git, scope), metrics(git, scope)]);
  // The 16 workers below share this one iterator, so each file is handed out once and no more than
  // 16 are read at a time.
  const untracked = files.filter((file) => file.untracked).values();
  const countUntracked = async () => {
    for (const { path } of untracked) counts.set(path, await counter.count(git.folder, path));
  };
  await Promise.all(Array.from({ length: PARALLEL_READS }, countUntracked));
  // This has to wait for the workers, which add the untracked files to the same map.
  return files.map((file) => ({ ...file, ...counts.get(file.path) }));
}

/** A problem of the scope is part of the answer. */
async function readScope(
  git: Git,
  selection: GitSelection,
  counter: UntrackedLineCounter,
): Promise<Partial<GitReviewSnapshot>> {
  const { baseRef, commit } = selection;
  try {
    const scope = await scopeArgs(git, selection);
    const files = await countedFiles(git, scope, counter);
    return {
      baseRef: scope.baseRef ?? baseRef,
      commit: scope.commit ?? commit,
      files,
      additions: files.reduce((sum, { additions = 0 }) => sum + additions, 0),
      deletions: files.reduce((sum, { deletions = 0 }) => sum + deletions, 0),
      binaryFiles: files.filter(({ binary }) => binary).length,
    };
  } catch (error) {
    // Keeps the base and commit that were asked for, so the answer still tells which choice
    // failed.
    return { baseRef, commit, error: errorMessage(error) };
  }
}

export async function inspectRepository(
  git: Git,
  input: GitSelection,
  counter: UntrackedLineCounter,
): Promise<Partial<GitReviewSnapshot>> {
  const { scope = 'unstaged' } = input;
  const selection = {
    scope,
    baseRef: trimmedText(input.baseRef) || undefined,
    commit: trimmedText(input.commit) || undefined,
  };
  if (scope === 'unstaged' || scope === 'staged') {
    // These two take no default from the branches, so they need not wait for them.
    const [changes, state] = await Promise.all([readScope(git, selection, counter), readBranchState(git)]);
    return { ...state, ...changes };
  }
  // The defaults come from this state, so the scope can't be read alongside it.
  const state = await readBranchState(git);
  return { ...state, ...(await readScope(git, withDefaults(selection, state), counter)) };
}

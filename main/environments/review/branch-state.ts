/*
 * Collects what a review shows about the branch, whatever files are chosen: its upstream with the
 * distance to it, the names to compare with, and the latest commits. The git queries run side by
 * side, as none needs another's answer, except that the distance can be counted only once the
 * upstream is known.
 */
import type { GitCommitSummary, GitReviewSnapshot } from '../../../contracts/git.ts';
import { distinct } from '../../../contracts/values.ts';
import type { Git } from '../git/git-runner.ts';
import { currentBranchOf, headCommitOf } from '../git/queries.ts';

const MAX_RECENT_COMMITS = 30;
const MAX_BASE_REFS = 200;
const FIELDS_PER_COMMIT = 5;

export type BranchState = Pick<
  GitReviewSnapshot,
  'branch' | 'headCommit' | 'upstream' | 'ahead' | 'behind' | 'baseRefs' | 'recentCommits'
>;

export const upstreamOf = (git: Git) =>
  git.tryRead(['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}']);

async function upstreamState(git: Git): Promise<Pick<BranchState, 'upstream' | 'ahead' | 'behind'>> {
  const upstream = await upstreamOf(git);
  const counts = upstream && (await git.tryRead(['rev-list', '--left-right', '--count', `HEAD...${upstream}`]));
  // The left side is HEAD, so "2\t5" means 2 ahead and 5 behind. Without an upstream the empty
  // text gives 0 and undefined, and both end as 0.
  const [ahead, behind] = (counts ?? '').split(/\s+/).map(Number);
  return { upstream, ahead: ahead || 0, behind: behind || 0 };
}

async function branchNames(git: Git): Promise<string[]> {
  // Newer versions of git shorten "origin/HEAD" to "origin", so the full name tells it from a branch.
  const listing = await git.read([
    'for-each-ref',
    '--format=%(refname) %(refname:short)',
    'refs/heads',
    'refs/remotes',
  ]);
  return listing.split('\n').flatMap((line) => {
    const [ref = '', name] = line.trim().split(' ');
    return name && !ref.endsWith('/HEAD') ? name : [];
  });
}

async function recentCommitsOf(git: Git): Promise<GitCommitSummary[]> {
  const log = await git.tryRead(['log', '-n', `${MAX_RECENT_COMMITS}`, '-z', '--format=%H%x00%h%x00%s%x00%an%x00%aI']);
  const fields = (log ?? '').split('\0');
  // Two commits make 10 fields, and an empty one at the end still gives floor(11 / 5) = 2. Without
  // a readable log there is one empty field and so no commit.
  return Array.from({ length: Math.floor(fields.length / FIELDS_PER_COMMIT) }, (_, index) => {
    const [hash = '', shortHash = '', subject = '', author = '', authoredAt = ''] = fields.slice(
      index * FIELDS_PER_COMMIT,
    );
    return { hash, shortHash, subject, author, authoredAt };
  });
}

export async function readBranchState(git: Git): Promise<BranchState> {
  const [headCommit, branch, upstream, names, recentCommits] = await Promise.all([
    headCommitOf(git),
    currentBranchOf(git),
    upstreamState(git),
    branchNames(git),
    recentCommitsOf(git),
  ]);
  // The current branch goes before the cut, so it doesn't use up one of the 200 places.
  const baseRefs = distinct(names.filter((name) => name !== branch)).slice(0, MAX_BASE_REFS);
  return { branch, headCommit, ...upstream, baseRefs, recentCommits };
}

// The review of a repository's changes.

export const GIT_REVIEW_SCOPES = ['unstaged', 'staged', 'branch', 'commit'] as const;
export type GitReviewScope = (typeof GIT_REVIEW_SCOPES)[number];

export const GIT_SCOPE_LABELS: Record<GitReviewScope, string> = {
  unstaged: '未暂存更改',
  staged: '已暂存更改',
  branch: '相对分支的更改',
  commit: '指定提交',
};

/** The most paths in one stage, unstage or discard. */
export const MAX_ACTION_FILES = 200;
export const MAX_COMMIT_SUBJECT_CHARS = 500;

export type GitFileStatus =
  'added' | 'deleted' | 'renamed' | 'copied' | 'type-changed' | 'untracked' | 'conflicted' | 'modified';

/** Which changes are meant. `baseRef` counts only in the branch scope, `commit` only in the commit scope. */
export interface GitSelection {
  scope?: GitReviewScope;
  baseRef?: string;
  commit?: string;
}

export interface GitDiffRequest extends GitSelection {
  path: string;
}

export interface GitReviewFile {
  /** Relative to the repository, with `/`; the new path of a rename or copy. */
  path: string;
  oldPath?: string;
  status: GitFileStatus;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  additions?: number;
  deletions?: number;
  binary?: boolean;
}

export interface GitCommitSummary {
  hash: string;
  shortHash: string;
  subject: string;
  author: string;
  authoredAt: string;
}

export interface GitReviewSnapshot extends GitSelection {
  available: boolean;
  isRepository: boolean;
  workspacePath: string;
  repositoryRoot?: string;
  branch?: string;
  headCommit?: string;
  upstream?: string;
  ahead: number;
  behind: number;
  scope: GitReviewScope;
  baseRefs: string[];
  /** Newest first. */
  recentCommits: GitCommitSummary[];
  files: GitReviewFile[];
  additions: number;
  deletions: number;
  binaryFiles: number;
  error?: string;
}

export interface GitDiffResult {
  scope: GitReviewScope;
  path: string;
  oldPath?: string;
  status: GitFileStatus;
  diff: string;
  truncated: boolean;
  binary: boolean;
}

export interface GitCommitResult {
  hash: string;
  shortHash: string;
  subject: string;
}

export interface GitPushResult {
  branch: string;
  upstream: string;
  output: string;
}

/** The snapshot of a folder that is no repository. */
export function emptyReviewSnapshot(workspacePath: string, scope: GitReviewScope): GitReviewSnapshot {
  return {
    available: true,
    isRepository: false,
    workspacePath,
    ahead: 0,
    behind: 0,
    scope,
    baseRefs: [],
    recentCommits: [],
    files: [],
    additions: 0,
    deletions: 0,
    binaryFiles: 0,
  };
}

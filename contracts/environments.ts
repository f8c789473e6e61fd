import type { EnvironmentMode } from './task.ts';

export interface GitBranch {
  name: string;
  commit: string;
  current: boolean;
}

export interface GitWorktree {
  path: string;
  head?: string;
  /** Without `refs/heads/`. */
  branch?: string;
  detached: boolean;
  /** The reason, or the word itself when git gives none. */
  locked?: string;
  prunable?: string;
}

/** The git state of a project folder. */
export interface GitWorkspaceInfo {
  gitAvailable: boolean;
  gitVersion?: string;
  sourcePath: string;
  isRepository: boolean;
  repositoryRoot?: string;
  repositorySubpath?: string;
  /** Absent when detached. */
  branch?: string;
  /** Absent before the first commit. */
  headCommit?: string;
  detached: boolean;
  dirty: boolean;
  /** Untracked files included. */
  changedFiles: number;
  branches: GitBranch[];
  worktrees: GitWorktree[];
  /** Why git is unavailable. */
  error?: string;
}

/** Where a task that has not started shall work. */
export interface EnvironmentChoice {
  mode: EnvironmentMode;
  baseRef?: string;
  includeLocalChanges?: boolean;
}

/** What exists only in a task's worktree or its snapshot, and goes with the task. */
export interface UnsavedWork {
  /** Of the files, the first few names and how many there are. */
  fileNames: string[];
  fileCount: number;
  /** Commits that no branch or tag holds. */
  commitCount: number;
}

// A repository and a worktree service for one task, with everything that a hand-off must not lose.

import { execFileSync } from 'node:child_process';
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { localEnvironment } from '../../store/store.ts';
import { fakeProgram } from '../../testing/fake-program.ts';
import { createRepository, git, writeFiles } from '../../testing/git-repository.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { GitWorktreeService, taskEnvironmentWorkspacePath } from '../git-worktrees.ts';

const TASK = 'task-1';
export const folderOf = taskEnvironmentWorkspacePath;

export function setUpWorktrees() {
  // The files match what makeDirty does later: old.txt is there to be deleted, dem.bin and run.R
  // to be edited. Since .gitignore and .worktreeinclude both name *.local, key.local is ignored by
  // git and still travels.
  const root = createRepository({
    '.gitignore': '*.local\nbuild/\nAGENTS.override.md\n',
    '.worktreeinclude': '*.local\n',
    '分析/run.R': 'a\nb\nc\n',
    'dem.bin': new Uint8Array([0, 1, 2]),
    'old.txt': 'old',
  });
  const home = temporaryFolder();
  const roots = {
    managedRoot: join(home, 'worktrees'),
    snapshotRoot: join(home, 'snapshots'),
    noteRoot: join(home, 'changes'),
  };
  const service = new GitWorktreeService(roots);
  return { root, roots, service, act: operations(service, root) };
}

/**
 * Stands in for storing the record: it hands the environment straight back, so a change succeeds
 * at that step and answers the environment it arrived at.
 */
const keep = async (environment: TaskEnvironment) => environment;

/** The service, and its changes of the one task, whose record is what each of them answers. */
export function operations(service: GitWorktreeService, root: string) {
  // An omitted ownPaths arrives here as undefined and becomes an empty list, so the task then
  // claims no ignored files as its own.
  const task = (environment: TaskEnvironment, ownPaths: string[] = []) => ({ taskId: TASK, environment, ownPaths });
  return {
    create: (choice = {}, folder = root) => service.createManagedWorktree(task(localEnvironment(folder)), choice, keep),
    archive: (environment: TaskEnvironment, ownPaths?: string[]) => service.archive(task(environment, ownPaths), keep),
    restore: (environment: TaskEnvironment) => service.restore(task(environment), keep),
    toLocal: (environment: TaskEnvironment, ownPaths?: string[]) =>
      service.handoffToLocal(task(environment, ownPaths), keep),
    toWorktree: (environment: TaskEnvironment, ownPaths?: string[]) =>
      service.handoffToWorktree(task(environment, ownPaths), keep),
    discard: (environment: TaskEnvironment) => service.discard(task(environment), keep),
    destroy: (environment: TaskEnvironment) => service.destroy(task(environment)),
    holdsUnsavedWork: (environment: TaskEnvironment) => service.holdsUnsavedWork(task(environment)),
    inspectUnsavedWork: (environment: TaskEnvironment, ownPaths?: string[]) =>
      service.inspectUnsavedWork(task(environment, ownPaths)),
  };
}

/** One change of each kind that has to travel. */
export function makeDirty(folder: string): void {
  // The contents are awkward on purpose: run.R gets a trailing blank, a carriage return and no
  // final line feed, and dem.bin holds a zero byte. One name begins with a space, another has a
  // backslash and a part that starts with two dots without being the parent folder.
  writeFiles(folder, {
    '分析/run.R': 'a\nB \r\nc',
    'dem.bin': new Uint8Array([0, 255]),
    'staged.txt': 'staged',
    ' 产量.csv': '1,2',
    'a\\b/..notes': 'n',
    'key.local': 'ignored, but carried',
  });
  // Only this file enters the index; the other changes stay unstaged or untracked.
  git(folder, 'add', 'staged.txt');
  rmSync(join(folder, 'old.txt'));
  symlinkSync('/mnt/田间数据', join(folder, '数据'));
}

/** Makes the calls of git that match the pattern do something else first. */
export function interceptGit(pattern: string, action: string): void {
  // Looked up before the fake exists, since a later lookup could find the fake, which would then
  // start itself again and again.
  const realGit = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim();
  // The pattern is one of a shell `case`, held against all arguments joined by blanks, so
  // `*stash*` matches any call that mentions stash. After the action the real git still runs,
  // unless the action exits.
  fakeProgram('git', `GIT=${realGit}; case "$*" in ${pattern}) ${action};; esac; exec $GIT "$@"`);
}

// A snapshot saves what a worktree holds beyond its commit: `snapshot.json`, `changes.patch`, `files/`, and in `tracked/`
// the changed tracked files themselves, since a patch changes their line ends where git converts them.

import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { asRecord, asText } from '../../../contracts/values.ts';
import { writeStateFile } from '../../base/state-file.ts';
import type { Git } from '../git/git-runner.ts';
import { assertInside, entryAt } from '../paths.ts';
import {
  applyPatch,
  assertNamesDecodable,
  assertNothingUnfinished,
  type CarriedFiles,
  carriedPaths,
  changedSubmodules,
  localCopyCandidates,
  namePaths,
  trackedChanges,
  uncommittedPatch,
} from './carried-files.ts';
import { type CopyResult, copyRegularFiles, filesBelow, replaceFiles, type Transfer } from './file-copies.ts';
import { BROKEN_WORKTREE, type CheckoutPoint, checkoutPointOf } from './workspace-info.ts';
import { changed, type ManagedWorktree, taskSegment, type WorktreeHome } from './worktree-home.ts';

const DESCRIPTION_FILE = 'snapshot.json';
const PATCH_FILE = 'changes.patch';
const FILES_DIRECTORY = 'files';
const TRACKED_DIRECTORY = 'tracked';

/** A snapshot as it is read back, with the paths of its parts resolved. */
export interface Snapshot extends CheckoutPoint {
  /**
   * The description file itself, not the folder around it.
   */
  path: string;
  origin: Pick<
    ManagedWorktree,
    'sourceWorkspacePath' | 'repositoryRoot' | 'repositorySubpath' | 'baseRef' | 'baseCommit' | 'includeLocalChanges'
  >;
  /**
   * This and the two directories are absent when the snapshot has no such part.
   */
  patchFile?: string;
  filesDirectory?: string;
  trackedDirectory?: string;
  createdAt?: string;
}

/** Git clears away a detached commit that no ref holds. */
const keepingRef = (taskId: string) => `refs/quillfen/snapshots/${taskSegment(taskId)}`;

/** Refuses work that would be lost with the worktree's folder. */
async function savableFiles(worktree: Git, ownPaths: readonly string[]): Promise<CarriedFiles> {
  const [carried, submodules] = await Promise.all([
    localCopyCandidates(worktree, ownPaths),
    changedSubmodules(worktree),
  ]);
  assertNamesDecodable(carried.undecodableNames);
  const repositories = [...carried.nestedRepositories, ...submodules];
  if (repositories.length > 0) {
    throw new Error(`快照无法保存嵌套仓库或有改动的子模块，请先移出或处理：${namePaths(repositories)}`);
  }
  return carried;
}

interface SnapshotSource {
  /** Where the worktree lies at the moment. */
  folder: string;
  ownPaths: readonly string[];
  transfer: Transfer;
}

/**
 * Everything that can refuse the work comes before the old snapshot is removed, and the
 * description is written last. Control goes from checks to reading the changes, then to the ref
 * and the copies. The answered environment carries the commit, the branch and the path by which
 * `readSnapshot` finds the result.
 */
export async function takeSnapshot(
  home: WorktreeHome,
  taskId: string,
  environment: ManagedWorktree,
  { folder, ownPaths, transfer }: SnapshotSource,
): Promise<ManagedWorktree> {
  const worktree = home.git(assertInside(home.managedRoot, folder, '工作树'));
  const point = await checkoutPointOf(worktree);
  if (!point) throw new Error(BROKEN_WORKTREE);
  await assertNothingUnfinished(worktree);
  const paths = carriedPaths(await savableFiles(worktree, ownPaths));
  // Read while the earlier snapshot still exists, so a failure here costs nothing.
  const [patch, { edited }] = await Promise.all([uncommittedPatch(worktree), trackedChanges(worktree)]);

  const destination = home.snapshotDirectory(taskId);
  // Files left from an earlier snapshot would otherwise be restored along with the new ones.
  await rm(destination, { recursive: true, force: true });
  await mkdir(paths.length > 0 ? join(destination, FILES_DIRECTORY) : destination, { recursive: true });
  // The name depends on the task alone, so a later snapshot moves the same ref to its own commit.
  await worktree.run(['update-ref', keepingRef(taskId), point.headCommit]);
  if (patch.length > 0) await writeFile(join(destination, PATCH_FILE), patch);
  if (patch.length > 0) await mkdir(join(destination, TRACKED_DIRECTORY));
  await replaceFiles(folder, join(destination, TRACKED_DIRECTORY), edited, transfer);
  const copied = await copyRegularFiles(folder, join(destination, FILES_DIRECTORY), paths, transfer);

  // Parts are stored as bare names and resolved against the description's folder when read. With
  // two untracked files and no patch, only `filesDirectory` is set, and `readSnapshot` answers no
  // patch and no tracked directory.
  const description = {
    version: 1,
    taskId,
    sourceWorkspacePath: environment.sourceWorkspacePath,
    repositoryRoot: environment.repositoryRoot,
    repositorySubpath: environment.repositorySubpath,
    worktreePath: environment.worktreePath,
    baseRef: environment.baseRef,
    baseCommit: environment.baseCommit,
    headCommit: point.headCommit,
    branch: point.branch,
    includeLocalChanges: environment.includeLocalChanges,
    patchFile: patch.length > 0 ? PATCH_FILE : undefined,
    filesDirectory: paths.length > 0 ? FILES_DIRECTORY : undefined,
    trackedDirectory: patch.length > 0 ? TRACKED_DIRECTORY : undefined,
    ...copied,
    createdAt: new Date().toISOString(),
  };
  const snapshotPath = join(destination, DESCRIPTION_FILE);
  // Last, because the presence of this file is what marks a snapshot. If a step above fails,
  // `findRemains` sees no description and falls back to the commit.
  await writeStateFile(snapshotPath, description);
  return changed(environment, { ...point, snapshotPath, ...copied });
}

export function descriptionPath(home: WorktreeHome, taskId: string, { snapshotPath }: TaskEnvironment): string {
  // A record without a path still finds the task's snapshot at the usual place, as after a crash
  // between writing the snapshot and storing the record. A recorded path has to lie below the
  // snapshot root as well.
  const path = snapshotPath ?? join(home.snapshotDirectory(taskId), DESCRIPTION_FILE);
  return assertInside(home.snapshotRoot, path, '工作树快照');
}

export async function readSnapshot(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<Snapshot> {
  const path = descriptionPath(home, taskId, environment);
  const stored = asRecord(JSON.parse(await readFile(path, 'utf8')));
  // Empty text counts as missing, so the fallbacks with `??` below take effect.
  const text = (key: string) => asText(stored[key]) || undefined;
  const part = (key: string, role: string) => {
    const name = text(key);
    // `resolve` leaves an absolute name absolute and follows `..`, so the check sees where the
    // name really leads: `files` stays in the snapshot's folder, `../x` doesn't.
    return name && assertInside(dirname(path), resolve(dirname(path), name), role);
  };
  const [repositoryRoot, headCommit] = [text('repositoryRoot'), text('headCommit')];
  // Without the repository and the commit there is nothing to apply the contents to. The other
  // fields may be missing.
  if (stored.version !== 1 || stored.taskId !== taskId || !repositoryRoot || !headCommit) {
    throw new Error('工作树快照格式无效或与当前任务不匹配。');
  }
  return {
    path,
    origin: {
      sourceWorkspacePath: text('sourceWorkspacePath') ?? environment.sourceWorkspacePath,
      repositoryRoot,
      repositorySubpath: text('repositorySubpath'),
      baseRef: text('baseRef'),
      baseCommit: text('baseCommit'),
      includeLocalChanges: stored.includeLocalChanges === true,
    },
    headCommit,
    branch: text('branch'),
    patchFile: part('patchFile', '快照补丁'),
    filesDirectory: part('filesDirectory', '快照文件'),
    trackedDirectory: part('trackedDirectory', '快照文件'),
    createdAt: text('createdAt'),
  };
}

/**
 * A part that was never saved, or whose folder is gone, counts as one without files.
 */
export async function savedFiles(directory: string | undefined): Promise<string[]> {
  return directory && (await entryAt(directory)) ? filesBelow(directory) : [];
}

/**
 * Expects a destination that stands at the snapshot's commit, since the patch was made against it.
 * Callers merge the answered copy result into the task's record.
 */
export async function applySnapshotContents(snapshot: Snapshot, destination: Git): Promise<CopyResult> {
  const { patchFile, filesDirectory = '', trackedDirectory = '' } = snapshot;
  if (patchFile) await applyPatch(destination, await readFile(patchFile));
  // After the patch, which would no longer fit files that already hold their final content. The
  // patch is needed all the same: a folder of files can't express a deletion. These copies then
  // put back the exact bytes, line ends included.
  await replaceFiles(trackedDirectory, destination.folder, await savedFiles(trackedDirectory));
  return copyRegularFiles(filesDirectory, destination.folder, await savedFiles(filesDirectory));
}

/**
 * The files go before the ref. If this stops halfway, a ref without a snapshot remains, rather
 * than a snapshot whose commit git may clear away. A snapshot that isn't there is no error, and
 * without `repositoryRoot` the ref stays.
 */
export async function deleteSnapshot(home: WorktreeHome, taskId: string, repositoryRoot?: string): Promise<void> {
  await rm(home.snapshotDirectory(taskId), { recursive: true, force: true });
  // The repository may be gone by now, and the ref with it.
  if (repositoryRoot) await home.git(repositoryRoot).tryRead(['update-ref', '-d', keepingRef(taskId)]);
}

// Takes changes out of the user's checkout and puts them back, while other programs go on saving there. On the way the
// files lie in git's own folder, so that moving them is a rename and nothing is ever half written in the project.

import { copyFile, mkdir, rename, rm, rmdir } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import { asList, asRecord, asText, distinct } from '../../../contracts/values.ts';
import { loadStateFile, writeStateFile } from '../../base/state-file.ts';
import { type Git, type GitRunResult, KILLED } from '../git/git-runner.ts';
import { listedNames } from '../git/listings.ts';
import { gitPath, headCommitOf } from '../git/queries.ts';
import { entryAt } from '../paths.ts';
import { localCopyCandidates, trackedChanges } from './carried-files.ts';
import { counterpartOf, filesBelow, forEachFile } from './file-copies.ts';
import { taskSegment } from './worktree-home.ts';

const FILES_DIRECTORY = 'files';
const LIST_FILE = 'list.json';
const INDEX_FILE = 'index';
const MAX_ATTEMPTS = 5;

export const takenFilesIn = (folder: string) => join(folder, FILES_DIRECTORY);

export async function takenFolder(checkout: Git, taskId: string): Promise<string> {
  return join(await gitPath(checkout, 'quillfen-handoff'), taskSegment(taskId));
}

export async function removeTakenFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  // Another task's folder may stand beside it.
  await rmdir(dirname(folder)).catch(() => undefined);
}

/** Git can't put a file back where an empty folder still stands. */
export async function removeEmptiedFolders(root: string, paths: string[]): Promise<void> {
  const folders = new Set<string>();
  for (const path of paths) {
    for (let folder = posix.dirname(path); folder !== '.'; folder = posix.dirname(folder)) folders.add(folder);
  }
  for (const folder of [...folders].toSorted((a, b) => b.length - a.length)) {
    // It may hold other files, or be gone already.
    await rmdir(join(root, folder)).catch(() => undefined);
  }
}

/**
 * Runs a git command that changes the user's checkout. Killed while it compares a file that another program shortens,
 * it leaves its lock behind; it is then run again.
 */
export async function changeCheckout(git: Git, args: string[]): Promise<GitRunResult> {
  for (let attempt = 1; ; attempt++) {
    const result = await git.run(args, { allowFailure: true, outlivesStop: true });
    if (result.code !== KILLED) return result;
    await rm(await gitPath(git, 'index.lock'), { force: true });
    if (attempt === MAX_ATTEMPTS) return result;
  }
}

function assertDone({ code, stderr }: GitRunResult, ...accepted: number[]): void {
  if (code !== 0 && !accepted.includes(code)) throw new Error(stderr || `Git 命令失败（退出码 ${code}）。`);
}

/** Writes what the commit has and the folder hasn't. Git doesn't touch a file that is there; code 1 only says so. */
export async function checkOutMissing(git: Git): Promise<void> {
  assertDone(await changeCheckout(git, ['checkout-index', '--all', '-u', '-q']), 1);
}

/** Tells whether the file was there. */
export async function moveFile(from: string, to: string, path: string): Promise<boolean> {
  await mkdir(dirname(join(to, path)), { recursive: true });
  try {
    await rename(join(from, path), join(to, path));
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    const reason = errorCode(error) === 'EXDEV' ? 'Git 目录位于另一磁盘' : '可能正被其他程序打开';
    throw new Error(`无法移动文件“${path}”（${reason}）：${errorMessage(error)}`);
  }
}

/** What a taken folder brings into the checkout that it is for. */
export interface TakenList {
  files: string[];
  deleted: string[];
}

export async function writeTakenList(folder: string, list: TakenList): Promise<void> {
  await mkdir(takenFilesIn(folder), { recursive: true });
  await writeStateFile(join(folder, LIST_FILE), list);
}

export async function readTakenList(folder: string): Promise<TakenList> {
  const stored = asRecord(await loadStateFile(join(folder, LIST_FILE), asRecord));
  return { files: asList(stored.files).map(asText), deleted: asList(stored.deleted).map(asText) };
}

/**
 * Leaves the checkout as its commit has it. What is saved there from now on stays there. `ownPaths` go along although
 * git ignores them.
 */
export async function takeChanges(checkout: Git, folder: string, ownPaths: readonly string[]): Promise<void> {
  const [{ edited, deleted }, carried] = await Promise.all([
    trackedChanges(checkout),
    localCopyCandidates(checkout, ownPaths),
  ]);
  const paths = distinct([...edited, ...carried.untracked, ...carried.ownIgnored]);
  await writeTakenList(folder, { files: paths, deleted });
  const index = await gitPath(checkout, 'index');
  if (await entryAt(index)) await copyFile(index, join(folder, INDEX_FILE));

  // A file that has gone since it was listed has been deleted or saved under another name.
  await forEachFile(paths, (path) => moveFile(checkout.folder, takenFilesIn(folder), path));
  await removeEmptiedFolders(checkout.folder, paths);
  assertDone(await changeCheckout(checkout, ['reset', '-q']));
  await checkOutMissing(checkout);
}

/** Tells whether a file is still as the index has it, so that replacing or deleting it loses nothing. */
async function findUntouchedFiles(checkout: Git, paths: string[]): Promise<(path: string) => Promise<boolean>> {
  const changedAt = async (path: string) => {
    const entry = await entryAt(join(checkout.folder, path));
    return entry && !entry.isDirectory() ? entry.ctimeMs : undefined;
  };
  // First this, so that whatever is saved during or after git's comparison shows.
  const seenAt = new Map<string, number | undefined>();
  await forEachFile(paths, async (path) => seenAt.set(path, await changedAt(path)));
  const listNames = async (args: string[]) =>
    new Set([...listedNames((await checkout.run(args, { comparesFiles: true })).stdout)].map(String));
  const [tracked, touched] = await Promise.all([
    listNames(['ls-files', '-z']),
    listNames(['diff', '--name-only', '-z', '--no-renames', '--no-ext-diff', '--ignore-submodules=all']),
  ]);
  return async (path) => {
    const time = tracked.has(path) && !touched.has(path) ? await changedAt(path) : undefined;
    return time !== undefined && time === seenAt.get(path);
  };
}

/** A free name beside a file, for the version from before the hand-off. */
async function nameOlderVersion(root: string, path: string): Promise<string> {
  const { dir, name, ext } = posix.parse(path);
  for (let count = 1; ; count++) {
    const candidate = posix.join(dir, `${name}（Handoff 前${count > 1 ? ` ${count}` : ''}）${ext}`);
    if (!(await entryAt(join(root, candidate)))) return candidate;
  }
}

export async function moveBeside(from: string, to: string, path: string): Promise<string> {
  const older = await nameOlderVersion(to, path);
  await mkdir(dirname(join(to, older)), { recursive: true });
  await rename(join(from, path), join(to, older));
  return `“${path}”在此期间又被保存，已保留；之前的版本是“${older}”。`;
}

/**
 * Puts the taken files where they belong. `onRival` decides about those in whose place something else has been saved
 * since.
 */
export async function returnChanges(
  checkout: Git,
  folder: string,
  onRival: (path: string) => Promise<unknown>,
): Promise<void> {
  const files = takenFilesIn(folder);
  if (!(await entryAt(files))) return;
  const taken = await filesBelow(files);
  const { deleted } = await readTakenList(folder);
  const isUntouched = await findUntouchedFiles(checkout, [...taken, ...deleted]);
  await forEachFile(deleted, async (path) => {
    if (await isUntouched(path)) await rm(join(checkout.folder, path));
  });
  await removeEmptiedFolders(checkout.folder, deleted);
  await forEachFile(taken, async (path) => {
    const isFree = (await isUntouched(path)) || (await counterpartOf(files, checkout.folder, path)) !== 'other';
    await (isFree ? moveFile(files, checkout.folder, path) : onRival(path));
  });
}

/** Puts back what the user had staged, unless the checkout has moved on or has something staged again. */
export async function returnIndex(checkout: Git, folder: string, headCommit: string): Promise<void> {
  const saved = join(folder, INDEX_FILE);
  if (!(await entryAt(saved)) || (await headCommitOf(checkout)) !== headCommit) return;
  const { code } = await checkout.run(['diff', '--cached', '--quiet', '--no-ext-diff'], { allowFailure: true });
  if (code === 0) await rename(saved, await gitPath(checkout, 'index'));
}

// Files on their way between a checkout, a worktree and a snapshot. A link travels as a link and is never followed.

import { createHash } from 'node:crypto';
import { constants, createReadStream, type Stats } from 'node:fs';
import { copyFile, link, mkdir, readdir, readFile, readlink, rm, symlink } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { distinct } from '../../../contracts/values.ts';
import { forEachInPool } from '../../base/worker-pool.ts';
import { assertInside, cleanRelative, entryAt } from '../paths.ts';

const MAX_COPIED_FILES = 4_000;
const MAX_COPIED_BYTES = 805_306_368;
const MAX_BYTES_AT_ONCE = 262_144;
const PARALLEL_FILES = 16;
const REFUSALS = { invalid: '文件相对路径无效。', unsafe: '文件相对路径包含不安全片段。' };

export interface CopyResult {
  copiedFiles: number;
  /** Also of the files whose destination existed already. */
  copiedBytes: number;
}

/** Many small files take their time one after the other. */
export function forEachFile(paths: readonly string[], work: (path: string) => Promise<unknown>): Promise<void> {
  return forEachInPool(paths, PARALLEL_FILES, work);
}

/** Makes the folders that files below `root` need, each once, and refuses one that leads out of it. */
function safeParentsIn(root: string): (path: string) => Promise<void> {
  const known = new Map<string, Promise<void>>([['.', Promise.resolve()]]);
  const create = async (relative: string) => {
    await ensure(posix.dirname(relative));
    const folder = join(root, relative);
    const entry = await entryAt(folder);
    if (!entry) await mkdir(folder);
    else if (entry.isSymbolicLink()) throw new Error(`目标目录包含符号链接：${folder}`);
    else if (!entry.isDirectory()) throw new Error(`目标父路径不是文件夹：${folder}`);
  };
  function ensure(relative: string): Promise<void> {
    const made = known.get(relative) ?? create(relative);
    known.set(relative, made);
    return made;
  }
  return (path) => ensure(posix.dirname(path));
}

async function copyEntry(entry: Stats, source: string, destination: string): Promise<void> {
  if (entry.isFile()) await copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  else await symlink(await readlink(source, 'buffer'), destination);
}

/** For a source that is about to go: the file itself stays, and nothing has to be written anew. */
async function shareEntry(entry: Stats, source: string, destination: string): Promise<void> {
  if (!entry.isFile()) return copyEntry(entry, source, destination);
  // Some disks can't do that, and never do it between two of them.
  await link(source, destination).catch(() => copyEntry(entry, source, destination));
}

const transfers = { copy: copyEntry, share: shareEntry };
export type Transfer = keyof typeof transfers;

/** Copies files and links over whatever stands at their destinations. */
export async function replaceFiles(
  from: string,
  to: string,
  paths: readonly string[],
  transfer: Transfer = 'copy',
): Promise<void> {
  const ensureParent = safeParentsIn(to);
  await forEachFile(paths, async (path) => {
    const entry = await entryAt(join(from, path));
    if (!entry) return;
    await ensureParent(path);
    await rm(join(to, path), { recursive: true, force: true });
    await transfers[transfer](entry, join(from, path), join(to, path));
  });
}

/** Leaves alone whatever exists at a destination. */
export async function copyRegularFiles(
  from: string,
  to: string,
  candidates: string[],
  transfer: Transfer = 'copy',
): Promise<CopyResult> {
  const paths = distinct(candidates.map((path) => cleanRelative(path, REFUSALS)));
  if (paths.length > MAX_COPIED_FILES) {
    throw new Error(`需要复制的本地文件超过 ${MAX_COPIED_FILES} 个，已停止创建工作树。`);
  }
  const ensureParent = safeParentsIn(to);
  const result = { copiedFiles: 0, copiedBytes: 0 };
  await forEachFile(paths, async (path) => {
    const source = assertInside(from, join(from, path), '源文件');
    const entry = await entryAt(source);
    if (!entry?.isFile() && !entry?.isSymbolicLink()) return;
    if (entry.isFile()) result.copiedBytes += entry.size;
    if (result.copiedBytes > MAX_COPIED_BYTES) throw new Error('需要复制的本地文件总量超过 768 MB，已停止创建工作树。');

    const destination = assertInside(to, join(to, path), '目标文件');
    await ensureParent(path);
    if (await entryAt(destination)) return;
    await transfers[transfer](entry, source, destination);
    result.copiedFiles++;
  });
  return result;
}

/** The files and links below a folder, as relative paths. */
export async function filesBelow(root: string, prefix = ''): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await readdir(join(root, prefix), { withFileTypes: true })) {
    const path = prefix + entry.name;
    paths.push(...(entry.isDirectory() ? await filesBelow(root, `${path}/`) : [path]));
  }
  return paths;
}

/** Leaves a folder alone that has taken a file's place. */
export function deleteFiles(root: string, paths: readonly string[]): Promise<void> {
  return forEachFile(paths, async (path) => {
    const entry = await entryAt(join(root, path));
    if (entry && !entry.isDirectory()) await rm(join(root, path));
  });
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

async function haveSameContent(files: readonly [string, string], size: number): Promise<boolean> {
  if (size > MAX_BYTES_AT_ONCE) {
    const [a, b] = await Promise.all(files.map(digestOf));
    return a === b;
  }
  const [a, b] = await Promise.all([readFile(files[0]), readFile(files[1])]);
  return a.equals(b);
}

/** What the folder `to` has in the place of a file of the folder `from`. */
export async function counterpartOf(from: string, to: string, path: string): Promise<'none' | 'same' | 'other'> {
  const files = [join(from, path), join(to, path)] as const;
  const [a, b] = await Promise.all([entryAt(files[0]), entryAt(files[1])]);
  if (!b) return 'none';
  if (!a || a.size !== b.size) return 'other';
  if (a.isFile() && b.isFile()) return (await haveSameContent(files, a.size)) ? 'same' : 'other';
  const areLinks = a.isSymbolicLink() && b.isSymbolicLink();
  return areLinks && (await readlink(files[0])) === (await readlink(files[1])) ? 'same' : 'other';
}

export async function compareFiles(from: string, to: string, paths: readonly string[]) {
  const found: Record<'none' | 'same' | 'other', string[]> = { none: [], same: [], other: [] };
  await forEachFile(paths, async (path) => found[await counterpartOf(from, to, path)].push(path));
  return found;
}

/*
 * Describes a workspace's root folder and lists the contents of one folder in it. Both exported
 * functions first have their path resolved against the root, and everything after that works on
 * the real path. A listing examines its names in parallel through `describeEntry`, drops those
 * that yield nothing and sorts the rest. Nothing is kept between calls.
 */
import { access, constants, opendir, readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileExtension } from '../../../contracts/file-types.ts';
import { MAX_LISTED_ENTRIES, type WorkspaceEntry, type WorkspaceInfo } from '../../../contracts/workspace.ts';
import { locateWithinRoot, resolveExistingWithinRoot, toWorkspacePath } from './containment.ts';

/**
 * Turns a failed test into a plain "no", so that one refused call can't reject the whole
 * `Promise.all` or listing.
 */
const orFalse = (test: Promise<boolean>) => test.catch(() => false);

export async function getWorkspaceInfo(root: string): Promise<WorkspaceInfo> {
  const path = await resolveExistingWithinRoot(root);
  // Only `readdir` may fail the call: without the names there is no count, while the other two
  // fall back to false.
  const [names, isGitRepository, writable] = await Promise.all([
    readdir(path),
    orFalse(stat(join(path, '.git')).then((status) => status.isDirectory())),
    orFalse(access(path, constants.W_OK).then(() => true)),
  ]);
  return { name: basename(path), path, itemCount: names.length, isGitRepository, writable };
}

/** Folders first, then by name as a Chinese reader expects: pinyin order, 图2 before 图10. */
export async function listWorkspaceFiles(root: string, candidate = '.'): Promise<WorkspaceEntry[]> {
  const { realRoot, target } = await locateWithinRoot(root, candidate);
  if (!(await stat(target)).isDirectory()) throw new Error('目标不是文件夹。');
  // Cutting before the entries are examined bounds the number of `stat` calls in a huge folder.
  const names = (await readdir(target)).slice(0, MAX_LISTED_ENTRIES);
  const entries = await Promise.all(names.map((name) => describeEntry(realRoot, join(target, name))));
  const { compare } = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' });
  // A folder against a file gives 0 - 1 = -1, so the folder comes first; two of a kind give 0, and
  // the names decide.
  return entries
    .filter((entry) => entry !== undefined)
    .sort((a, b) => Number(a.type === 'file') - Number(b.type === 'file') || compare(a.name, b.name));
}

/** Nothing for a broken link, a device or an entry that cannot be examined. */
async function describeEntry(realRoot: string, absolute: string): Promise<WorkspaceEntry | undefined> {
  // `stat` follows links, so a link is listed as what it points to, and a broken one rejects.
  const status = await stat(absolute).catch(() => undefined);
  if (!status) return undefined;
  const name = basename(absolute);
  const shared = {
    name,
    path: toWorkspacePath(realRoot, absolute),
    modifiedAt: status.mtime.toISOString(),
    hidden: name.startsWith('.'),
  };
  if (status.isDirectory()) return { ...shared, type: 'directory', hasChildren: await orFalse(hasChildren(absolute)) };
  return status.isFile() ? { ...shared, type: 'file', size: status.size, extension: fileExtension(name) } : undefined;
}

async function hasChildren(path: string): Promise<boolean> {
  // One entry answers the question, so the folder is not read whole.
  const folder = await opendir(path, { bufferSize: 1 });
  try {
    return (await folder.read()) !== null;
  } finally {
    await folder.close();
  }
}

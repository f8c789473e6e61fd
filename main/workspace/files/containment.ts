import { lstat, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { nothingDoneError } from '../../../contracts/errors.ts';
import { unlessMissing } from '../../base/file-status.ts';
import { withForwardSlashes } from './written-path.ts';

const GIT_FOLDER = /(^|[\\/])\.git[. ]*([\\/]|$)/i;

/** The one containment test. It is lexical: pass real paths to judge links. */
export function isWithinRoot(root: string, path: string): boolean {
  const way = relative(root, path);
  return !isAbsolute(way) && way !== '..' && !way.startsWith(`..${sep}`);
}

/**
 * The key under which two spellings of one path are equal. Letter case is folded only where the disks ignore it:
 * elsewhere, choosing `A.csv` must not authorise `a.csv`.
 */
export function pathKey(path: string, platform: NodeJS.Platform = process.platform): string {
  const absolute = resolve(path);
  return platform === 'win32' || platform === 'darwin' ? absolute.toLowerCase() : absolute;
}

export function toWorkspacePath(root: string, absolute: string): string {
  return withForwardSlashes(relative(root, absolute)) || '.';
}

/** Git runs the programs that its settings name, so a write there would be a command that nobody has approved. */
export function assertOutsideGitFolder(path: string): void {
  if (GIT_FOLDER.test(path)) throw nothingDoneError('不能通过文件工具修改 Git 内部目录。');
}

/** The absolute path of a candidate that need not exist. Links are not examined. */
export function resolveWithinRoot(root: string, candidate = '.'): string {
  // Change control and workspace paths read a backslash as a separator everywhere; a write must reach the same file.
  const target = resolve(root, isAbsolute(candidate) ? candidate : withForwardSlashes(candidate));
  if (!isWithinRoot(root, target)) throw new Error('路径超出 Quillfen 项目空间，已拒绝访问。');
  return target;
}

/** The result of a file operation. A missing file fails in the user's own words, with the system's code. */
export async function demandExisting<Result extends object | string>(
  shownPath: string,
  operation: Promise<Result>,
): Promise<Result> {
  const result = await unlessMissing(operation);
  if (result !== undefined) return result;
  throw Object.assign(new Error(`文件“${shownPath}”不存在，可能已被移动或删除。`), { code: 'ENOENT' });
}

/** An existing entry and the root that holds it, both with their links resolved. */
export async function locateWithinRoot(root: string, candidate = '.'): Promise<{ realRoot: string; target: string }> {
  const lexical = resolveWithinRoot(root, candidate);
  const realRoot = await realpath(root);
  const target = await demandExisting(toWorkspacePath(root, lexical), realpath(lexical));
  if (!isWithinRoot(realRoot, target)) throw new Error('目标通过链接指向项目空间之外，已拒绝访问。');
  return { realRoot, target };
}

/** The real path of an existing file or folder. Links that stay inside the root are followed. */
export async function resolveExistingWithinRoot(root: string, candidate = '.'): Promise<string> {
  return (await locateWithinRoot(root, candidate)).target;
}

/** The path, under the root's real path, of a file that is about to be created, changed or deleted. */
export async function resolveWorkspaceMutationTarget(root: string, candidate: string): Promise<string> {
  const realRoot = await realpath(root);
  const target = resolveWithinRoot(realRoot, candidate);
  let nearest = target;
  let status = await unlessMissing(lstat(nearest));
  while (!status) {
    const parent = dirname(nearest);
    if (parent === nearest || !isWithinRoot(realRoot, parent)) throw new Error('无法确认目标路径位于项目空间内。');
    nearest = parent;
    status = await unlessMissing(lstat(nearest));
  }
  if (status.isSymbolicLink()) throw new Error('目标路径包含符号链接，已拒绝变更。');
  const realNearest = await realpath(nearest);
  if (!isWithinRoot(realRoot, realNearest)) throw new Error('目标路径通过链接指向项目空间之外，已拒绝变更。');
  // A cloned project can bring a link that gives the Git folder a harmless name.
  if (realNearest !== nearest) assertOutsideGitFolder(relative(realRoot, realNearest));
  return target;
}

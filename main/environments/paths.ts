// Paths that must stay inside a folder. Containment is a matter of text: links are not followed.

import type { Stats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';

export function isInside(root: string, candidate: string): boolean {
  const path = relative(resolve(root), resolve(candidate));
  return !isAbsolute(path) && path.split(sep)[0] !== '..';
}

/** Gives the absolute path. `role` is what the refusal calls it. */
export function assertInside(root: string, candidate: string, role: string): string {
  if (!isInside(root, candidate)) throw new Error(`${role}超出允许目录，操作已拒绝。`);
  return resolve(candidate);
}

function normalizedCase(path: string): string {
  return process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path);
}

export function isSamePath(a: string | undefined, b: string): boolean {
  return a !== undefined && normalizedCase(a) === normalizedCase(b);
}

/** Git separates with slashes everywhere. Off Windows a backslash is part of a name. */
export function toGitPath(path: string): string {
  return path.replaceAll(sep, '/');
}

export function cleanRelative(candidate: string, refusals: { invalid: string; unsafe: string }): string {
  const path = toGitPath(candidate).replace(/^\.\//, '');
  if (path === '' || path === '.' || /^([a-z]:)?\//i.test(path)) throw new Error(refusals.invalid);
  if (path.split('/').some((segment) => ['', '.', '..'].includes(segment))) throw new Error(refusals.unsafe);
  return path;
}

/** The absolute path itself where the real one can't be had. */
export function realPath(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

/** What stands at a path, a link being itself; nothing when the path is free. */
export async function entryAt(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

// What a checkout holds beyond its commit: the patch of its tracked files, and the files that travel beside it.

import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorCode } from '../../../contracts/errors.ts';
import type { Git } from '../git/git-runner.ts';
import { isNestedRepository, PLAIN_DIFF } from '../git/queries.ts';
import { matchesInclude, parseIncludeRules } from './include-patterns.ts';

const ALWAYS_CARRIED = /(^|\/)AGENTS\.override\.md$/i;
const NAMES_PER_TURN = 5_000;
const MAX_NAMED_PATHS = 8;

export interface CarriedFiles {
  untracked: string[];
  /** Those that `.worktreeinclude` names. */
  ignored: string[];
  /** These two kinds would have to travel too, and can't. */
  nestedRepositories: string[];
  undecodableNames: string[];
}

export const carriedPaths = ({ untracked, ignored }: CarriedFiles) => [...untracked, ...ignored];

/** For a refusal. */
export function namePaths(paths: string[]): string {
  const named = paths.slice(0, MAX_NAMED_PATHS).join('、');
  return paths.length > MAX_NAMED_PATHS ? `${named} 等 ${paths.length} 项` : named;
}

function* listedNames(listing: Buffer): Generator<Buffer> {
  for (let start = 0, end = listing.indexOf(0); end >= 0; start = end + 1, end = listing.indexOf(0, start)) {
    yield listing.subarray(start, end);
  }
}

async function readIncludeFile(folder: string): Promise<string> {
  try {
    return await readFile(join(folder, '.worktreeinclude'), 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  }
}

export async function localCopyCandidates(git: Git): Promise<CarriedFiles> {
  const [untracked, ignored, rules] = await Promise.all([
    git.run(['ls-files', '--others', '--exclude-standard', '-z']),
    git.run(['ls-files', '--others', '--ignored', '--exclude-standard', '-z']),
    readIncludeFile(git.folder).then(parseIncludeRules),
  ]);
  const carried: CarriedFiles = { untracked: [], ignored: [], nestedRepositories: [], undecodableNames: [] };
  let seen = 0;
  for (const [kind, { stdout }] of [['untracked', untracked] as const, ['ignored', ignored] as const]) {
    for (const name of listedNames(stdout)) {
      if (++seen % NAMES_PER_TURN === 0) await nextTurn();
      const path = name.toString();
      if (kind === 'ignored' && !ALWAYS_CARRIED.test(path) && !matchesInclude(rules, path)) continue;
      if (isNestedRepository(path)) carried.nestedRepositories.push(path);
      else carried[isUtf8(name) ? kind : 'undecodableNames'].push(path);
    }
  }
  return carried;
}

/** Before the originals go: a file that can't be named can't be copied, and would be lost. */
export function assertNamesDecodable({ undecodableNames }: CarriedFiles): void {
  if (undecodableNames.length === 0) return;
  throw new Error(`以下文件名不是 UTF-8 编码，无法安全迁移，请先重命名：${namePaths(undecodableNames)}`);
}

/** Staged or not, against the current commit. */
export async function uncommittedPatch(git: Git): Promise<Buffer> {
  return (await git.run(['diff', '--binary', ...PLAIN_DIFF, '--no-textconv', 'HEAD', '--'])).stdout;
}

/** A patch that doesn't apply fails before anything is changed. */
export async function applyPatch(git: Git, patch: Buffer): Promise<void> {
  if (patch.length === 0) return;
  await git.run(['apply', '--check', '--whitespace=nowarn', '-'], { input: patch });
  await git.run(['apply', '--whitespace=nowarn', '-'], { input: patch });
}

/** A patch holds nothing of what has changed inside a submodule. */
export async function changedSubmodules(git: Git): Promise<string[]> {
  const { stdout } = await git.run(['diff', '--raw', '-z', '--no-renames', '--ignore-submodules=none', 'HEAD', '--']);
  const entries = stdout.toString().matchAll(/:\d+ (\d+) [^\0]*\0([^\0]*)\0/g);
  return [...entries].flatMap(([, mode, path]) => (mode === '160000' && path ? path : []));
}

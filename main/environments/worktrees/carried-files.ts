// What a checkout holds beyond its commit: changes of its tracked files, and the files that travel beside them.

import { isUtf8 } from 'node:buffer';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorCode } from '../../../contracts/errors.ts';
import type { Git } from '../git/git-runner.ts';
import { listedNames, parseSubmodules } from '../git/listings.ts';
import { hasUnfinishedOperation, isNestedRepository, PLAIN_DIFF } from '../git/queries.ts';
import { entryAt } from '../paths.ts';
import { forEachFile } from './file-copies.ts';
import { matchesInclude, parseIncludeRules } from './include-patterns.ts';

const ALWAYS_CARRIED = /(^|\/)AGENTS\.override\.md$/i;
const NAMES_PER_TURN = 5_000;
const MAX_NAMED_PATHS = 8;

export interface CarriedFiles {
  untracked: string[];
  /** Ignored files that `.worktreeinclude` names. */
  included: string[];
  /** Ignored files that the task has made or changed. */
  ownIgnored: string[];
  /** These two kinds would have to travel too, and can't. */
  nestedRepositories: string[];
  undecodableNames: string[];
}

export const carriedPaths = ({ untracked, included, ownIgnored }: CarriedFiles) => [
  ...untracked,
  ...included,
  ...ownIgnored,
];

/** For a refusal. */
export function namePaths(paths: string[]): string {
  const named = paths.slice(0, MAX_NAMED_PATHS).join('、');
  return paths.length > MAX_NAMED_PATHS ? `${named} 等 ${paths.length} 项` : named;
}

async function readIncludeFile(folder: string): Promise<string> {
  try {
    return await readFile(join(folder, '.worktreeinclude'), 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  }
}

/** `ownPaths` are the files that the task has made or changed, whether or not git ignores them. */
export async function localCopyCandidates(git: Git, ownPaths: readonly string[]): Promise<CarriedFiles> {
  const [untracked, ignored, rules] = await Promise.all([
    git.run(['ls-files', '--others', '--exclude-standard', '-z']),
    git.run(['ls-files', '--others', '--ignored', '--exclude-standard', '-z']),
    readIncludeFile(git.folder).then(parseIncludeRules),
  ]);
  const own = new Set(ownPaths);
  const kindOfIgnored = (path: string) => {
    if (own.has(path)) return 'ownIgnored';
    return ALWAYS_CARRIED.test(path) || matchesInclude(rules, path) ? 'included' : undefined;
  };
  const carried: CarriedFiles = {
    untracked: [],
    included: [],
    ownIgnored: [],
    nestedRepositories: [],
    undecodableNames: [],
  };
  let seen = 0;
  for (const [isIgnored, { stdout }] of [[false, untracked] as const, [true, ignored] as const]) {
    for (const name of listedNames(stdout)) {
      if (++seen % NAMES_PER_TURN === 0) await nextTurn();
      const path = name.toString();
      const kind = isIgnored ? kindOfIgnored(path) : 'untracked';
      if (!kind) continue;
      if (isNestedRepository(path)) carried.nestedRepositories.push(path);
      else carried[isUtf8(name) ? kind : 'undecodableNames'].push(path);
    }
  }
  return carried;
}

/** Before the originals go: a file that can't be named can't be copied, and would be lost. */
export function assertNamesDecodable(undecodableNames: string[]): void {
  if (undecodableNames.length === 0) return;
  throw new Error(`以下文件名不是 UTF-8 编码，无法安全迁移，请先重命名：${namePaths(undecodableNames)}`);
}

/** A commit that git is still putting together is no state that could be carried elsewhere. */
export async function assertNothingUnfinished(git: Git): Promise<void> {
  if (await hasUnfinishedOperation(git)) throw new Error('仓库中有未完成的合并或变基，请先完成或取消。');
}

export interface TrackedChanges {
  /** Tracked files whose content isn't that of the commit. */
  edited: string[];
  deleted: string[];
}

/** Changed submodules and nested repositories are left out: they stay where they are. */
export async function trackedChanges(git: Git): Promise<TrackedChanges> {
  const args = ['diff', '--name-only', '-z', '--no-renames', '--no-ext-diff', '--ignore-submodules=all', 'HEAD', '--'];
  const names = [...listedNames((await git.run(args, { comparesFiles: true })).stdout)];
  assertNamesDecodable(names.filter((name) => !isUtf8(name)).map(String));
  const changes: TrackedChanges = { edited: [], deleted: [] };
  await forEachFile(names.map(String), async (path) => {
    const entry = await entryAt(join(git.folder, path));
    changes[!entry || entry.isDirectory() ? 'deleted' : 'edited'].push(path);
  });
  return changes;
}

/** Staged or not, against the current commit. */
export async function uncommittedPatch(git: Git): Promise<Buffer> {
  const args = ['diff', '--binary', ...PLAIN_DIFF, '--no-textconv', 'HEAD', '--'];
  return (await git.run(args, { comparesFiles: true })).stdout;
}

/** A patch that doesn't apply fails before anything is changed. */
export async function applyPatch(git: Git, patch: Buffer): Promise<void> {
  if (patch.length === 0) return;
  await git.run(['apply', '--check', '--whitespace=nowarn', '-'], { input: patch });
  await git.run(['apply', '--whitespace=nowarn', '-'], { input: patch });
}

/** A patch holds nothing of what has changed inside a submodule. */
export async function changedSubmodules(git: Git): Promise<string[]> {
  const args = ['diff', '--raw', '-z', '--no-renames', '--ignore-submodules=none', 'HEAD', '--'];
  return parseSubmodules((await git.run(args, { comparesFiles: true })).stdout.toString());
}

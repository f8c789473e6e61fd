// Real repositories for tests, apart from the machine's own git settings and identity.

import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { temporaryFolder } from './temporary-folder.ts';

type Files = Record<string, string | Uint8Array>;

/** Beside an identity, settings that real users have and that spoil a careless diff or push. */
const SETTINGS = `
[user]
name = 测试者
email = tester@example.invalid
[init]
defaultBranch = main
[diff]
external = true
noprefix = true
context = 0
[color]
ui = always
diff = always
[push]
default = matching
[protocol "file"]
allow = always
`;

/** Until the running test ends, also for the processes that it starts. */
export function isolateGit(): void {
  for (const name of Object.keys(process.env)) if (name.startsWith('GIT_')) vi.stubEnv(name, undefined);
  const folder = temporaryFolder({ config: SETTINGS });
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'config'));
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  vi.stubEnv('GIT_CEILING_DIRECTORIES', dirname(folder));
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
}

export function git(folder: string, ...args: string[]): string {
  const plain = ['-c', 'color.ui=false', '-c', 'core.quotepath=false'];
  return execFileSync('git', [...plain, '-C', folder, ...args], { encoding: 'utf8', stdio: 'pipe' }).trimEnd();
}

export function writeFiles(folder: string, files: Files): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}

export function commitAll(folder: string, subject: string): string {
  git(folder, 'add', '-A');
  git(folder, 'commit', '--allow-empty', '--allow-empty-message', '-m', subject);
  return git(folder, 'rev-parse', 'HEAD');
}

/** A repository on `main` whose first commit holds the files. Call `isolateGit` first. */
export function createRepository(files: Files, folder = temporaryFolder()): string {
  writeFiles(folder, files);
  git(folder, 'init');
  commitAll(folder, '起点');
  return folder;
}

/** Gives the repository a bare `origin` that has its current branch as the upstream. */
export function addOrigin(folder: string): string {
  const origin = temporaryFolder();
  git(origin, 'init', '--bare');
  git(folder, 'remote', 'add', 'origin', origin);
  git(folder, 'push', '-u', 'origin', 'HEAD');
  return origin;
}

/** Each file's hash and each link's target, by relative path; git's own files are left out. */
export function fingerprints(folder: string, prefix = ''): Record<string, string> {
  const entries = readdirSync(join(folder, prefix)).flatMap((name) => {
    if (name === '.git') return [];
    const path = join(folder, prefix, name);
    if (lstatSync(path).isDirectory()) return Object.entries(fingerprints(folder, `${prefix}${name}/`));
    if (lstatSync(path).isSymbolicLink()) return [[prefix + name, `→ ${readlinkSync(path)}`]];
    return [[prefix + name, createHash('sha256').update(readFileSync(path)).digest('hex')]];
  });
  return Object.fromEntries(entries);
}

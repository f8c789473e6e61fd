import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

const BROWSER_PROFILE = /^(app|web)-browser/;

/** The files below a folder, by relative path. */
export function filesBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((path) =>
    statSync(join(folder, path), { throwIfNoEntry: false })?.isFile(),
  );
}

/** What the application itself keeps in its data folder. */
export function stateFiles(userData: string): string[] {
  return filesBelow(userData).filter((path) => !BROWSER_PROFILE.test(path));
}

export function filesHolding(folder: string, content: string | Buffer, paths = filesBelow(folder)): string[] {
  return paths.filter((path) => readFileSync(join(folder, path)).includes(content));
}

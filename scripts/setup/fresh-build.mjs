import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, stopWith } from './commands.mjs';

export const mainProgram = join(root, 'dist', 'main', 'main.js');

const SOURCE_FOLDERS = ['contracts', 'main', 'renderer', 'assets', 'scripts/build'];

/** @param {string} path */
const modifiedAt = (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** The main program is built last, so its time is that of the whole build. */
export function ensureFreshBuild() {
  const builtAt = modifiedAt(mainProgram);
  const sources = SOURCE_FOLDERS.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' }).map((path) => join(folder, path)),
  );
  if (['package-lock.json', ...sources].every((path) => modifiedAt(join(root, path)) <= builtAt)) return;
  console.log('正在构建 Quillfen……');
  if (!run(process.execPath, ['scripts/build.mjs'])) stopWith('构建失败。');
}

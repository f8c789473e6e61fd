import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

function findAppFolder(from: string): string {
  if (existsSync(join(from, 'package.json'))) return from;
  if (dirname(from) === from) throw new Error('找不到 Quillfen 的安装目录。');
  return findAppFolder(dirname(from));
}

/** The folder that holds `assets`, `skills` and `node_modules`, whether the code runs from source or from a build. */
export const appFolder = findAppFolder(import.meta.dirname);

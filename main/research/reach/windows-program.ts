// Windows starts a command script only through its shell, which would interpret the arguments. A package manager's
// script merely names the real program, so that program is started instead.

import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface Program {
  file: string;
  leadingArgs: string[];
}

const EXTENSIONS = ['.com', '.exe', '.cmd', '.bat'];
/** The quoted path, relative to the script's folder, that receives all arguments. */
const SHIM_TARGET = /"%~?dp0%?\\([^"%]+)"\s+%\*/;

export async function findWindowsProgram(name: string, searchPath = process.env.PATH ?? ''): Promise<Program> {
  for (const folder of searchPath
    .split(';')
    .filter(Boolean)
    .map((entry) => entry.replaceAll('"', ''))) {
    const file = EXTENSIONS.map((extension) => join(folder, name + extension)).find((path) => existsSync(path));
    if (!file) continue;
    if (!/\.(cmd|bat)$/.test(file)) return { file, leadingArgs: [] };
    const target = SHIM_TARGET.exec(await readFile(file, 'utf8'))?.[1];
    if (!target) throw new Error(`${name} 是只能由命令解释器运行的脚本，无法安全调用。`);
    const path = join(folder, ...target.split('\\'));
    return /\.exe$/i.test(path) ? { file: path, leadingArgs: [] } : { file: process.execPath, leadingArgs: [path] };
  }
  throw Object.assign(new Error(`spawn ${name} ENOENT`), { code: 'ENOENT' });
}

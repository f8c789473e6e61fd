/*
 * Registers the link scheme for the current user: a desktop entry and `xdg-mime` on Linux,
 * registry values on Windows, nothing on other platforms. Both routes launch the same executable
 * with the same start script and pass the link as the last argument.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { appFolder } from '../base/app-folder.ts';
import { runProgram } from './run-program.ts';

const START_COMMAND = [process.execPath, join(appFolder, 'scripts', 'start.mjs')];

/** A desktop entry escapes twice: once for its quoted argument, once for its string value. */
function desktopEntryArgument(text: string): string {
  // The order matters: the second step must also double the backslashes that the first one added,
  // so `$` ends as `\\$` and a single backslash as four. A lone `%` would start a field code such
  // as `%u`.
  return `"${text
    .replaceAll(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;
}

async function registerOnLinux(): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const entry = `[Desktop Entry]
Type=Application
Name=Quillfen
Comment=专注农业、土壤与地理空间研究
Exec=${START_COMMAND.map(desktopEntryArgument).join(' ')} %u
Icon=${join(appFolder, 'assets', 'quillfen-icon.png')}
Categories=Science;
MimeType=x-scheme-handler/quillfen;
StartupWMClass=quillfen
`;
  const file = join(folder, 'quillfen.desktop');
  // A missing file reads as an empty text and so counts as changed. An installation that moved has
  // other paths in its entry and is registered again.
  if ((await readFile(file, 'utf8').catch(() => '')) === entry) return;
  await mkdir(folder, { recursive: true });
  await writeFile(file, entry);
  await runProgram({ program: 'xdg-mime', args: ['default', 'quillfen.desktop', 'x-scheme-handler/quillfen'] });
}

async function registerOnWindows(): Promise<void> {
  const key = 'HKCU\\Software\\Classes\\quillfen';
  const command = [...START_COMMAND, '%1'].map((part) => `"${part}"`).join(' ');
  const values = [
    [key, '/ve', '/d', 'URL:Quillfen'],
    [key, '/v', 'URL Protocol', '/d', ''],
    [`${key}\\shell\\open\\command`, '/ve', '/d', command],
  ];
  // `/f` overwrites existing values without a question, which nobody could answer here.
  for (const value of values) await runProgram({ program: 'reg', args: ['add', ...value, '/f'] });
}

/** Makes `quillfen://` links start this installation. macOS gives a scheme only to an application bundle. */
export async function registerScheme(): Promise<void> {
  if (process.platform === 'linux') await registerOnLinux();
  if (process.platform === 'win32') await registerOnWindows();
}

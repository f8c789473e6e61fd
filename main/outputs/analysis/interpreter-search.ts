import { readdir, stat } from 'node:fs/promises';
import { delimiter, isAbsolute, posix, resolve } from 'node:path';
import { captureProcess, type Host } from './process-capture.ts';

const LOOK_UP_TIMEOUT_MS = 3_000;
const MAC_FRAMEWORK_VERSIONS = '/Library/Frameworks/Python.framework/Versions';

export interface RuntimeCandidate {
  /** A path, or a name to look up. */
  command: string;
  prefixArguments: string[];
  custom: boolean;
}

async function firstOnSearchPath(command: string, host: Host): Promise<string | undefined> {
  for (const folder of (host.env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const path = await where(resolve(folder, command), host);
    if (path) return path;
  }
  return undefined;
}

/** The absolute path of the file that a command names. Whatever goes wrong on the way means that there is none. */
export async function where(command: string, host: Host = process): Promise<string | undefined> {
  if (isAbsolute(command)) {
    const status = await stat(command).catch(() => undefined);
    return status?.isFile() ? resolve(command) : undefined;
  }
  const program = host.platform === 'win32' ? 'where.exe' : 'which';
  const found = await captureProcess(program, [command], { timeoutMs: LOOK_UP_TIMEOUT_MS, host }).catch(
    () => undefined,
  );
  const [path] = found?.code === 0 ? found.stdout.trim().split('\n') : [];
  if (!path) return undefined;
  // `where.exe` answers in the console's code page, which garbles a Chinese user name.
  const mayBeGarbled = host.platform === 'win32' && /[^\0-\x7f]/.test(path);
  const direct = mayBeGarbled ? await firstOnSearchPath(command, host) : undefined;
  // A relative answer would name another file in the folder where the script runs.
  return direct ?? resolve(path.trim());
}

async function frameworkPythons(versionsFolder: string): Promise<string[]> {
  // Most machines have no such folder.
  const entries = await readdir(versionsFolder, { withFileTypes: true }).catch(() => []);
  const versions = entries
    .filter((entry) => entry.isDirectory() && /^3(?:\.\d+)+$/.test(entry.name))
    .map(({ name }) => name)
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
  return ['Current', ...versions].map((version) => posix.join(versionsFolder, version, 'bin/python3'));
}

export async function automaticPythonCandidates(
  platform: NodeJS.Platform,
  versionsFolder = MAC_FRAMEWORK_VERSIONS,
): Promise<RuntimeCandidate[]> {
  const candidate = (command: string, ...prefixArguments: string[]) => ({ command, prefixArguments, custom: false });
  if (platform === 'win32') return [candidate('py.exe', '-3'), candidate('python.exe'), candidate('python3.exe')];
  const installed =
    platform === 'darwin'
      ? ['/opt/homebrew/bin/python3', '/usr/local/bin/python3', ...(await frameworkPythons(versionsFolder))]
      : [];
  return [...installed, 'python3', 'python'].map((command) => candidate(command));
}

/*
 * Gathers what differs between operating systems: the words shown to the user, the shell to start
 * and the `PATH` that child processes inherit. The functions take the platform as a parameter that
 * defaults to the running one, and those that read the environment take that too, so tests can
 * pass their own. Only `augmentDesktopPath` changes anything: it rewrites `PATH` in the
 * environment it is given, so it has to run before the processes that need the tools are started.
 */
import { posix } from 'node:path';
import { platformWords } from '../../contracts/platform.ts';

type Platform = NodeJS.Platform;

export const desktopPlatformName = (platform: Platform = process.platform) => platformWords(platform).name;
export const secureStorageName = (platform: Platform = process.platform) => platformWords(platform).secureStorage;
export const fileManagerName = (platform: Platform = process.platform) => platformWords(platform).fileManager;

const SECURE_STORAGE_STEPS: Partial<Record<Platform, string>> = {
  darwin: '请解锁“登录”钥匙串并允许访问，然后重新启动 Quillfen。',
  win32: '请确认“凭据管理器”服务正在运行，然后重新启动 Quillfen。',
};
const LINUX_SECURE_STORAGE_STEP = '请安装并解锁密钥环（如 gnome-keyring），然后重新启动 Quillfen。';

/** The refusal of anything that needs a secret, with the step that helps. */
export function secureStorageUnavailable(purpose: string, platform: Platform = process.platform): Error {
  // Platforms without an entry, Linux among them, get the keyring advice.
  const step = SECURE_STORAGE_STEPS[platform] ?? LINUX_SECURE_STORAGE_STEP;
  return new Error(`${secureStorageName(platform)} 当前不可用，无法${purpose}。${step}`);
}

/**
 * How to start a shell, either for a terminal that stays open or for one command that ends by
 * itself.
 */
export interface NativeShellSpec {
  executable: string;
  interactiveArguments: string[];
  commandArguments(command: string): string[];
  label: string;
  scriptExtension: '.ps1' | '.sh';
  /** What is typed into the shell to run the script that `QUILLFEN_TERMINAL_SCRIPT` names. */
  sourceActiveScript: string;
}

/**
 * The dot runs the script in the shell itself, so the variables and folder it sets remain. `\r` is
 * what the Enter key sends.
 */
export const POSIX_SOURCING_LINE = '. "$QUILLFEN_TERMINAL_SCRIPT"\r';

const WINDOWS_SHELL: NativeShellSpec = {
  executable: 'powershell.exe',
  interactiveArguments: ['-NoLogo', '-NoProfile', '-NoExit', '-ExecutionPolicy', 'Bypass', '-Command'],
  commandArguments: (command) => ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command],
  label: 'Windows PowerShell',
  scriptExtension: '.ps1',
  sourceActiveScript: '. $env:QUILLFEN_TERMINAL_SCRIPT\r',
};

function loginShell(platform: Platform, env: NodeJS.ProcessEnv): string {
  const chosen = env.SHELL?.trim() ?? '';
  // On Linux `sh` is often dash, which refuses `--login`.
  const usable = platform === 'darwin' ? ['zsh', 'bash', 'sh'] : ['zsh', 'bash'];
  // A bare `zsh` is refused because it isn't an absolute path, and `/usr/local/bin/fish` because
  // its name isn't listed; on macOS both give `/bin/zsh`.
  if (posix.isAbsolute(chosen) && usable.includes(posix.basename(chosen))) return chosen;
  return platform === 'darwin' ? '/bin/zsh' : '/bin/bash';
}

export function nativeShellSpec(platform: Platform = process.platform, env = process.env): NativeShellSpec {
  if (platform === 'win32') return WINDOWS_SHELL;
  const executable = loginShell(platform, env);
  const label = posix.basename(executable);
  return {
    executable,
    interactiveArguments: [label === 'zsh' ? '-l' : '--login'],
    // `-l` loads the login profile, so a single command sees the same `PATH` additions as a login
    // terminal.
    commandArguments: (command) => ['-lc', command],
    label,
    scriptExtension: '.sh',
    sourceActiveScript: POSIX_SOURCING_LINE,
  };
}

const MAC_TOOL_FOLDERS = ['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', '/usr/local/sbin'];
const HOME_TOOL_FOLDERS = ['.local/bin', '.volta/bin', '.cargo/bin', '.bun/bin', '.asdf/shims', '.pyenv/shims'];

/** Programs started from the macOS desktop get a bare `PATH`; child processes need the user's tools. */
export function augmentDesktopPath(platform: Platform = process.platform, env = process.env): void {
  if (platform !== 'darwin') return;
  const home = env.HOME?.trim() ?? '';
  // A missing or relative `HOME` adds no folders; joined to a relative one they would depend on
  // the current folder.
  const homeFolders = posix.isAbsolute(home) ? HOME_TOOL_FOLDERS.map((folder) => posix.join(home, folder)) : [];
  // An empty entry in `PATH` means the current folder, so it is dropped.
  const current = (env.PATH ?? '').split(':').filter(Boolean);
  // A `Set` keeps the first place of a duplicate: `/usr/local/bin` from further back in `PATH`
  // moves to the front, and a second call changes nothing.
  env.PATH = [...new Set([...MAC_TOOL_FOLDERS, ...homeFolders, ...current])].join(':');
}

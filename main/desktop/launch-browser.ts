import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { DevToolsConnection } from './devtools.ts';

export interface BrowserOptions {
  executable: string;
  profile: string;
  headless: boolean;
  args?: string[];
  /** A browser that is slow to close is waited for, and then left to end by itself; by default it is killed. */
  holdsLogins?: boolean;
}

export interface Browser {
  connection: DevToolsConnection;
  pid?: number;
  exited: Promise<void>;
  /** Asks the browser to end and waits for it. A signal would cost it its recent cookies and page storage. */
  close: () => Promise<void>;
}

const COMMON_FLAGS = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-breakpad',
  '--password-store=basic',
  '--use-mock-keychain',
  '--lang=zh-CN',
];
/** One list, since the browser reads only the last flag of this name. */
const DISABLED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  // An address is asked for as it is written: many public sites of institutes answer only over http.
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  // Parts of a toolbar that is never shown: preparing them takes a quarter of a start.
  'InitialWebUI',
  'PreloadTopChromeWebUI',
  'WebUIReloadButton',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
];
const CLOSE_TIMEOUT_MS = 3_000;
const PATIENT_CLOSE_TIMEOUT_MS = 10_000;
const START_ATTEMPTS = 12;
const START_RETRY_MS = 300;

/** What every start of the executable needs to reach one profile. Chromium refuses to run its sandbox as root. */
export function profileFlags(profile: string): string[] {
  return [`--user-data-dir=${profile}`, ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [])];
}

function spawnBrowser({ executable, profile, headless, args = [], holdsLogins }: BrowserOptions): Browser {
  mkdirSync(profile, { recursive: true });
  const flags = [...profileFlags(profile), ...COMMON_FLAGS, `--disable-features=${DISABLED_FEATURES.join()}`, ...args];
  if (headless) flags.push('--headless=new');
  // In a process group of its own, so that Ctrl+C reaches only main. It ends by itself when its pipe closes.
  const child = spawn(executable, flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: true });
  const connection = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const exited = new Promise<void>((resolve) =>
    child.once('exit', () => resolve()).once('error', () => resolve()),
  ).then(() => connection.close());
  async function close(): Promise<void> {
    connection.root.post('Browser.close');
    if (holdsLogins) return Promise.race([exited, sleep(PATIENT_CLOSE_TIMEOUT_MS, undefined, { ref: false })]);
    const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_TIMEOUT_MS);
    await exited;
    clearTimeout(timer);
  }
  return { connection, pid: child.pid, exited, close };
}

/** Only the browser itself knows whether it lacks a display, a sandbox or a library. */
const startFailure = (executable: string) =>
  `无法启动浏览器 ${executable}。请在终端中直接运行它，查看原因；也可以用环境变量 QUILLFEN_BROWSER 指明另一个浏览器。`;

/** Resolves once the browser answers. The browser of a killed run holds the profile for a moment, hence the retries. */
export async function launchBrowser(options: BrowserOptions): Promise<Browser> {
  for (let attempt = 1; ; attempt++) {
    const browser = spawnBrowser(options);
    try {
      await browser.connection.root.send('Browser.getVersion');
      return browser;
    } catch (cause) {
      if (attempt === START_ATTEMPTS) throw new Error(startFailure(options.executable), { cause });
      await sleep(START_RETRY_MS);
    }
  }
}

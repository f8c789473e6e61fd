// The application's entry for tests: everything is real but the desktop around it, which the harness plays.

import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createSecretStore } from '../../main/base/secret-store.ts';
import { findBrowser, type SystemServices } from '../../main/desktop/desktop.ts';
import { startApplication } from '../../main/shell/start-up.ts';
import { localNetwork } from '../../main/testing/local-network.ts';
import type { TestReport, TestSetup } from './test-setup.ts';

const setup: TestSetup = JSON.parse(process.argv[2] ?? '');

function report(message: TestReport): string {
  // `send` exists only in a process that was started with an IPC channel, hence the optional call.
  process.send?.(message);
  return '';
}

const system: SystemServices = {
  openExternal: async (target) => report({ kind: 'opened', target }),
  reveal: async (target) => report({ kind: 'revealed', target }),
  registerScheme: async () => undefined,
  async showFileDialog(options) {
    report({ kind: 'dialog', options });
    // `once` gives the event's arguments as an array, so the answer is its first element. The
    // dialog counts as open until the next message arrives, whatever that message is.
    const [answer] = await once(process, 'message');
    return answer.paths;
  },
};

/**
 * The file is read again at each call, so a test moves the time by rewriting it while the
 * application runs.
 */
const clockOf = (file: string) => ({ now: () => Date.parse(readFileSync(file, 'utf8')), tickMs: 50 });

process.setSourceMapsEnabled(true);
// A closed channel means that the harness is gone, and without this the application would outlive
// it.
process.on('disconnect', () => process.exit(1));
await startApplication({
  ...setup,
  browser: { executable: findBrowser() ?? '', headless: setup.headless, args: setup.browserArgs },
  network: setup.sitesPort ? localNetwork(setup.sitesPort) : undefined,
  system,
  openSecrets: async () => createSecretStore(setup.secretKey ? Buffer.from(setup.secretKey, 'base64') : undefined),
  automationClock: setup.clockFile ? clockOf(setup.clockFile) : undefined,
  exit: (code) => process.exit(code),
});
report({ kind: 'started' });

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../../main/desktop/find-browser.mjs';

/**
 * Gives a test run a home folder of its own. Tests start login shells and kill them; the developer's start-up files
 * must not run in those: a version manager killed while it holds its lock stalls every later shell of the machine.
 */
export function setup() {
  const home = mkdtempSync(join(tmpdir(), 'quillfen-home-'));
  // The browser may be installed in the real home.
  process.env.QUILLFEN_BROWSER = findBrowser() ?? '';
  process.env.HOME = home;
  for (const name of ['ZDOTDIR', 'BASH_ENV', 'ENV']) delete process.env[name];
  return () => rmSync(home, { recursive: true, force: true });
}

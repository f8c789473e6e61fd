import { chmodSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { temporaryFolder } from './temporary-folder.ts';

/** For the running test, `powershell.exe` is this JavaScript. Not on Windows, which can't start a script by that name. */
export function fakePowerShell(source: string): void {
  const folder = temporaryFolder({ 'powershell.exe': `#!${process.execPath}\n${source}` });
  chmodSync(join(folder, 'powershell.exe'), 0o755);
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
}

import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

export const root = join(import.meta.dirname, '..', '..');

/**
 * Runs a program in the project's folder with its output shown.
 * @param {string} program
 * @param {string[]} args
 * @param {Record<string, string>} [env]
 * @returns {boolean} whether it succeeded
 */
export function run(program, args, env = {}) {
  // On Windows npm is a batch file, which only a shell starts.
  const shell = process.platform === 'win32' && program === 'npm';
  return spawnSync(program, args, { cwd: root, stdio: 'inherit', env: { ...process.env, ...env }, shell }).status === 0;
}

/**
 * Runs a tool of an installed package.
 * @param {string} tool
 * @param {string[]} args
 */
export function runTool(tool, args) {
  return run('npm', ['exec', '--no', '--', tool, ...args]);
}

/**
 * What a program prints, or nothing when it is missing or fails.
 * @param {string} program
 * @param {string[]} args
 */
export function outputOf(program, args) {
  const { status, stdout } = spawnSync(program, args, { cwd: root, encoding: 'utf8' });
  return status === 0 ? stdout : undefined;
}

/**
 * Names the one step that the user has to take, and ends.
 * @param {string} step
 * @returns {never}
 */
export function stopWith(step) {
  console.error(step);
  process.exit(1);
}

import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// Without `import.meta.dirname`: a Node that is too old has to come as far as the sentence that says so.
export const root = join(dirname(fileURLToPath(import.meta.url)), '..', '..');

/**
 * On Windows npm is a batch file, which only the command interpreter starts.
 * @param {string} program
 * @param {string[]} args
 * @returns {[program: string, args: string[]]}
 */
const startable = (program, args) =>
  process.platform === 'win32' && program === 'npm' ? ['cmd.exe', ['/d', '/c', program, ...args]] : [program, args];

/**
 * Runs a program in the project's folder with its output shown.
 * @param {string} program
 * @param {string[]} args
 * @returns {boolean} whether it succeeded
 */
export function run(program, args) {
  return spawnSync(...startable(program, args), { cwd: root, stdio: 'inherit' }).status === 0;
}

/**
 * Runs an installer, whose hundreds of lines help nobody while all goes well.
 * @param {string} program
 * @param {string[]} args
 * @param {Record<string, string>} env
 * @returns {string | undefined} what it complained of when it failed
 */
export function installQuietly(program, args, env) {
  const { status, stderr, error } = spawnSync(...startable(program, args), {
    cwd: root,
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
    maxBuffer: Infinity,
    env: { ...process.env, ...env },
  });
  return status === 0 ? undefined : stderr.trim() || String(error ?? `${program} 意外中止。`);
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

/*
 * Measures the terminal and the Git review beside the bare programs that do the same work, so that
 * a figure shows what the application adds. Each test takes the median of several runs and hands
 * it to reportFigure with an aim.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { spawn } from '@lydell/node-pty';
import { onTestFinished, test } from 'vitest';
import { longestHoldMs, medianMs, reportFigure } from '../testing/bench.ts';
import { createRepository, isolateGit, writeFiles } from '../testing/git-repository.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { GitReviewService } from './git-review.ts';
import { TerminalSessionManager } from './terminal.ts';

const runProgram = promisify(execFile);

/**
 * HOME is a fresh folder, which keeps the user's own shell start-up files out of the figures. The
 * first command runs unmeasured, so that work done only once doesn't count.
 */
async function openTerminal() {
  const folder = temporaryFolder();
  const env = { HOME: folder, PATH: process.env.PATH };
  const manager = new TerminalSessionManager(temporaryFolder(), (event) => JSON.stringify(event), env);
  onTestFinished(() => manager.dispose());
  const run = (command: string) => manager.execute('bench', folder, command);
  await run('true');
  return run;
}

test('a command in the terminal', async () => {
  const run = await openTerminal();
  const measured = await medianMs(() => run('ls'), 41);
  const bare = await medianMs(() => runProgram('bash', ['-c', 'ls']), 41);
  reportFigure({ name: 'terminal: one command, beside bash -c', measured, bare, aim: 2 });
});

test('much output', async () => {
  const run = await openTerminal();
  // Prints 5,888,896 digits and a million line ends, about 6.9 million bytes.
  const command = 'seq 1 1000000';
  const barePty = () => new Promise((resolve) => spawn('bash', ['-c', command], {}).onExit(resolve));
  const measured = await medianMs(() => run(command), 3);
  reportFigure({
    name: 'terminal: 7 MB, beside the bare pseudo-terminal',
    measured,
    bare: await medianMs(barePty, 3),
    aim: 1.5,
  });
  reportFigure({
    name: 'terminal: 7 MB, longest hold of the loop',
    measured: await longestHoldMs(() => run(command)),
    aim: 50,
  });
});

test('a review of many files', async () => {
  isolateGit();
  // All 40 lines of a file differ between the two versions. 2,000 files is the most that a review
  // accepts; one more makes it report an error.
  const version = (text: string) =>
    Object.fromEntries(
      Array.from({ length: 2_000 }, (_, plot) => [`小区/${plot}.csv`, `${plot},${text}\n`.repeat(40)]),
    );
  const root = createRepository(version('5.2'));
  writeFiles(root, version('6.15'));
  const review = new GitReviewService();
  const measured = await medianMs(() => review.inspect(root), 9);
  // The two calls run one after the other, so the bare time is their sum.
  const bare = await medianMs(async () => {
    await runProgram('git', ['-C', root, 'status', '--porcelain=v1', '-z', '--untracked-files=all']);
    await runProgram('git', ['-C', root, 'diff', '--numstat', '-z']);
  }, 9);
  reportFigure({ name: 'git: 2,000 changed files, beside status and numstat', measured, bare, aim: 1.5 });
});

// Brings the user's checkout to another branch or commit.

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Git } from '../git/git-runner.ts';
import { entryAt } from '../paths.ts';
import { changeCheckout, moveBeside, returnChanges, takeChanges, takenFilesIn } from './checkout-changes.ts';
import { type CheckoutPoint, checkoutPointOf } from './workspace-info.ts';

export function isAtPoint(now: CheckoutPoint | undefined, { branch, headCommit }: CheckoutPoint): boolean {
  return now?.branch === branch && Boolean(branch || now?.headCommit === headCommit);
}

export async function switchCheckout(git: Git, point: CheckoutPoint): Promise<void> {
  const { branch, headCommit } = point;
  // By default git overwrites, without a word, an ignored file that the other side tracks.
  const args = ['switch', '--no-overwrite-ignore', ...(branch ? [branch] : ['--detach', headCommit])];
  const { code, stderr } = await changeCheckout(git, args);
  // A failing post-checkout hook gives its exit code to a switch that has taken place.
  if (code === 0 || isAtPoint(await checkoutPointOf(git), point)) return;
  throw new Error(stderr || `Git 命令失败（退出码 ${code}）。`);
}

/** Switches back although something may have been saved since. That goes along, and stays where it is. */
export async function switchBack(git: Git, point: CheckoutPoint, folder: string): Promise<void> {
  const saved = join(folder, 'saved-since');
  const isBack = isAtPoint(await checkoutPointOf(git), point);
  const isHalfDone = Boolean(await entryAt(saved));
  if (isBack && !isHalfDone) return;
  if (!isHalfDone) await takeChanges(git, saved, []);
  if (!isBack) await switchCheckout(git, point);
  await returnChanges(git, saved, (path) => moveBeside(takenFilesIn(saved), git.folder, path));
  await rm(saved, { recursive: true, force: true });
}

// While a worktree is put away its folder bears another name, so that a program that still saves into it gets an error
// instead of losing the file.

import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import { entryAt } from '../paths.ts';
import type { ChangeNote } from './change-note.ts';
import { moveBeside, moveFile } from './checkout-changes.ts';
import { filesBelow } from './file-copies.ts';
import type { WorktreeHome } from './worktree-home.ts';

type Place = Pick<ChangeNote, 'repositoryRoot' | 'worktreePath'>;

export const asideFolder = ({ worktreePath }: Pick<ChangeNote, 'worktreePath'>) => `${worktreePath}.aside`;

export async function moveAside(place: Place): Promise<void> {
  try {
    await rename(place.worktreePath, asideFolder(place));
  } catch (error) {
    throw new Error(`无法移动任务的 Worktree 文件夹，可能有程序正在使用其中的文件：${errorMessage(error)}`);
  }
}

/** Answers a sentence for each file that another program has saved under the old name meanwhile. */
export async function moveBack(home: WorktreeHome, place: Place): Promise<string[]> {
  const [folder, aside] = [place.worktreePath, asideFolder(place)];
  if (!(await entryAt(aside))) return [];
  const remarks: string[] = [];
  if (await entryAt(folder)) {
    for (const path of await filesBelow(folder)) {
      if (await entryAt(join(aside, path))) remarks.push(await moveBeside(aside, aside, path));
      await moveFile(folder, aside, path);
    }
    await rm(folder, { recursive: true });
  }
  await rename(aside, folder);
  // Git may have noted the other name: it does so once a day, when it works in a worktree.
  await home.git(place.repositoryRoot).run(['worktree', 'repair', folder], { allowFailure: true });
  return remarks;
}

export async function removeAside(home: WorktreeHome, place: Place): Promise<void> {
  const aside = asideFolder(place);
  await rm(aside, { recursive: true, force: true, maxRetries: 5 });
  for (const folder of [place.worktreePath, aside]) {
    // Without its folder this only clears git's entry; a new folder of that name isn't git's, and stays.
    await home.removeWorktree(place.repositoryRoot, folder, '工作树');
  }
}

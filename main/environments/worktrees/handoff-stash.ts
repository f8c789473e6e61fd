// The stash entry that holds a checkout's changes while a hand-off runs. It is known by its commit id.

import type { Git } from '../git/git-runner.ts';
import { readStatus } from '../git/queries.ts';
import { taskSegment } from './worktree-home.ts';

const newestStash = (git: Git) => git.tryRead(['rev-parse', '--quiet', '--verify', 'refs/stash']);

/** Nothing when the checkout has no changes. */
export async function pushHandoffStash(git: Git, label: string): Promise<string | undefined> {
  if ((await readStatus(git)).length === 0) return undefined;
  const before = await newestStash(git);
  await git.run(['stash', 'push', '--include-untracked', '--message', `Quillfen Handoff ${taskSegment(label)}`]);
  const after = await newestStash(git);
  return after === before ? undefined : after;
}

export async function dropHandoffStash(git: Git, id: string): Promise<void> {
  if ((await newestStash(git)) !== id) {
    throw new Error(
      'Handoff 期间 Git stash 列表被外部修改；为避免删除他人数据，临时 stash 已保留。请检查 git stash list。',
    );
  }
  await git.run(['stash', 'drop', 'stash@{0}']);
}

export async function restoreHandoffStash(git: Git, id: string): Promise<void> {
  await git.run(['stash', 'apply', '--index', id]);
  await dropHandoffStash(git, id);
}

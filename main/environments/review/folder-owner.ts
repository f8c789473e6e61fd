import type { Git } from '../git/git-runner.ts';

/**
 * Git refuses a repository of another owner, as network shares and external disks often are. Its words name the command
 * that lets the user trust the folder, so they must not be taken for "no repository".
 */
export async function assertOwnedFolder(git: Git): Promise<void> {
  const { stderr } = await git.run(['rev-parse', '--git-dir'], { allowFailure: true });
  if (stderr.includes('safe.directory')) throw new Error(stderr);
}

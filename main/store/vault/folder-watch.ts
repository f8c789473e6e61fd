import { setTimeout as sleep } from 'node:timers/promises';

const PATIENCE_MS = 200;

/**
 * Tells whether a folder is there, without depending on its drive. A hung network drive keeps one of the few threads
 * of all file work for each test, so only one test runs at a time; a drive that stays silent counts as present.
 */
export function createFolderWatch(isFolder: (path: string) => Promise<boolean>): (path: string) => Promise<boolean> {
  let running: { path: string; answer: Promise<boolean> } | undefined;

  async function test(path: string): Promise<boolean> {
    running ??= { path, answer: isFolder(path).finally(() => (running = undefined)) };
    const { path: tested, answer } = running;
    const isPresent = await answer;
    return tested === path ? isPresent : test(path);
  }
  return (path) => Promise.race([test(path), sleep(PATIENCE_MS, true, { ref: false })]);
}

/*
 * Mounts tmpfs file systems of 64 MB over folders, which a test can fill with a ballast file and
 * free again.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const succeeds = (program: string, ...args: string[]) => spawnSync(program, args).status === 0;
const mount = (folder: string) => succeeds('mount', '-t', 'tmpfs', '-o', 'size=64m', 'tmpfs', folder);
/**
 * Lazy, so that the folder is detached even while a process still has files open in it.
 */
const unmount = (folder: string) => succeeds('umount', '--lazy', folder);

export function canMountDisks(): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-disk-'));
  const isMounted = mount(folder) && unmount(folder);
  rmdirSync(folder);
  return isMounted;
}

/** Puts a real, small file system in the place of a folder. */
export function mountSmallDisk(folder: string) {
  mkdirSync(folder, { recursive: true });
  if (!mount(folder)) throw new Error(`Failed to mount a disk at ${folder}.`);
  const ballast = join(folder, 'ballast');
  return {
    /** Takes all free space but `leftBytes`. */
    fill(leftBytes = 0): void {
      const { bavail, bsize } = statfsSync(folder);
      // Appending lets a second call add to the ballast. With 10 free blocks of 4,096 bytes and
      // leftBytes at 4,096, it writes 36,864 bytes.
      writeFileSync(ballast, Buffer.alloc(Math.max(0, bavail * bsize - leftBytes)), { flag: 'a' });
    },
    free: () => rmSync(ballast, { force: true }),
    unmount: () => void unmount(folder),
  };
}

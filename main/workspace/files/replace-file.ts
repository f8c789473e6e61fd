import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { access, constants, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Neither a full disk nor a crash leaves the user's file half written: it holds its old content or the new one. */
export async function replaceFile(target: string, content: Uint8Array, existing: Stats | undefined): Promise<void> {
  // A rename would pass over the file's own write protection.
  if (existing) await access(target, constants.W_OK);
  const temporary = join(dirname(target), `.quillfen-${randomUUID()}.tmp`);
  const file = await open(temporary, 'wx');
  try {
    try {
      await file.writeFile(content);
      // Not every disk knows owners and modes, and only some users may give a file away.
      if (existing)
        await Promise.allSettled([file.chown(existing.uid, existing.gid), file.chmod(existing.mode & 0o777)]);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

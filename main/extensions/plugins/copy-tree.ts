/*
 * Walks the source breadth first and recreates it below the destination by relative path. An error
 * stops the walk and leaves what was already copied, so the caller has to clear the destination.
 */
import { constants, copyFile, lstat, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';

const MAX_PLUGIN_FILES = 4_000;
const MAX_PLUGIN_BYTES = 256 * 1024 * 1024;

/** Copies plain folders and files into an existing, empty folder, and refuses everything else. */
export async function copyPluginTree(sourceRoot: string, destinationRoot: string): Promise<void> {
  let files = 0;
  let bytes = 0;
  const folders = ['.'];
  // The list grows while it is iterated, which replaces recursion. A folder is created before it
  // is queued, so its parent exists by then.
  for (const folder of folders) {
    for (const entry of await readdir(join(sourceRoot, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) throw new Error(`插件包含符号链接，已拒绝安装：${entry.name}`);
      if (entry.isDirectory()) {
        if (entry.name === '.git') continue;
        await mkdir(join(destinationRoot, path));
        folders.push(path);
        continue;
      }
      if (!entry.isFile()) throw new Error(`插件包含不受支持的文件类型：${entry.name}`);
      bytes += (await lstat(join(sourceRoot, path))).size;
      // Checked before the copy: the file that crosses a limit is not written.
      if (++files > MAX_PLUGIN_FILES || bytes > MAX_PLUGIN_BYTES) {
        throw new Error(`插件超过安全上限（${MAX_PLUGIN_FILES} 个文件 / 256 MB）。`);
      }
      await copyFile(join(sourceRoot, path), join(destinationRoot, path), constants.COPYFILE_EXCL);
    }
  }
}

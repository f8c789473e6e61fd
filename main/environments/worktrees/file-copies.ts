// Files on their way between a checkout, a worktree and a snapshot. A link travels as a link and is never followed.

import { createHash } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { copyFile, mkdir, readdir, readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { distinct } from '../../../contracts/values.ts';
import { assertInside, cleanRelative, entryAt } from '../paths.ts';

const MAX_COPIED_FILES = 4_000;
const MAX_COPIED_BYTES = 805_306_368;
const REFUSALS = { invalid: '文件相对路径无效。', unsafe: '文件相对路径包含不安全片段。' };

export interface CopyResult {
  copiedFiles: number;
  /** Also of the files whose destination existed already. */
  copiedBytes: number;
}

async function ensureSafeParent(root: string, path: string): Promise<void> {
  let folder = root;
  for (const segment of path.split('/').slice(0, -1)) {
    folder = join(folder, segment);
    const entry = await entryAt(folder);
    if (!entry) await mkdir(folder);
    else if (entry.isSymbolicLink()) throw new Error(`目标目录包含符号链接：${folder}`);
    else if (!entry.isDirectory()) throw new Error(`目标父路径不是文件夹：${folder}`);
  }
}

/** Leaves alone whatever exists at a destination. */
export async function copyRegularFiles(from: string, to: string, candidates: string[]): Promise<CopyResult> {
  const paths = distinct(candidates.map((path) => cleanRelative(path, REFUSALS)));
  if (paths.length > MAX_COPIED_FILES) {
    throw new Error(`需要复制的本地文件超过 ${MAX_COPIED_FILES} 个，已停止创建工作树。`);
  }
  const result = { copiedFiles: 0, copiedBytes: 0 };
  for (const path of paths) {
    const source = assertInside(from, join(from, path), '源文件');
    const entry = await entryAt(source);
    if (!entry?.isFile() && !entry?.isSymbolicLink()) continue;
    if (entry.isFile()) result.copiedBytes += entry.size;
    if (result.copiedBytes > MAX_COPIED_BYTES) throw new Error('需要复制的本地文件总量超过 768 MB，已停止创建工作树。');

    const destination = assertInside(to, join(to, path), '目标文件');
    await ensureSafeParent(to, path);
    if (await entryAt(destination)) continue;
    if (entry.isFile()) await copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    else await symlink(await readlink(source, 'buffer'), destination);
    result.copiedFiles++;
  }
  return result;
}

/** The files and links below a folder, as relative paths. */
export async function filesBelow(root: string, prefix = ''): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await readdir(join(root, prefix), { withFileTypes: true })) {
    const path = prefix + entry.name;
    paths.push(...(entry.isDirectory() ? await filesBelow(root, `${path}/`) : [path]));
  }
  return paths;
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

/** What the folder `to` has in the place of a file of the folder `from`. */
export async function counterpartOf(from: string, to: string, path: string): Promise<'none' | 'same' | 'other'> {
  const [source, target] = [join(from, path), join(to, path)];
  const [a, b] = await Promise.all([entryAt(source), entryAt(target)]);
  if (!b) return 'none';
  const areFiles = a?.isFile() && b.isFile();
  if (a?.size !== b.size || !(areFiles || (a.isSymbolicLink() && b.isSymbolicLink()))) return 'other';
  const [first, second] = await Promise.all(
    [source, target].map((file) => (areFiles ? digestOf(file) : readlink(file))),
  );
  return first === second ? 'same' : 'other';
}

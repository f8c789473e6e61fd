// The content-addressed store of attachment bytes and page renders. Whatever fails verification reads as absent.

import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join, parse, resolve } from 'node:path';
import { errorCode } from '../../../contracts/errors.ts';
import { asList, asRecord, asText, isFiniteNumber, type JsonObject, parseJson } from '../../../contracts/values.ts';
import type { RenderedPdf } from '../../workspace/document-reader.ts';
import { sha256OfBytes } from '../../workspace/workspace.ts';

/**
 * Written into each index and manifest. After a change of this number the older ones read as empty
 * records, and their contents are built again.
 */
const CACHE_VERSION = 1;
const DIGEST = /^[0-9a-f]{64}$/;
const PRUNE_TARGET_SHARE = 0.8;

/** How a file is known without reading it. */
export interface FileIdentity {
  /** Its path key. */
  target: string;
  size: number;
  mtimeMs: number;
}

export interface SourceBytes {
  buffer: Buffer;
  sha256: string;
}

/**
 * A blank folder means that there is no disk store. The root of a drive is refused because the
 * store creates and deletes folders below the path it is given.
 */
export function resolvedCacheRoot(folder: string | undefined): string | undefined {
  if (!folder?.trim()) return undefined;
  const root = resolve(folder);
  if (root === parse(root).root) throw new Error('多模态缓存目录不能是磁盘根目录。');
  return root;
}

/**
 * The digest becomes a path, so its form is checked first. The first two digits pick a shard: a
 * digest that starts with "ab12" lies in objects/ab under its full name.
 */
function objectDirectory(root: string, sha256: string): string {
  if (!DIGEST.test(sha256)) throw new Error('多模态缓存对象摘要无效。');
  return join(root, 'objects', sha256.slice(0, 2), sha256);
}

/**
 * A path key can hold separators and be longer than a file name may be, so its hash names the
 * index file.
 */
const indexFile = (root: string, target: string) =>
  join(root, 'indexes', `${createHash('sha256').update(target).digest('hex')}.json`);
const renderDirectory = (root: string, sha256: string, variant: string) =>
  join(objectDirectory(root, sha256), `pdf-v1-${variant}`);

async function readJson(file: string): Promise<JsonObject> {
  // A file that cannot be read counts as empty text, so callers get a record without the expected
  // fields instead of an error.
  const record = asRecord(parseJson(await readFile(file, 'utf8').catch(() => '')));
  return record.version === CACHE_VERSION ? record : {};
}

async function writeJson(file: string, fields: JsonObject): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, `${JSON.stringify({ version: CACHE_VERSION, ...fields }, null, 2)}\n`);
}

/**
 * Length and digest come from JSON and may be of any type; the strict comparisons reject a wrong
 * type as well as a wrong value. The length goes first because it spares hashing a truncated file.
 */
async function readVerified(file: string, length: unknown, sha256: unknown): Promise<Buffer | undefined> {
  const bytes = await readFile(file).catch(() => undefined);
  return bytes && bytes.length === length && (await sha256OfBytes(bytes)) === sha256 ? bytes : undefined;
}

/**
 * Sets the modification time of the object's folder, which pruning reads as the time of last use.
 * Nobody waits for it, so a read is not delayed or failed by it.
 */
function markUsed(root: string, sha256: string): void {
  const now = new Date();
  utimes(objectDirectory(root, sha256), now, now).catch(() => {
    // The object merely looks older to the next prune.
  });
}

export async function readStoredSource(root: string, file: FileIdentity): Promise<SourceBytes | undefined> {
  const index = await readJson(indexFile(root, file.target));
  const sha256 = asText(index.sha256);
  // All three must match: the path key confirms whose index this is, while size and modification
  // time show that the file is still the one that was stored.
  if (index.target !== file.target || index.size !== file.size || index.mtimeMs !== file.mtimeMs) return undefined;
  // Checked here because objectDirectory throws on a malformed digest, whereas a damaged index
  // must only read as absent.
  if (!DIGEST.test(sha256)) return undefined;
  const buffer = await readVerified(join(objectDirectory(root, sha256), 'source.bin'), file.size, sha256);
  if (buffer) markUsed(root, sha256);
  return buffer && { buffer, sha256 };
}

/** Two paths with the same content may get here at once; one writes, the other leaves the file alone. */
async function writeBlobOnce(file: string, bytes: Buffer): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, bytes, { flag: 'wx' }).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
}

export async function storeSource(root: string, file: FileIdentity, { buffer, sha256 }: SourceBytes): Promise<void> {
  // The bytes go first, so that an index is not written for content that failed to be stored.
  await writeBlobOnce(join(objectDirectory(root, sha256), 'source.bin'), buffer);
  await writeJson(indexFile(root, file.target), { ...file, sha256, updatedAt: new Date().toISOString() });
}

export async function readStoredRender(
  root: string,
  sha256: string,
  variant: string,
): Promise<RenderedPdf | undefined> {
  const folder = renderDirectory(root, sha256, variant);
  const { sourceSha256, pages, files } = await readJson(join(folder, 'manifest.json'));
  // The digest inside the manifest must agree with the folder it was found in, and a page count
  // must be a whole number from 1 up.
  if (sourceSha256 !== sha256 || !isFiniteNumber(pages) || !Number.isInteger(pages) || pages < 1) return undefined;
  const rendered: Buffer[] = [];
  for (const file of asList(files).map(asRecord)) {
    const name = asText(file.name);
    // The pattern keeps a manifest from naming a file outside its own folder. It takes exactly two
    // digits, so it covers pages 01 to 99.
    const page = /^page-\d\d\.png$/.test(name) && (await readVerified(join(folder, name), file.bytes, file.sha256));
    // One bad page rejects the whole render, so the caller never gets a set with gaps.
    if (!page) return undefined;
    rendered.push(page);
  }
  if (!rendered.length) return undefined;
  markUsed(root, sha256);
  return { pages, rendered };
}

export async function storeRender(
  root: string,
  sourceSha256: string,
  variant: string,
  { pages, rendered }: RenderedPdf,
) {
  const folder = renderDirectory(root, sourceSha256, variant);
  await mkdir(folder, { recursive: true });
  const files: JsonObject[] = [];
  for (const [position, page] of rendered.entries()) {
    // Positions count from 0 and names from 1: position 0 is written as page-01.png.
    const name = `page-${String(position + 1).padStart(2, '0')}.png`;
    await writeFile(join(folder, name), page);
    files.push({ name, bytes: page.length, sha256: await sha256OfBytes(page) });
  }
  // The manifest goes last, since it is what makes the pages readable. If writing stops earlier in
  // a new folder, the render reads as absent.
  await writeJson(join(folder, 'manifest.json'), { sourceSha256, pages, files, createdAt: new Date().toISOString() });
}

/**
 * A missing folder counts as empty, as in a store that has not been written to yet. The name
 * filter keeps pruning away from folders that do not look like the store's own.
 */
async function subfolders(folder: string, name: RegExp): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && name.test(entry.name))
    .map((entry) => join(folder, entry.name));
}

async function calculateDirectoryBytes(folder: string): Promise<number> {
  let bytes = 0;
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) bytes += await calculateDirectoryBytes(path);
    else if (entry.isFile()) bytes += (await stat(path)).size;
  }
  return bytes;
}

/** Removes whole objects, least recently used first, until there is room to grow again. */
export async function pruneDiskCache(root: string, maxBytes: number): Promise<void> {
  const objects: { folder: string; bytes: number; usedAtMs: number }[] = [];
  for (const shard of await subfolders(join(root, 'objects'), /^[0-9a-f]{2}$/)) {
    // The folder's modification time stands for its last use, because markUsed renews it on each
    // verified read.
    for (const folder of await subfolders(shard, DIGEST))
      objects.push({ folder, bytes: await calculateDirectoryBytes(folder), usedAtMs: (await stat(folder)).mtimeMs });
  }
  let total = objects.reduce((sum, { bytes }) => sum + bytes, 0);
  if (total <= maxBytes) return;
  // The limit starts the pruning and a lower mark ends it, so that the next few writes do not
  // trigger it again. With a limit of 384 MiB the mark is about 307 MiB: five objects of 100 MiB
  // shrink to three.
  for (const { folder, bytes } of objects.sort((a, b) => a.usedAtMs - b.usedAtMs)) {
    if (total <= Math.floor(maxBytes * PRUNE_TARGET_SHARE)) break;
    // An object goes with its source and all its renders. Index files stay behind, but a lookup
    // through them finds no bytes and reads as absent.
    await rm(folder, { recursive: true, force: true });
    total -= bytes;
  }
}

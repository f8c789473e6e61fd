import { copyFile, link, mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../../contracts/errors.ts';
import { parseJson } from '../../../contracts/values.ts';
import { writeSynced } from '../../base/synced-write.ts';
import { type DurableMemory, failureText, fileIdentity, readCandidate, type ShapePredicate } from './primary.ts';
import { durableJsonSidecars, temporaryFilesOf, temporaryPath } from './sidecars.ts';

export interface DurableWriteOptions<Value> {
  memory?: DurableMemory;
  /** Gives the bytes of `JSON.stringify(value, null, 2)` more cheaply. They are trusted and not parsed back. */
  serialise?: (value: Value) => Buffer[];
}

/**
 * Writes the value as it is at the moment of the call. Whatever fails, the primary holds either its old or its new
 * text in whole. Writes of one path must not overlap.
 */
export async function persistDurableJson<Value>(
  filePath: string,
  value: Value,
  isSupported: ShapePredicate<unknown>,
  { memory = {}, serialise }: DurableWriteOptions<Value> = {},
): Promise<void> {
  const content = checkedContent(value, isSupported, serialise);
  const { lastKnownGood, backups } = durableJsonSidecars(filePath);
  await mkdir(dirname(filePath), { recursive: true });
  const hasPrimary = await primaryIsValid(filePath, isSupported, memory);
  if (!memory.leftoversRemoved) {
    await removeQuietly([...(await temporaryFilesOf(filePath)), ...(await temporaryFilesOf(lastKnownGood))]);
    memory.leftoversRemoved = true;
  }

  const writeId = `${process.pid}-${Date.now()}`;
  const nextPrimary = temporaryPath(filePath, writeId);
  const nextLastGood = temporaryPath(lastKnownGood, writeId);
  try {
    const areBothWritten = await writeSideBySide(nextPrimary, nextLastGood, content);
    if (!areBothWritten) await writeSynced(nextPrimary, content);
    const identity = await fileIdentity(nextPrimary);
    if (hasPrimary) await rotateBackups(filePath, backups);
    await rename(nextPrimary, filePath);
    memory.soundIdentity = identity;
    if (!areBothWritten) await writeSynced(nextLastGood, content);
    await rename(nextLastGood, lastKnownGood);
  } catch (error) {
    await removeQuietly([nextPrimary, nextLastGood]);
    throw error;
  }
}

/**
 * The last-good copy is a file of its own, never a link: one damage must not hit both. It is synced too, or the next
 * sync on that disk would wait for it, and the journal's hold the event loop. False after any failure: a disk that is
 * nearly full may still take one file after the other.
 */
async function writeSideBySide(primary: string, copy: string, content: string | Buffer[]): Promise<boolean> {
  const writes = await Promise.allSettled([primary, copy].map((path) => writeSynced(path, content)));
  if (writes.every(({ status }) => status === 'fulfilled')) return true;
  await removeQuietly([copy]);
  return false;
}

function checkedContent<Value>(
  value: Value,
  isSupported: ShapePredicate<unknown>,
  serialise: DurableWriteOptions<Value>['serialise'],
): string | Buffer[] {
  const content = serialise ? serialise(value) : JSON.stringify(value, null, 2);
  if (!isSupported(typeof content === 'string' ? parseJson(content) : value)) {
    throw new Error('拒绝保存未通过结构校验的数据。');
  }
  return content;
}

/** False for a missing primary. A damaged one is never overwritten. */
async function primaryIsValid(
  filePath: string,
  isSupported: ShapePredicate<unknown>,
  memory: DurableMemory,
): Promise<boolean> {
  try {
    if ((await fileIdentity(filePath)) !== memory.soundIdentity) await readCandidate(filePath, isSupported);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw new Error(`拒绝覆盖无法验证的主数据文件：${failureText(error)}`, { cause: error });
  }
}

async function rotateBackups(filePath: string, [newest, ...older]: string[]): Promise<void> {
  if (newest === undefined) return;
  await moveDown(newest, older);
  // Renaming one link of a file onto another leaves both, and a killed write can leave such a pair.
  await rm(newest, { force: true });
  await link(filePath, newest).catch(() => copyFile(filePath, newest));
}

/** Moves the file to the first of `places`, after making room there in the same way. */
async function moveDown(path: string, [place, ...furtherPlaces]: string[]): Promise<void> {
  if (place === undefined) return;
  await moveDown(place, furtherPlaces);
  try {
    await rename(path, place);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** A temporary file that can't be removed costs only space. */
async function removeQuietly(paths: string[]): Promise<void> {
  await Promise.allSettled(paths.map((path) => rm(path, { force: true })));
}

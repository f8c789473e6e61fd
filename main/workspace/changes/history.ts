// The history folder: one folder a transaction, holding its copies and its manifest.

import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { asRecord, asText, isFiniteNumber, oneOf, parseJson } from '../../../contracts/values.ts';
import { MIB } from '../../base/file-status.ts';
import { pathKey } from '../files/containment.ts';
import type { ChangeCapture, ChangeManifest, ManifestEntry } from './records.ts';

const MANIFEST_FILE = 'manifest.json';
const MAX_HISTORY_ENTRIES = 500;
const MAX_HISTORY_BYTES = 512 * MIB;

/**
 * Position 7 gives `007.before`. Three digits suffice because a transaction holds at most 32
 * files.
 */
export const backupFileName = (position: number) => `${String(position).padStart(3, '0')}.before`;
/**
 * This has to accept whatever `backupFileName` makes: a stored name that does not match is dropped
 * on reading, and the entry then has no copy to restore from.
 */
const BACKUP_FILE_NAME = /^\d{3}\.before$/;

export const samePath = (left: string, right: string) => pathKey(left) === pathKey(right);

export function isTransactionFolder(historyRoot: string, directory: string): boolean {
  // Only a direct child of the history folder passes; a folder nested deeper does not.
  return samePath(dirname(pathKey(directory)), historyRoot);
}

export function removeTransaction(directory: string): Promise<void> {
  // With `force` a folder that is already gone counts as removed, while other failures still
  // reject.
  return rm(directory, { recursive: true, force: true });
}

/** With `finalEntries` the manifest is that of a completed transaction. */
export function writeManifest(capture: ChangeCapture, finalEntries?: ManifestEntry[]): Promise<void> {
  const manifest: ChangeManifest = {
    version: 1,
    transactionId: capture.transactionId,
    workspaceRoot: capture.workspaceRoot,
    createdAt: capture.createdAt,
    completedAt: finalEntries && new Date().toISOString(),
    entries: finalEntries ?? capture.entries,
  };
  // JSON leaves out an undefined `completedAt`, so the key appears only once a transaction is
  // completed. The second write replaces the first manifest.
  return writeFile(join(capture.directory, MANIFEST_FILE), JSON.stringify(manifest, null, 2));
}

export async function readManifest(historyRoot: string, transactionId: string): Promise<ChangeManifest> {
  // The identifier becomes a folder name, so its form is checked before a path is built. Hex
  // digits and hyphens leave no room for dots or separators, and the 36 characters of a random
  // UUID fit the range.
  if (!/^[0-9a-f-]{20,64}$/i.test(transactionId)) throw new Error('无效的变更事务标识。');
  const directory = join(historyRoot, transactionId);
  if (!isTransactionFolder(historyRoot, directory)) throw new Error('变更事务路径无效。');
  const text = await readFile(join(directory, MANIFEST_FILE), 'utf8').catch(() => {
    throw new Error('恢复快照不存在或已按保留策略清理。');
  });
  const stored = asRecord(parseJson(text));
  // The stored identifier must equal the requested one, so a manifest that was copied into another
  // folder is refused.
  if (stored.version !== 1 || stored.transactionId !== transactionId || !Array.isArray(stored.entries)) {
    throw new Error('恢复快照清单无效。');
  }
  return {
    version: 1,
    transactionId,
    workspaceRoot: asText(stored.workspaceRoot),
    createdAt: asText(stored.createdAt),
    completedAt: asText(stored.completedAt) || undefined,
    entries: stored.entries.map(readManifestEntry),
  };
}

/**
 * Rebuilds the entry field by field, so stored values of a wrong type do not pass through
 * unchecked. `existed` counts only when it is literally true, an unusable size becomes 0, and an
 * empty hash becomes undefined, the sign for a file that does not exist.
 */
function readManifestEntry(value: unknown): ManifestEntry {
  const stored = asRecord(value);
  return {
    path: asText(stored.path),
    existed: stored.existed === true,
    beforeSha256: asText(stored.beforeSha256) || undefined,
    beforeBytes: isFiniteNumber(stored.beforeBytes) ? stored.beforeBytes : 0,
    backupFile: BACKUP_FILE_NAME.exec(asText(stored.backupFile))?.[0],
    operation: oneOf(['added', 'modified', 'deleted'], stored.operation, undefined),
    afterSha256: asText(stored.afterSha256) || undefined,
  };
}

/** Keeps the newest transactions within the limits. Housekeeping never fails: the next pruning tries again. */
export async function pruneHistory(historyRoot: string): Promise<void> {
  // A history folder that cannot be read counts as empty, so nothing is pruned.
  const entries = await readdir(historyRoot, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory()).map((entry) => join(historyRoot, entry.name));
  const newestFirst = (await Promise.all(folders.map(measureTransaction))).sort((a, b) => b.newestMs - a.newestMs);
  let totalBytes = 0;
  // The total goes on growing past a removed transaction, so once the size limit is exceeded all
  // older ones go too, however small. With 300, 300 and 1 MiB only the newest stays.
  for (const [position, { directory, bytes }] of newestFirst.entries()) {
    totalBytes += bytes;
    if (position < MAX_HISTORY_ENTRIES && totalBytes <= MAX_HISTORY_BYTES) continue;
    await removeTransaction(directory).catch(() => undefined);
  }
}

/**
 * The age comes from the newest file because rewriting a manifest does not change the time of its
 * folder. Files that vanish while being measured are left out.
 */
async function measureTransaction(directory: string) {
  const names = await readdir(directory).catch(() => []);
  const statuses = await Promise.all(names.map((name) => stat(join(directory, name)).catch(() => undefined)));
  const files = statuses.filter((status) => status !== undefined).filter((status) => status.isFile());
  return {
    directory,
    bytes: files.reduce((sum, file) => sum + file.size, 0),
    // A transaction that has only just begun holds no file yet, and must not pass for the oldest.
    newestMs: files.length
      ? Math.max(...files.map((file) => file.mtimeMs))
      : ((await stat(directory).catch(() => undefined))?.mtimeMs ?? 0),
  };
}

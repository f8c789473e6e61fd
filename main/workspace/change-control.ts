/*
 * Keeps a batch of file writes undoable by copying the earlier content into a folder of its own
 * first. The capture from `begin` travels through the caller to `finalize`, `rollback` or `abort`,
 * carrying the hashes and copy names against which the disk is compared. The manifest is written
 * at capture and again with the results, and a later revert starts from the history folder and the
 * caller's references. The class itself holds only the path of that folder, so all other state
 * lives in captures and on disk.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { errorMessage } from '../../contracts/errors.ts';
import { distinct } from '../../contracts/values.ts';
import { MIB } from '../base/file-status.ts';
import {
  backupFileName,
  isTransactionFolder,
  pruneHistory,
  removeTransaction,
  writeManifest,
} from './changes/history.ts';
import {
  type ChangeCapture,
  type ChangeCaptureEntry,
  type ChangeReference,
  MAX_TRANSACTION_FILES,
  type ManifestEntry,
  type RevertOutcome,
  type TrackedChange,
} from './changes/records.ts';
import { type Restoration, restoreFiles, verifiedRestoration } from './changes/restore.ts';
import { revertChanges } from './changes/revert.ts';
import { currentState, MAX_FILE_BYTES, regularFileOrMissing } from './changes/tracked-file.ts';
import { resolveWorkspaceMutationTarget } from './files/containment.ts';
import { sha256OfFile } from './files/content-hash.ts';
import { normalizedRelative } from './files/written-path.ts';

export type { ChangeCapture, ChangeCaptureEntry, ChangeReference, RevertOutcome, TrackedChange };
export { MAX_TRANSACTION_FILES };

const MAX_TRANSACTION_BYTES = 128 * MIB;

/**
 * Makes changes of workspace files reversible. A writer calls `begin` with every path that it will touch, writes, and
 * calls `finalize`. When either fails it calls `rollback`, and `abort` only if that succeeded: until then the
 * transaction holds the only copy of the earlier content.
 */
export class ChangeControl {
  readonly historyRoot: string;

  constructor(userDataPath: string) {
    this.historyRoot = resolve(userDataPath, 'change-history');
  }

  async initialize(): Promise<void> {
    await mkdir(this.historyRoot, { recursive: true });
    await this.prune();
  }

  async begin(workspaceRoot: string, candidates: readonly string[]): Promise<ChangeCapture> {
    // Paths are normalised before duplicates go, so `./a.txt` and `a.txt` become one entry and
    // count once towards the limit.
    const paths = distinct(candidates.map(normalizedRelative));
    if (paths.length === 0) throw new Error('变更事务至少需要一个文件路径。');
    if (paths.length > MAX_TRANSACTION_FILES) throw new Error(`单次变更最多支持 ${MAX_TRANSACTION_FILES} 个文件。`);
    // The capture keeps the real path, so later steps work on the same folder even if a link in
    // the caller's path is pointed elsewhere.
    const root = await realpath(workspaceRoot);
    const transactionId = randomUUID();
    const directory = join(this.historyRoot, transactionId);
    // This is not recursive and throws when the history folder is missing, so `initialize` has to
    // run first.
    await mkdir(directory);
    try {
      const entries = await captureFiles(root, paths, directory);
      const capture = { transactionId, workspaceRoot: root, directory, createdAt: new Date().toISOString(), entries };
      await writeManifest(capture);
      return capture;
    } catch (error) {
      // What cannot be removed now goes with a later pruning.
      await removeTransaction(directory).catch(() => undefined);
      throw error;
    }
  }

  /** The files that differ from their captured state. A transaction without any leaves no trace. */
  async finalize(capture: ChangeCapture): Promise<TrackedChange[]> {
    const entries: ManifestEntry[] = [];
    // All files are compared before the manifest is rewritten. When one comparison throws, the
    // manifest from `begin` stays as it was.
    for (const entry of capture.entries) entries.push(await compareWithDisk(capture.workspaceRoot, entry));
    await writeManifest(capture, entries);
    // An unchanged file gives undefined, which `?? []` turns into no element. Its entry still
    // stands in the manifest, without an operation.
    const changes = entries.flatMap((entry) => trackedChange(capture.transactionId, entry) ?? []);
    await (changes.length > 0 ? this.prune() : removeTransaction(capture.directory));
    return changes;
  }

  /** Restores every captured file after a failed write. Its own failure tells the user where the copies are. */
  async rollback({ workspaceRoot, directory, entries }: ChangeCapture): Promise<void> {
    try {
      const restorations: Restoration[] = [];
      for (const entry of entries) {
        const { sha256 } = await currentState(workspaceRoot, entry.path);
        // A file that still has its captured hash needs no restoring. Two absent hashes are equal
        // as well, so a file that never came into being is skipped.
        if (sha256 !== entry.beforeSha256) restorations.push(await verifiedRestoration(directory, entry));
      }
      // This waits until every needed copy is verified, so a damaged copy stops the rollback
      // before the first file is touched.
      await restoreFiles(workspaceRoot, restorations);
    } catch (cause) {
      throw new Error(`${errorMessage(cause)}（文件未能恢复，变更前的副本保留在：${directory}）`, { cause });
    }
  }

  /** Discards the copies of a transaction. */
  async abort({ directory }: ChangeCapture): Promise<void> {
    // The removal is recursive and the directory comes from the caller, so a path that is not
    // directly below the history folder is silently ignored.
    if (isTransactionFolder(this.historyRoot, directory)) await removeTransaction(directory);
  }

  /** Undoes finalised changes, given in any order. A file that was changed since is never overwritten. */
  revert(workspaceRoot: string, references: readonly ChangeReference[]): Promise<RevertOutcome> {
    return revertChanges(this.historyRoot, workspaceRoot, references);
  }

  prune(): Promise<void> {
    return pruneHistory(this.historyRoot);
  }
}

async function captureFiles(root: string, paths: string[], directory: string): Promise<ChangeCaptureEntry[]> {
  const entries: ChangeCaptureEntry[] = [];
  let totalBytes = 0;
  for (const [index, path] of paths.entries()) {
    const target = await resolveWorkspaceMutationTarget(root, path);
    const status = await regularFileOrMissing(target);
    if (!status) {
      entries.push({ path, existed: false, beforeBytes: 0 });
      continue;
    }
    // Both limits are tested before the content is read into memory, and a value exactly on a
    // limit passes.
    if (status.size > MAX_FILE_BYTES) throw new Error('单个可恢复文件不能超过 64 MB。');
    totalBytes += status.size;
    if (totalBytes > MAX_TRANSACTION_BYTES) throw new Error('单次可恢复变更的原文件总量不能超过 128 MB。');
    const backupFile = backupFileName(index + 1);
    const backup = join(directory, backupFile);
    // With `wx` the write fails if the copy already exists, so no earlier copy is overwritten.
    await writeFile(backup, await readFile(target), { flag: 'wx' });
    // Hash and size are taken from the copy, not the source. They describe what a rollback would
    // restore even if the source changes in the meantime.
    const { sha256, bytes } = await sha256OfFile(backup);
    entries.push({ path, existed: true, beforeSha256: sha256, beforeBytes: bytes, backupFile });
  }
  return entries;
}

/**
 * An absent hash means an absent file. From none to some is `added`, from one hash to another
 * `modified`, from some to none `deleted`. Equal hashes leave `operation` unset, by which
 * `trackedChange` drops the entry. Absent both times is an error, because the writer announced a
 * file and did not make it.
 */
async function compareWithDisk(root: string, entry: ChangeCaptureEntry): Promise<ManifestEntry> {
  const { sha256, bytes } = await currentState(root, entry.path);
  if (!entry.existed && !sha256) throw new Error(`变更事务没有生成目标文件：${entry.path}`);
  const after = { afterSha256: sha256, afterBytes: bytes };
  if (sha256 === entry.beforeSha256) return { ...entry, ...after };
  return { ...entry, operation: !entry.existed ? 'added' : sha256 ? 'modified' : 'deleted', ...after };
}

/**
 * Absent hashes are left out as keys, so an added file has no `beforeSha256` and a deleted one no
 * `afterSha256`.
 */
function trackedChange(transactionId: string, entry: ManifestEntry): TrackedChange | undefined {
  const { path, operation, beforeSha256, afterSha256, beforeBytes, afterBytes = 0 } = entry;
  if (!operation) return undefined;
  return {
    transactionId,
    path,
    operation,
    ...(beforeSha256 && { beforeSha256 }),
    ...(afterSha256 && { afterSha256 }),
    beforeBytes,
    afterBytes,
    reversible: true,
    reviewStatus: 'pending',
  };
}

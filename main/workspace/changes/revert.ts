import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { pathKey, resolveWithinRoot } from '../files/containment.ts';
import { normalizedRelative } from '../files/written-path.ts';
import { readManifest, samePath } from './history.ts';
import {
  type ChangeManifest,
  type ChangeReference,
  MAX_TRANSACTION_FILES,
  type ManifestEntry,
  type RevertOutcome,
} from './records.ts';
import { type Restoration, restoreFiles, verifiedRestoration } from './restore.ts';
import { currentState } from './tracked-file.ts';

/** A reference together with what the history holds about it. */
interface RecordedChange {
  shownPath: string;
  manifest: ChangeManifest;
  entry: ManifestEntry;
}

/** The selected changes of one file, oldest first. */
type Chain = [RecordedChange, ...RecordedChange[]];

/** Every check passes before the first file is written. */
export async function revertChanges(
  historyRoot: string,
  workspaceRoot: string,
  references: readonly ChangeReference[],
): Promise<RevertOutcome> {
  if (references.length === 0) throw new Error('没有可撤销的文件变更。');
  if (references.length > MAX_TRANSACTION_FILES) throw new Error(`单次最多撤销 ${MAX_TRANSACTION_FILES} 个文件。`);
  const root = await realpath(workspaceRoot);
  const changes: RecordedChange[] = [];
  for (const reference of references) changes.push(await findRecordedChange(historyRoot, root, reference));

  const restorations: Restoration[] = [];
  const alreadyReverted: string[] = [];
  for (const chain of chainsByFile(root, changes)) {
    const [{ entry, manifest, shownPath }] = chain;
    const { sha256 } = await currentState(root, entry.path);
    if (sha256 === entry.beforeSha256) {
      alreadyReverted.push(entry.path);
      continue;
    }
    if (!leadsTo(chain, sha256)) {
      throw new Error(`无法撤销“${shownPath}”：文件在生成后又被修改、移动或替换。Quillfen 未覆盖当前内容。`);
    }
    restorations.push(await verifiedRestoration(join(historyRoot, manifest.transactionId), entry, shownPath));
  }
  await restoreFiles(root, restorations);
  return { paths: restorations.map(({ path }) => path), alreadyReverted };
}

async function findRecordedChange(
  historyRoot: string,
  root: string,
  reference: ChangeReference,
): Promise<RecordedChange> {
  const shownPath = reference.path;
  const manifest = await readManifest(historyRoot, reference.transactionId);
  if (!samePath(manifest.workspaceRoot, root)) throw new Error(`变更“${shownPath}”属于其他项目空间，已拒绝撤销。`);
  const wanted = normalizedRelative(shownPath);
  // On a case-sensitive disk one transaction can hold both A.txt and a.txt.
  const entry =
    manifest.entries.find(({ path }) => normalizedRelative(path) === wanted) ??
    manifest.entries.find(({ path }) => normalizedRelative(path).toLowerCase() === wanted.toLowerCase());
  if (!entry?.operation) throw new Error(`找不到“${shownPath}”的完整恢复记录。`);
  if ((['operation', 'beforeSha256', 'afterSha256'] as const).some((field) => entry[field] !== reference[field])) {
    throw new Error(`变更“${shownPath}”的哈希元数据与本地快照不一致，已拒绝撤销。`);
  }
  return { shownPath, manifest, entry };
}

/** Files in the order in which they were first named; a change that was named twice counts once. */
function chainsByFile(root: string, changes: RecordedChange[]): Chain[] {
  const chains = new Map<string, Chain>();
  for (const change of changes) {
    const file = pathKey(resolveWithinRoot(root, change.entry.path));
    const chain = chains.get(file);
    if (!chain) chains.set(file, [change]);
    else if (chain.every(({ manifest }) => manifest.transactionId !== change.manifest.transactionId))
      chain.push(change);
  }
  const age = ({ manifest }: RecordedChange) => `${manifest.completedAt} ${manifest.createdAt}`;
  return [...chains.values()].map((chain) => chain.sort((a, b) => age(a).localeCompare(age(b))));
}

/**
 * Whether the selected changes, and nothing between them, made the present content. Newer changes of the chain may
 * have been taken back already.
 */
function leadsTo(chain: Chain, presentSha256: string | undefined): boolean {
  const isUnbroken = chain.slice(1).every(({ entry }, older) => entry.beforeSha256 === chain[older]?.entry.afterSha256);
  return isUnbroken && chain.some(({ entry }) => entry.afterSha256 === presentSha256);
}

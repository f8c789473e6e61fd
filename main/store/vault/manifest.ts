// `vault.json` names the vault that a folder holds. Its id authenticates every change file, so it is never replaced.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../../contracts/errors.ts';
import { asRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { writeStateFile } from '../../base/state-file.ts';
import { filledText, now } from '../stored-values.ts';
import { ENCRYPTION } from './envelope.ts';
import { SHARED_FILE_MODE } from './vault-files.ts';

const FORMAT = 'quillfen-vault';
const OTHER_VAULT = '该文件夹已属于另一个 Quillfen 加密空间；连接已有空间需要使用恢复密钥。';

interface VaultManifest {
  format: typeof FORMAT;
  version: 1;
  vaultId: string;
  encryption: typeof ENCRYPTION;
  createdAt: string;
}

const manifestPath = (vaultFolder: string) => join(vaultFolder, 'vault.json');
const isSupported = ({ format, version }: JsonObject) => format === FORMAT && version === 1;

/**
 * Rejects for a missing file as well as for broken JSON; the callers decide what each means.
 */
async function readManifest(vaultFolder: string): Promise<JsonObject> {
  return asRecord(JSON.parse(await readFile(manifestPath(vaultFolder), 'utf8')));
}

/** Marks the folder as this vault's. `holdsForeignChanges` is asked only where there is no manifest. */
export async function claimVaultFolder(
  vaultFolder: string,
  vaultId: string,
  holdsForeignChanges: () => Promise<boolean>,
): Promise<void> {
  // Only a missing manifest in a folder without foreign changes leads on to a new one. An
  // unreadable or broken manifest is refused like another vault's, because overwriting it could
  // cost the id that its change files need.
  const existing = await readManifest(vaultFolder).catch(async (error: unknown) => {
    if (errorCode(error) !== 'ENOENT' || (await holdsForeignChanges())) throw new Error(OTHER_VAULT);
    return undefined;
  });
  if (existing && !isSupported(existing)) throw new Error('该文件夹包含不受支持的同步空间。');
  // A supported manifest without an id may still be claimed; one with a different id may not.
  if (existing?.vaultId && existing.vaultId !== vaultId) throw new Error(OTHER_VAULT);
  // Claiming the same folder again rewrites the file but keeps its first creation time.
  const createdAt = filledText(existing?.createdAt) ?? now();
  const manifest: VaultManifest = { format: FORMAT, version: 1, vaultId, encryption: ENCRYPTION, createdAt };
  await writeStateFile(manifestPath(vaultFolder), manifest, SHARED_FILE_MODE);
}

/**
 * Unlike `claimVaultFolder`, this writes nothing, and a failure to read the file reaches the
 * caller as it is.
 */
export async function assertVaultFolder(vaultFolder: string, vaultId: string): Promise<void> {
  const manifest = asRecord(parseJson(await readFile(manifestPath(vaultFolder), 'utf8')));
  if (manifest.format !== FORMAT || manifest.vaultId !== vaultId) throw new Error('同步空间身份不匹配。');
}

/**
 * Takes the id from the folder, as a new computer has none of its own to compare. Missing, broken
 * and unsupported manifests all end in the same message.
 */
export async function restorableVaultId(vaultFolder: string): Promise<string> {
  const manifest = await readManifest(vaultFolder).catch(() => undefined);
  if (manifest && isSupported(manifest) && typeof manifest.vaultId === 'string') return manifest.vaultId;
  throw new Error('所选文件夹中没有可恢复的 Quillfen 加密空间。');
}

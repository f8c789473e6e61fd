// A change file: one snapshot, encrypted and bound to its vault, its device and its number.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { asRecord, asText } from '../../../contracts/values.ts';
import type { VaultDevice } from '../../../contracts/vault.ts';

export const ENCRYPTION = 'AES-256-GCM';
export const CHANGE_FORMAT = 'quillfen-change';
/**
 * GCM uses a nonce of this length as it stands; other lengths are hashed first.
 */
const IV_BYTES = 12;
/**
 * Also given to the decipher, which then refuses a shortened tag instead of checking only the
 * bytes it has.
 */
const TAG_BYTES = 16;

export interface VaultEnvelope {
  version: 1;
  algorithm: typeof ENCRYPTION;
  iv: string;
  tag: string;
  ciphertext: string;
}

export interface VaultChangeRecord<Payload = unknown> {
  format: typeof CHANGE_FORMAT;
  version: 1;
  vaultId: string;
  device: VaultDevice;
  identityId: string;
  sequence: number;
  createdAt: string;
  payload: Payload;
}

/** Where a change file belongs. Anywhere else it fails its authentication. */
export interface ChangeAddress {
  vaultId: string;
  deviceId: string;
  sequence: number;
}

export type DecryptedChange = Pick<VaultChangeRecord, 'identityId' | 'createdAt' | 'payload'>;

/**
 * Authenticated but neither encrypted nor stored in the envelope, so the reader has to rebuild the
 * same text: vault `v`, device `d` and number 7 give `v:d:7`. Changing this format makes every
 * existing change file unreadable.
 */
function additionalData({ vaultId, deviceId, sequence }: ChangeAddress): Buffer {
  return Buffer.from(`${vaultId}:${deviceId}:${sequence}`);
}

/** `recordText` is the JSON of a change record, in as many pieces as the caller likes. */
export function encryptPayload(recordText: Iterable<string>, key: Uint8Array, address: ChangeAddress): VaultEnvelope {
  // Drawn anew for each file, since GCM loses its protection when a nonce repeats under the same
  // key.
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(additionalData(address));
  // `Array.from` drains the pieces in order before `final()` runs, and only after that does
  // `getAuthTag()` have a tag to give.
  const encrypted = Buffer.concat([...Array.from(recordText, (piece) => cipher.update(piece, 'utf8')), cipher.final()]);
  return {
    version: 1,
    algorithm: ENCRYPTION,
    iv: iv.toString('base64url'),
    tag: cipher.getAuthTag().toString('base64url'),
    ciphertext: encrypted.toString('base64url'),
  };
}

export function decryptPayload(stored: unknown, key: Uint8Array, address: ChangeAddress): DecryptedChange {
  const envelope = asRecord(stored);
  if (envelope.version !== 1 || envelope.algorithm !== ENCRYPTION) throw new Error('加密快照格式不受支持。');
  const bytes = (text: unknown) => Buffer.from(asText(text), 'base64url');
  const decipher = createDecipheriv('aes-256-gcm', key, bytes(envelope.iv), { authTagLength: TAG_BYTES });
  decipher.setAAD(additionalData(address)).setAuthTag(bytes(envelope.tag));
  // Not yet authenticated: nothing may parse or return these bytes until `final()` below has
  // checked the tag, which throws on a mismatch.
  const plaintext = decipher.update(bytes(envelope.ciphertext));
  decipher.final();

  const record = asRecord(JSON.parse(plaintext.toString()));
  // The tag vouches for the address given by the caller; this compares it with what the record
  // says of itself.
  const isAsAddressed =
    record.vaultId === address.vaultId &&
    asRecord(record.device).id === address.deviceId &&
    record.sequence === address.sequence;
  if (record.format !== CHANGE_FORMAT || !isAsAddressed) throw new Error('加密快照身份校验失败。');
  return { identityId: asText(record.identityId), createdAt: asText(record.createdAt), payload: record.payload };
}

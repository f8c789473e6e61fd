// The vault's one key: sealed for this computer, and printable for the next.

import { randomBytes } from 'node:crypto';
import type { SecretStore } from '../../base/secret-store.ts';

const KEY_BYTES = 32;
const GROUP = /.{1,5}/g;

export function newMasterKey(): Buffer {
  return randomBytes(KEY_BYTES);
}

export function sealMasterKey(secrets: SecretStore, key: Buffer): string {
  return secrets.seal(key.toString('base64url'));
}

export function openMasterKey(secrets: SecretStore, sealed: string | undefined): Buffer {
  if (!sealed || !secrets.available()) throw new Error('本机加密密钥不可用。');
  const key = Buffer.from(secrets.open(sealed), 'base64url');
  if (key.length !== KEY_BYTES) throw new Error('本机加密密钥已损坏。');
  return key;
}

export function formatRecoveryKey(key: Buffer): string {
  return ['QF1', ...(key.toString('hex').toUpperCase().match(GROUP) ?? [])].join('-');
}

/** Separators and letter case are free, and the prefix is optional. */
export function parseRecoveryKey(text: string): Buffer {
  const digits = text.replace(/^\s*QF1|[^\da-f]/gi, '');
  if (digits.length !== KEY_BYTES * 2) throw new Error('恢复密钥格式不正确。');
  return Buffer.from(digits, 'hex');
}

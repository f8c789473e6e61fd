import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** Seals texts with a key that the operating system keeps. Sealed texts are standard Base64. */
export interface SecretStore {
  available(): boolean;
  seal(text: string): string;
  /** Throws when the store is unavailable or the text was sealed with another key. */
  open(sealed: string): string;
}

export const SECRET_KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Without a key the store is unavailable: it refuses secrets rather than keep them in the clear. */
export function createSecretStore(key: Buffer | undefined): SecretStore {
  function requireKey(): Buffer {
    if (!key) throw new Error('系统安全存储当前不可用。');
    return key;
  }
  return {
    available: () => key !== undefined,
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', requireKey(), nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64');
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, 'base64');
      const nonce = bytes.subarray(0, NONCE_BYTES);
      const decipher = createDecipheriv('aes-256-gcm', requireKey(), nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
    },
  };
}

import { randomBytes } from 'node:crypto';
import { errorMessage } from '../../contracts/errors.ts';
import { secureStorageUnavailable } from '../base/platform.ts';
import { createSecretStore, SECRET_KEY_BYTES, type SecretStore } from '../base/secret-store.ts';

/** The one entry of the system's keyring that Quillfen uses. */
export interface KeyringEntry {
  /** Nothing when the keyring answers that it has no such entry. */
  getPassword(): Promise<string | null | undefined>;
  setPassword(password: string): Promise<void>;
}

async function systemKeyringEntry(): Promise<KeyringEntry> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  return new AsyncEntry('Quillfen', 'secret-store-key', { linux: { store: 'secret-service' } });
}

async function readOrCreateKey(entry: KeyringEntry): Promise<Buffer> {
  if (!(await entry.getPassword())) await entry.setPassword(randomBytes(SECRET_KEY_BYTES).toString('base64'));
  // Read back: a key that the keyring didn't keep would seal texts that no later start can open.
  const key = Buffer.from((await entry.getPassword()) ?? '', 'base64');
  if (key.length !== SECRET_KEY_BYTES) throw new Error('the keyring holds no usable key');
  return key;
}

/** Any error means unavailable for this start: a new key would make every sealed text unreadable for good. */
export async function openSecretStore(openEntry = systemKeyringEntry): Promise<SecretStore> {
  try {
    return createSecretStore(await readOrCreateKey(await openEntry()));
  } catch (error) {
    console.error(secureStorageUnavailable('保存密钥').message, `（${errorMessage(error)}）`);
    return createSecretStore(undefined);
  }
}

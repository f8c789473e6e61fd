/*
 * Opens a store on disk for one test and lets the test open it again over the same files. Folder
 * and secret store are made once and shared by each `reopen`, so a later store finds the data and
 * the key of the earlier one.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createSecretStore, SECRET_KEY_BYTES } from '../base/secret-store.ts';
import { STORE_FILE, type StoreOptions, VeskStore } from '../store/store.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** A real store in a temporary folder, loaded from `document` when one is given. `reopen` is a restart. */
export async function openTestStore(options: Partial<StoreOptions> = {}, document?: object) {
  const folder = temporaryFolder(document ? { [join('data', STORE_FILE)]: JSON.stringify(document) } : {});
  const secrets = createSecretStore(randomBytes(SECRET_KEY_BYTES));

  async function reopen(overrides: Partial<StoreOptions> = {}): Promise<VeskStore> {
    const paths = { userDataPath: join(folder, 'data'), documentsPath: folder };
    // Later spreads win: `overrides` beats the options of the first opening, which beat the
    // default paths and secrets.
    const store = new VeskStore({ ...paths, secrets, ...options, ...overrides });
    // Registered before `initialize`, so it also runs when loading fails. Vitest runs these hooks
    // in reverse order, so the flush comes before the folder is removed.
    onTestFinished(() => store.flush());
    await store.initialize();
    return store;
  }

  const store = await reopen();
  return { store, folder, workspacePath: store.currentWorkspacePath(), reopen };
}

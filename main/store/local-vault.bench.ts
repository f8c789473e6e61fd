/*
 * Measures a vault sync and a restore on a large store: how long each holds the event loop, and
 * how the sync compares with encrypting and writing the same tasks in one go. The second vault has
 * its own store and secret, so it gets at the data through the shared folder and the recovery key.
 */
import { createCipheriv, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { test } from 'vitest';
import { writeSynced } from '../base/synced-write.ts';
import { createSecretStore } from '../base/secret-store.ts';
import { longestHoldMs, medianMs, reportFigure } from '../testing/bench.ts';
import { openTestStore } from '../testing/test-store.ts';
import { captureStore, LocalVault } from './local-vault.ts';
import { addConversation } from './testing/records.ts';

test('a sync and a restore of a store of 40 MB', async () => {
  const { store, folder } = await openTestStore();
  // 200 tasks of 200,000 each make up the 40 million in the test's name.
  const addTask = async () => store.updateTask((await store.createTask()).id, (task) => addConversation(task, 200_000));
  await Promise.all(Array.from({ length: 200 }, addTask));
  const vault = new LocalVault({ userDataPath: folder, secrets: createSecretStore(randomBytes(32)) });
  await vault.createIdentity('bench');
  await vault.connectFolder(folder);

  // Capturing the store is part of what is timed.
  const sync = async () => vault.sync(await captureStore(store, await vault.state()));
  // The yardstick: one stringify, one encryption and one write. The authentication tag is left
  // out, as nothing reads the file back.
  async function inOnePiece(): Promise<void> {
    const cipher = createCipheriv('aes-256-gcm', randomBytes(32), randomBytes(12));
    const encrypted = Buffer.concat([cipher.update(JSON.stringify(store.liveTasks()), 'utf8'), cipher.final()]);
    await writeSynced(join(folder, 'bare'), JSON.stringify({ ciphertext: encrypted.toString('base64url') }));
  }
  reportFigure({ name: 'vault sync of 40 MB: loop held', measured: await longestHoldMs(sync), aim: 50 });
  const [measured, bare] = [await medianMs(sync), await medianMs(inOnePiece)];
  reportFigure({ name: 'vault sync of 40 MB (bare: in one piece)', measured, bare, aim: 2 });

  const other = await openTestStore();
  const otherVault = new LocalVault({ userDataPath: other.folder, secrets: createSecretStore(randomBytes(32)) });
  const restore = () =>
    otherVault.connectExistingFolder(folder, vault.recoveryKey(), (payload) =>
      other.store.restoreVaultSnapshot(payload),
    );
  reportFigure({ name: 'vault restore of 40 MB: loop held', measured: await longestHoldMs(restore), aim: 50 });
});

/*
 * Runs several instances inside one process over real sockets in a temporary folder.
 */
import { EventEmitter, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { singleInstance } from './single-instance.ts';

test('a second start hands over its command line; a socket left behind blocks nobody', async () => {
  const folder = temporaryFolder();
  const handedOver: string[][] = [];
  // The second round uses the same folder, so it has to get past whatever the first server left
  // there.
  for (const link of ['quillfen://skills', 'quillfen://automations']) {
    // `push` gives the new length, so this callback records the command line and accepts it.
    const first = await singleInstance(folder, [], (argv) => handedOver.push(argv) > 0);
    expect(await singleInstance(folder, [link], () => true)).toBeNull();
    await expect.poll(() => handedOver.at(-1)).toEqual([link]);
    await new Promise((resolve) => first?.close(resolve));
  }
});

test('a start during a quit waits for the old instance to end, and is then the first', async () => {
  const folder = temporaryFolder();
  const quitting = await singleInstance(folder, [], () => false);
  const next = singleInstance(folder, ['quillfen://skills'], () => true);
  // From here on the new start is known to have reached the quitting instance.
  const [connection] = await once(quitting ?? new EventEmitter(), 'connection');
  expect(await Promise.race([next, sleep(200, 'waiting')])).toBe('waiting');
  quitting?.close();
  // `close` only stops new connections; the waiting start goes on when its open one ends.
  connection.destroy();
  const server = await next;
  expect(server?.listening).toBe(true);
  server?.close();
});

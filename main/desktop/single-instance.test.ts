import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { singleInstance } from './single-instance.ts';

test('a second start hands over its command line; a socket left behind blocks nobody', async () => {
  const folder = temporaryFolder();
  const handedOver: string[][] = [];
  for (const link of ['quillfen://skills', 'quillfen://automations']) {
    const first = await singleInstance(folder, [], (argv) => handedOver.push(argv));
    expect(await singleInstance(folder, [link], () => undefined)).toBeNull();
    await expect.poll(() => handedOver.at(-1)).toEqual([link]);
    await new Promise((resolve) => first?.close(resolve));
  }
});

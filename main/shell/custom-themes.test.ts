import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { CustomThemeStore } from './custom-themes.ts';

/**
 * The eight bytes that open every PNG file and one more. It is no complete picture, but the store
 * only looks at the head.
 */
const PNG = Buffer.from('89504e470d0a1a0a00', 'hex');

test('a picture is kept, loaded and removed; its content must be what its name says', async () => {
  const folder = temporaryFolder({ '麦田.PNG': PNG, 'false.jpg': PNG, 'sound.webp': 'RIFF0000WAVE', 'empty.png': '' });
  const themes = new CustomThemeStore(join(folder, 'themes'));
  const { id, dataUrl } = await themes.importFile(join(folder, '麦田.PNG'));
  // The name of the source file isn't stored, so a loaded picture has a fixed one.
  expect(await themes.load(id, 'png')).toEqual({ id, name: '自定义画面', format: 'png', dataUrl });
  // Such an id would lead out of the themes folder, so it finds nothing.
  expect(await themes.load('../麦田', 'png')).toBeUndefined();
  await themes.remove(id, 'png');
  expect(await themes.load(id, 'png')).toBeUndefined();

  await expect(themes.importFile(join(folder, 'false.jpg'))).rejects.toThrow('图片格式与文件内容不符');
  await expect(themes.importFile(join(folder, 'sound.webp'))).rejects.toThrow('图片格式与文件内容不符');
  // An empty file fails the same size check as one that is too large.
  await expect(themes.importFile(join(folder, 'empty.png'))).rejects.toThrow('请选择小于 30 MB');
});

/*
 * Checks how outside files become attachments and how their thumbnails look, using real files in
 * temporary folders. The intake test is one sequence on one intake: the same file is refused, then
 * approved by a drop, then resolved, so its steps can't change places. The thumbnail tests go
 * through createThumbnailer and load the image it returns to measure sizes and shades.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { writeArrayBuffer } from 'geotiff';
import { expect, test } from 'vitest';
import { rasterOf } from '../../gis/fixtures/farm.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { AttachmentIntake, pastedFileName } from './attachment-intake.ts';
import { createThumbnailer } from './thumbnail.ts';

test.each([
  ['截图 2025.png', 'image/jpeg', '截图-2025.png'],
  ['../../photo', 'image/jpeg', 'photo.jpg'],
  ['', '', 'clipboard-image.png'],
])('a pasted %j of type %j is stored as %s', (name, type, stored) => {
  expect(pastedFileName(name, type)).toBe(stored);
});

test('an outside file passes only once the user has dropped or pasted it', async () => {
  const { store, folder } = await openTestStore();
  const intake = new AttachmentIntake(store, folder);
  const { id } = await store.createTask();
  const outside = temporaryFolder({ '产量.csv': 'a' });
  const file = join(outside, '产量.csv');

  await expect(intake.resolveAttachment(id, file)).rejects.toThrow('附件未经过文件选择授权：产量.csv');
  await expect(intake.approveDropped([outside])).rejects.toThrow('附件不是普通文件');
  // The file is given twice but comes back once, because paths are made distinct before they are
  // approved.
  expect(await intake.approveDropped([file, file])).toMatchObject([{ name: '产量.csv', size: 1 }]);
  expect(await intake.resolveAttachment(id, file)).toBe(file);

  // Empty data is skipped without an error, and 'eA==' is base64 for the letter x, so the first
  // record is a.png.
  const [pasted] = await intake.importPasted({ inline: [{ data: '' }, { name: 'a.png', data: 'eA==' }] });
  expect(pasted?.name).toBe('a.png');
  expect(readFileSync(await intake.resolveAttachment(id, pasted?.path ?? ''), 'utf8')).toBe('x');
  const tooLarge = Buffer.alloc(12 * 1024 * 1024 + 1).toString('base64');
  await expect(intake.importPasted({ inline: [{ data: tooLarge }] })).rejects.toThrow('单个粘贴附件不能超过 12 MB。');
});

test('pictures and rasters become small thumbnails, other files none', async () => {
  const folder = temporaryFolder({
    'field.png': createCanvas(640, 200).toBuffer('image/png'),
    'dem.tif': new Uint8Array(await writeArrayBuffer(new Uint8Array(800 * 400).fill(90), { width: 800, height: 400 })),
    'notes.txt': 'x',
  });
  const draw = createThumbnailer();
  const sizeOf = async (name: string) => {
    const { width, height } = await loadImage((await draw(join(folder, name))) ?? '');
    return [width, height];
  };
  // Both shrink until the longer side is 320: 640 × 200 by 0.5 and 800 × 400 by 0.4.
  expect([await sizeOf('field.png'), await sizeOf('dem.tif')]).toEqual([
    [320, 100],
    [320, 160],
  ]);
  expect(await draw(join(folder, 'notes.txt'))).toBeUndefined();
});

test('one faulty cell takes no contrast from the thumbnail of measured values', async () => {
  const slopes = Array.from({ length: 97 }, (_, index) => index);
  const folder = temporaryFolder({ 'slope.tif': rasterOf([[-9999, ...slopes, 90_000]]) });
  const image = await loadImage((await createThumbnailer()(join(folder, 'slope.tif'))) ?? '');
  const context = createCanvas(99, 1).getContext('2d');
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, 99, 1);
  const shadeAndOpacity = (pixel: number) => [data[pixel * 4], data[pixel * 4 + 3]];
  // Pixels 1 to 97 hold the slopes 0 to 96. Among the 98 valid values black falls on index 2
  // (slope 2) and white on index 95 (slope 95), so pixel 50 with slope 49 becomes (49 - 2) / 93 *
  // 255, about 129. Values beyond either end clamp to 0 or 255, and the first cell stays
  // transparent.
  expect([0, 1, 3, 50, 97, 98].map(shadeAndOpacity)).toEqual([
    [0, 0],
    [0, 255],
    [0, 255],
    [129, 255],
    [255, 255],
    [255, 255],
  ]);
});

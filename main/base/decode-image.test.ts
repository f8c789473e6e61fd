/*
 * Feeds `decodeImage` small forged files whose headers claim 22,000 by 22,000 pixels, and expects
 * a refusal before anything is decoded. A last case checks the opposite: a genuine 5 by 3 JPEG
 * must still open when its metadata contains such a header.
 */
import { createCanvas } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { decodeImage } from './decode-image.ts';

const canvas = createCanvas(5, 3);
const [png, jpeg] = [canvas.toBuffer('image/png'), canvas.toBuffer('image/jpeg')];
const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');
/**
 * A JPEG frame header of 13 bytes. 0x55f0 is 22,000, and its square, 484 million, exceeds the
 * limit of 160 million.
 */
const HUGE_FRAME = hex('ffc0 000b 08 55f0 55f0 01011100');

// The BMP height is -22,000, which marks rows stored from the top, so its product is negative
// until `Math.abs`.
test.each([
  ['PNG', Buffer.concat([png.subarray(0, 16), hex('000055f0 000055f0'), png.subarray(24)])],
  ['JPEG', Buffer.concat([hex('ffd8 ffe1 0004 ffc0 ff'), HUGE_FRAME])],
  ['GIF', hex('474946383961 f055 f055 000000')],
  ['BMP stored from the top', hex('424d 00000000 00000000 36000000 28000000 f0550000 10aaffff')],
])('a %s that claims 22,000 pixels a side is refused', async (_, file) => {
  await expect(decodeImage(file)).rejects.toThrow('像素数超过安全上限');
});

test("a frame inside a photograph's metadata is not taken for its size", async () => {
  // The segment length 0x000f is 15: two bytes for itself and the 13 of `HUGE_FRAME`, which the
  // scan must step over.
  const image = await decodeImage(Buffer.concat([hex('ffd8 ffe5 000f'), HUGE_FRAME, jpeg.subarray(2)]));
  expect([image.width, image.height]).toEqual([5, 3]);
});

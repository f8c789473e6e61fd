// The decoder allocates what a picture's header claims before it reads a pixel: two gigabytes for a forged file of a
// hundred bytes. For workers only, since it loads the graphics library.

import { type Image, loadImage } from '@napi-rs/canvas';

/** An A0 sheet scanned at 300 dpi has 140 million. */
const MAX_PIXELS = 160_000_000;
const JPEG_FRAMES = [0xc0, 0xc1, 0xc2, 0xc9, 0xca];
const OLD_BMP_HEADER_BYTES = 12;

function jpegPixels(file: Buffer): number {
  for (let at = file.indexOf(0xff, 2); at >= 0; at = file.indexOf(0xff, at + 1)) {
    const marker = file.readUInt8(at + 1);
    if (JPEG_FRAMES.includes(marker)) return file.readUInt16BE(at + 5) * file.readUInt16BE(at + 7);
    const hasLength = marker >= 0xc0 && marker < 0xff && (marker < 0xd0 || marker > 0xd9);
    if (hasLength) at += 1 + file.readUInt16BE(at + 2);
  }
  return 0;
}

/** Zero for other formats. WebP's own limit is about a gigabyte. */
function claimedPixels(file: Buffer): number {
  const start = file.toString('latin1', 0, 4);
  if (start === '\x89PNG') return file.readUInt32BE(16) * file.readUInt32BE(20);
  if (start === 'GIF8') return file.readUInt16LE(6) * file.readUInt16LE(8);
  if (start.startsWith('\xff\xd8')) return jpegPixels(file);
  if (!start.startsWith('BM')) return 0;
  if (file.readUInt32LE(14) === OLD_BMP_HEADER_BYTES) return file.readUInt16LE(18) * file.readUInt16LE(20);
  return Math.abs(file.readInt32LE(18) * file.readInt32LE(22));
}

export async function decodeImage(file: Buffer): Promise<Image> {
  let pixels: number;
  try {
    pixels = claimedPixels(file);
  } catch (cause) {
    throw new Error('图片文件不完整，无法读取。', { cause });
  }
  if (pixels > MAX_PIXELS) throw new Error('图片的像素数超过安全上限，请先缩小或裁剪。');
  return loadImage(file);
}

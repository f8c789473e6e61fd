// The reader allocates and loops as a file's header tells it to, and an array beyond the engine's limit ends the whole
// process, not just the worker. So every size that a header claims is held against the file before it is believed.

import { readSync } from 'node:fs';
import type { GeoTIFFImage } from 'geotiff';
import { GEO_KEY_DIRECTORY_TAG } from './geo-keys.ts';
import { JPEG, SEPARATE_PLANES, type TiffDirectory } from './tiff-decoders.ts';

/** Enough for the offsets and lengths of two million tiles. */
const MAX_TAG_BYTES = 32 * 1024 * 1024;
const MAX_TAGS = 4096;
const MAX_IMAGES = 65_536;
const MAX_SIDE_PIXELS = 4_000_000;
/** One row of tiles, or one strip, is held unpacked at a time. */
const MAX_TILE_ROW_BYTES = 2 ** 31;
const MIN_JPEG_ROWS = 256;
const JPEG_FRAMES = [0xffc0, 0xffc1, 0xffc2];
const [JPEG_QUANTIZATION, JPEG_APPLICATION] = [0xffdb, 0xffe0];
const SHORT = 3;
/** By field type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 0, 0, 8, 8, 8];
/** By version: classic TIFF and BigTIFF. */
const WIDTHS = new Map([
  [42, { offsetBytes: 4, countBytes: 2 }],
  [43, { offsetBytes: 8, countBytes: 8 }],
]);

function damagedHeader(): Error {
  return new Error('GeoTIFF 的文件头无效或与文件内容不符；文件可能已截断、损坏或不是 TIFF。');
}

/** Checks the first directory, the only one that is parsed, and counts the images. A chain that loops or breaks ends. */
export function checkDirectories(descriptor: number, fileBytes: number): { images: number } {
  const field = Buffer.alloc(8);
  readSync(descriptor, field, 0, 2, 0);
  const byteOrder = field.toString('latin1', 0, 2);
  /** NaN beyond the end of the file. */
  function numberAt(offset: number, bytes: number): number {
    if (!(offset + bytes <= fileBytes)) return Number.NaN;
    readSync(descriptor, field.fill(0), 0, bytes, offset);
    if (byteOrder === 'MM') field.subarray(0, bytes).reverse();
    return Number(field.readBigUInt64LE());
  }

  const widths = WIDTHS.get(numberAt(2, 2));
  if (!widths || (byteOrder !== 'II' && byteOrder !== 'MM')) throw damagedHeader();
  const { offsetBytes, countBytes } = widths;
  const entryAt = (directory: number, index: number) => directory + countBytes + index * (4 + 2 * offsetBytes);
  const first = numberAt(offsetBytes, offsetBytes);
  const tags = numberAt(first, countBytes);
  if (!(tags <= MAX_TAGS)) throw damagedHeader();

  let tagBytes = 0;
  for (let index = 0; index < tags; index++) {
    const entry = entryAt(first, index);
    const type = numberAt(entry + 2, 2);
    const bytes = (VALUE_BYTES[type] ?? 0) * numberAt(entry + 4, offsetBytes);
    const start = bytes > offsetBytes ? numberAt(entry + 4 + offsetBytes, offsetBytes) : entry;
    tagBytes += bytes;
    if (!(start + bytes <= fileBytes && tagBytes <= MAX_TAG_BYTES)) throw damagedHeader();
    // In a wider type the number of keys could be billions.
    if (numberAt(entry, 2) === GEO_KEY_DIRECTORY_TAG && type !== SHORT) throw damagedHeader();
  }

  const seen = new Set<number>();
  for (let at = first; at > 0 && at < fileBytes && !seen.has(at) && seen.size < MAX_IMAGES; ) {
    seen.add(at);
    at = numberAt(entryAt(at, numberAt(at, countBytes)), offsetBytes);
  }
  return { images: seen.size };
}

export function checkImageSize(image: GeoTIFFImage): void {
  const sizes = [image.getWidth(), image.getHeight(), image.getSamplesPerPixel()];
  if (!sizes.every((size) => Number.isInteger(size) && size > 0 && size <= MAX_SIDE_PIXELS)) throw damagedHeader();
}

/** The file must list every block that its size calls for, and a row of them must fit into memory. */
export function checkBlockLayout(image: GeoTIFFImage): void {
  const directory: TiffDirectory = image.fileDirectory;
  const [tileWidth, tileHeight] = [image.getTileWidth(), image.getTileHeight()];
  if (![tileWidth, tileHeight].every((side) => Number.isInteger(side) && side > 0)) {
    throw new Error('GeoTIFF 的分块尺寸无效。');
  }
  const across = Math.ceil(image.getWidth() / tileWidth);
  const listed = (directory.StripOffsets ?? directory.TileOffsets)?.length ?? 0;
  if (listed < across * Math.ceil(image.getHeight() / tileHeight)) throw damagedHeader();
  const bands = directory.PlanarConfiguration === SEPARATE_PLANES ? 1 : image.getSamplesPerPixel();
  const rowBytes = across * tileWidth * tileHeight * bands * Math.ceil(image.getBitsPerSample() / 8);
  if (!(rowBytes <= MAX_TILE_ROW_BYTES))
    throw new Error('GeoTIFF 的数据块过大；请先转换为分块（tiled）存储或裁剪研究区。');
}

/** A JPEG block states a size of its own, which the decoder allocates before it reads a pixel. */
function checkJpegFrames(jpeg: Uint8Array, maximumPixels: number): void {
  const shortAt = (at: number) => (jpeg[at] ?? 0) * 256 + (jpeg[at + 1] ?? 0);
  for (let at = jpeg.indexOf(0xff); at >= 0; at = jpeg.indexOf(0xff, at + 1)) {
    const marker = shortAt(at);
    if (JPEG_FRAMES.includes(marker) && shortAt(at + 5) * shortAt(at + 7) > maximumPixels) throw damagedHeader();
    // Tables and application data can hold any bytes, also those of a marker.
    if (marker === JPEG_QUANTIZATION || (marker >= JPEG_APPLICATION && marker < 0xffff)) at += 1 + shortAt(at + 2);
  }
}

/** The decoder of an image's blocks. The ones that are registered for other compressions than JPEG bound themselves. */
export async function boundedDecoder(image: GeoTIFFImage) {
  const directory: TiffDirectory = image.fileDirectory;
  const { getDecoder } = await import('geotiff');
  if (directory.Compression !== JPEG) return getDecoder(directory);
  // A last strip may be coded at the full height of a strip, even where the whole image is lower.
  const rows = Math.max(image.getTileHeight(), MIN_JPEG_ROWS);
  const check = (jpeg: Uint8Array) => checkJpegFrames(jpeg, image.getTileWidth() * rows);
  check(Uint8Array.from(directory.JPEGTables ?? []));
  const decoder = await getDecoder(directory);
  const decodeBlock = decoder.decodeBlock.bind(decoder);
  decoder.decodeBlock = (block: ArrayBuffer) => {
    check(new Uint8Array(block));
    return decodeBlock(block);
  };
  return decoder;
}

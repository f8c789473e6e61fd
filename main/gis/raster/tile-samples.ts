// One tile or strip as a typed array. The reader's own path fetches each value through a DataView, and misreads
// big-endian differences, truncated files and JPEG colours without a word.

import type { GeoTIFFImage } from 'geotiff';
import { clamp } from '../../../contracts/values.ts';
import { JPEG, SEPARATE_PLANES, type TiffDirectory } from './tiff-decoders.ts';
import { boundedDecoder, checkBlockLayout } from './tiff-structure.ts';

const FLOAT_FORMAT = 3;
const FLOAT_PREDICTOR = 3;
const YCBCR = 6;
const BYTE_SWAPS = { 16: 'swap16', 32: 'swap32', 64: 'swap64' } as const;

export interface TileReader {
  /** How many bands a tile interleaves: 1 when each band has tiles of its own. */
  interleavedBands: number;
  /**
   * Rejects a block that is missing, empty or incomplete. Each row of the result is a full tile
   * wide, even where the tile reaches past the image's right edge.
   */
  read(tileColumn: number, tileRow: number, plane: number): Promise<ArrayLike<number>>;
}

export function isFloat32Image(image: GeoTIFFImage): boolean {
  return image.getSampleFormat() === FLOAT_FORMAT && image.getBitsPerSample() === 32;
}

/**
 * One bit is the sign, five are the exponent and ten the fraction. 0xc100 has sign -1, exponent 16
 * and fraction 0.25, which makes -(1.25 × 2) = -2.5.
 */
function halfFloat(bits: number): number {
  const sign = bits & 0x8000 ? -1 : 1;
  const exponent = (bits >> 10) & 0x1f;
  const fraction = (bits & 0x3ff) / 0x400;
  // Infinities share this exponent with NaN and come out as NaN too.
  if (exponent === 0x1f) return Number.NaN;
  // Exponent 0 holds zero and the subnormals, which have no implicit leading 1.
  return sign * (exponent === 0 ? fraction * 2 ** -14 : (1 + fraction) * 2 ** (exponent - 15));
}

function convertYCbCrToRgb(samples: Uint8Array): Uint8Array {
  // A Uint8Array wraps what doesn't fit into a byte. Luma 200 with a red sample of 228 gives
  // 340.2, which would be stored as 84 instead of 255.
  const byte = (value: number) => clamp(Math.round(value), 0, 255);
  for (let at = 0; at + 2 < samples.length; at += 3) {
    const [luma, blue, red] = [samples[at]!, samples[at + 1]! - 128, samples[at + 2]! - 128];
    samples[at] = byte(luma + 1.402 * red);
    samples[at + 1] = byte(luma - 0.34414 * blue - 0.71414 * red);
    samples[at + 2] = byte(luma + 1.772 * blue);
  }
  return samples;
}

function sampleView(image: GeoTIFFImage, directory: TiffDirectory): (block: ArrayBuffer) => ArrayLike<number> {
  const bits = image.getBitsPerSample();
  // Raises the reader's own refusal of 64-bit integers and the like.
  const SampleArray = image.getArrayForSample(0, 0).constructor as Uint8ArrayConstructor;
  const isUniform = Array.from(directory.BitsPerSample ?? []).every((other) => other === bits);
  if (!isUniform || bits === 24) throw new Error('不支持 24 位或各波段位深不同的 GeoTIFF；请先转换为常规数据类型。');
  if (directory.Compression === JPEG && directory.PhotometricInterpretation === YCBCR) {
    return (block) => convertYCbCrToRgb(new Uint8Array(block));
  }
  if (image.getSampleFormat() === FLOAT_FORMAT && bits === 16) {
    return (block) => Float32Array.from(new Uint16Array(block), halfFloat);
  }
  // A typed array throws on a buffer that ends within an element, so a partial last sample is cut
  // off here. The length check in `read` then decides whether enough are left.
  return (block) => new SampleArray(block, 0, Math.floor(block.byteLength / SampleArray.BYTES_PER_ELEMENT));
}

/** The file's decoder, with its samples in this machine's byte order before a predictor sums them up. */
async function nativeOrderDecoder(image: GeoTIFFImage, directory: TiffDirectory) {
  const decoder = await boundedDecoder(image);
  const swap = Object.entries(BYTE_SWAPS).find(([bits]) => Number(bits) === image.getBitsPerSample())?.[1];
  // The floating-point predictor arranges bytes by significance, whatever the file's byte order,
  // so a swap would scramble its blocks.
  if (image.littleEndian || !swap || directory.Predictor === FLOAT_PREDICTOR) return decoder;
  const decodeBlock = decoder.decodeBlock.bind(decoder);
  // Buffer.from shares an ArrayBuffer's memory, so the swap happens in place and `buffer` is the
  // whole block.
  decoder.decodeBlock = async (block: ArrayBuffer) => Buffer.from(await decodeBlock(block))[swap]().buffer;
  return decoder;
}

export async function createTileReader(image: GeoTIFFImage, fileBytes: number): Promise<TileReader> {
  const directory: TiffDirectory = image.fileDirectory;
  const view = sampleView(image, directory);
  // Rejects tile sides that aren't positive integers, by which the lines below divide.
  checkBlockLayout(image);
  const decoder = await nativeOrderDecoder(image, directory);
  const interleavedBands = directory.PlanarConfiguration === SEPARATE_PLANES ? 1 : image.getSamplesPerPixel();
  const [tileWidth, tileHeight, height] = [image.getTileWidth(), image.getTileHeight(), image.getHeight()];
  const [across, down] = [Math.ceil(image.getWidth() / tileWidth), Math.ceil(height / tileHeight)];
  const offsets = directory.StripOffsets ?? directory.TileOffsets;
  const byteCounts = directory.StripByteCounts ?? directory.TileByteCounts;
  const damaged = () => new Error('GeoTIFF 的数据块缺失或不完整；文件可能已截断、损坏或以稀疏方式存储。');

  return {
    interleavedBands,
    async read(tileColumn, tileRow, plane) {
      // Blocks are listed plane by plane, then row by row. With 4 tiles across and 3 down, column
      // 3 of row 2 in plane 1 is (1 × 3 + 2) × 4 + 3 = 23.
      const index = (plane * down + tileRow) * across + tileColumn;
      const bytes = byteCounts?.[index];
      // An unlisted offset counts as the end of the file, so that it fails the same test as a
      // block that runs past it.
      if (!bytes || (offsets?.[index] ?? fileBytes) + bytes > fileBytes) throw damaged();
      // The reader's declaration promises the bare buffer, but it returns a record.
      const samples = view(Reflect.get(await image.getTileOrStrip(tileColumn, tileRow, plane, decoder), 'data'));
      // The last row of tiles may hold fewer image rows: at height 600 and tile height 256, row 2
      // needs only 88.
      const rows = Math.min(tileHeight, height - tileRow * tileHeight);
      if (samples.length < rows * tileWidth * interleavedBands) throw damaged();
      return samples;
    },
  };
}

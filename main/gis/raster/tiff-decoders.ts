// Decoders that the GeoTIFF reader lacks, or has only in a slow, unbounded or faulty form.

import { constants, inflateSync } from 'node:zlib';
import { decodeLzw } from './lzw.ts';

/** The tags of an image that are read here, under the reader's names. */
export interface TiffDirectory {
  ImageWidth: number;
  ImageLength: number;
  BitsPerSample?: ArrayLike<number>;
  Compression?: number;
  PhotometricInterpretation?: number;
  PlanarConfiguration?: number;
  Predictor?: number;
  RowsPerStrip?: number;
  StripOffsets?: ArrayLike<number>;
  StripByteCounts?: ArrayLike<number>;
  TileWidth?: number;
  TileLength?: number;
  TileOffsets?: ArrayLike<number>;
  TileByteCounts?: ArrayLike<number>;
  JPEGTables?: ArrayLike<number>;
  LercParameters?: ArrayLike<number>;
  ModelPixelScale?: ArrayLike<number>;
  ModelTiepoint?: ArrayLike<number>;
  ModelTransformation?: ArrayLike<number>;
  GeoKeyDirectory?: ArrayLike<number>;
  GeoDoubleParams?: ArrayLike<number> | number;
  GeoAsciiParams?: string;
  GDAL_NODATA?: string;
  GDAL_METADATA?: string;
}

type Decode = (block: Uint8Array, maximumBytes: number) => Uint8Array;
type DecodeBlock = (block: Uint8Array, maximumBytes: number, directory: TiffDirectory) => Uint8Array;

export const SEPARATE_PLANES = 2;
export const JPEG = 7;
const [LZW, DEFLATE, OLD_DEFLATE, PACK_BITS, LERC, ZSTD] = [5, 8, 32946, 32773, 34887, 50000];
const LERC_HEADER_ROOM = 4096;

/** What one tile or strip holds once it is unpacked. Without this bound a megabyte can unfold to a gigabyte. */
function blockBytes(directory: TiffDirectory): number {
  const { ImageWidth, ImageLength, TileWidth, TileLength, RowsPerStrip = ImageLength } = directory;
  const bits = Array.from(directory.BitsPerSample ?? [1]);
  const pixelBits =
    directory.PlanarConfiguration === SEPARATE_PLANES ? Math.max(...bits) : bits.reduce((sum, next) => sum + next);
  return Math.ceil(((TileWidth ?? ImageWidth) * pixelBits) / 8) * (TileLength ?? Math.min(RowsPerStrip, ImageLength));
}

function inflate(block: Uint8Array, maximumBytes: number): Uint8Array {
  return inflateSync(block, {
    maxOutputLength: maximumBytes,
    chunkSize: Math.max(constants.Z_MIN_CHUNK, maximumBytes + 1),
  });
}

/** A head byte below 128 announces that many bytes and one more; one above it, repeats of the next byte. */
function unpackBits(block: Uint8Array, maximumBytes: number): Uint8Array {
  const output = new Uint8Array(maximumBytes);
  let written = 0;
  for (let read = 0; read + 1 < block.length && written < maximumBytes; ) {
    const head = block[read++]!;
    if (head < 128) {
      const end = Math.min(block.length, read + head + 1);
      while (read < end && written < maximumBytes) output[written++] = block[read++]!;
    } else if (head > 128) {
      const end = Math.min(maximumBytes, written + 257 - head);
      output.fill(block[read++]!, written, end);
      written = end;
    }
  }
  return output.subarray(0, written);
}

async function loadZstd(): Promise<Decode> {
  const zstd = new (await import('zstddec')).ZSTDDecoder();
  await zstd.init();
  return (block, maximumBytes) => zstd.decode(block, maximumBytes);
}

async function loadLerc(): Promise<DecodeBlock> {
  const [{ decodeLerc }, unpackZstd] = await Promise.all([import('./lerc.ts'), loadZstd()]);
  return (block, maximumBytes, { LercParameters }) => {
    // The second parameter names a compression around LERC's own, which can be larger than the pixels themselves.
    const unpack = [undefined, inflate, unpackZstd][LercParameters?.[1] ?? 0];
    return decodeLerc(unpack?.(block, 2 * maximumBytes + LERC_HEADER_ROOM) ?? block, maximumBytes);
  };
}

/** Call it in each thread that reads GeoTIFFs, before it does. */
export async function registerTiffDecoders(): Promise<void> {
  const { addDecoder, BaseDecoder } = await import('geotiff');
  const register = (compressions: number[], load: () => DecodeBlock | Promise<DecodeBlock>) =>
    addDecoder(compressions, async () => {
      const decode = await load();
      return class extends BaseDecoder {
        private readonly maximumBytes: number;

        constructor(private readonly directory: TiffDirectory) {
          super();
          this.maximumBytes = blockBytes(directory);
        }

        decodeBlock(block: ArrayBuffer): ArrayBufferLike {
          const bytes = decode(new Uint8Array(block), this.maximumBytes, this.directory);
          return bytes.length === bytes.buffer.byteLength ? bytes.buffer : new Uint8Array(bytes).buffer;
        }
      };
    });
  register([LZW], () => decodeLzw);
  register([DEFLATE, OLD_DEFLATE], () => inflate);
  register([PACK_BITS], () => unpackBits);
  register([LERC], loadLerc);
  register([ZSTD], loadZstd);
}

// Decoders that the GeoTIFF reader lacks, or has only in a slow and unbounded form.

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
  ModelPixelScale?: ArrayLike<number>;
  ModelTiepoint?: ArrayLike<number>;
  ModelTransformation?: ArrayLike<number>;
  GeoKeyDirectory?: ArrayLike<number>;
  GeoDoubleParams?: ArrayLike<number> | number;
  GeoAsciiParams?: string;
  GDAL_NODATA?: string;
}

type Decode = (block: Uint8Array, maximumBytes: number) => Uint8Array;

export const SEPARATE_PLANES = 2;
const [LZW, DEFLATE, OLD_DEFLATE, ZSTD] = [5, 8, 32946, 50000];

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

async function loadZstd(): Promise<Decode> {
  const zstd = new (await import('zstddec')).ZSTDDecoder();
  await zstd.init();
  return (block, maximumBytes) => zstd.decode(block, maximumBytes);
}

/** Call it in each thread that reads GeoTIFFs, before it does. */
export async function registerTiffDecoders(): Promise<void> {
  const { addDecoder, BaseDecoder } = await import('geotiff');
  const register = (compressions: number[], load: () => Decode | Promise<Decode>) =>
    addDecoder(compressions, async () => {
      const decode = await load();
      return class extends BaseDecoder {
        private readonly maximumBytes: number;

        constructor(directory: TiffDirectory) {
          super();
          this.maximumBytes = blockBytes(directory);
        }

        decodeBlock(block: ArrayBuffer): ArrayBufferLike {
          const bytes = decode(new Uint8Array(block), this.maximumBytes);
          return bytes.length === bytes.buffer.byteLength ? bytes.buffer : new Uint8Array(bytes).buffer;
        }
      };
    });
  register([LZW], () => decodeLzw);
  register([DEFLATE, OLD_DEFLATE], () => inflate);
  register([ZSTD], loadZstd);
}

// The one way to open a TIFF file: nothing that its header claims is believed before it was held against the file.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { GeoTIFFImage } from 'geotiff';
import { registerTiffDecoders } from './raster/tiff-decoders.ts';
import { checkDirectories, checkImageSize } from './raster/tiff-structure.ts';

export type { TiffDirectory } from './raster/tiff-decoders.ts';
export { boundedDecoder, checkBlockLayout } from './raster/tiff-structure.ts';

/** Reads synchronously: in a worker nothing waits, and a file can have ten thousand strips of one row. */
function fileSlices(descriptor: number) {
  const readSlice = ({ offset, length }: { offset: number; length: number }) => {
    const bytes = new Uint8Array(length);
    readSync(descriptor, bytes, 0, length, offset);
    return bytes.buffer;
  };
  return { fetch: async (slices: Parameters<typeof readSlice>[0][]) => slices.map(readSlice) };
}

/**
 * Hands the first image to `work`, with the number of all that the file holds. Its values can be read only inside.
 * Call it in a worker.
 */
export async function withTiffImage<Result>(
  file: string,
  work: (image: GeoTIFFImage, images: number) => Result | Promise<Result>,
): Promise<Result> {
  const [{ GeoTIFF }] = await Promise.all([import('geotiff'), registerTiffDecoders()]);
  const descriptor = openSync(file, 'r');
  try {
    const { images } = checkDirectories(descriptor, fstatSync(descriptor).size);
    const image = await (await GeoTIFF.fromSource(fileSlices(descriptor))).getImage();
    checkImageSize(image);
    return await work(image, images);
  } finally {
    closeSync(descriptor);
  }
}

/*
 * Draws one file as a small PNG and returns it as a data address, on a worker thread. The file
 * name chooses the route: a TIFF is read through the raster library straight at thumbnail size,
 * anything else is decoded whole and scaled on a canvas. A TIFF then takes one of two readings, a
 * contrast stretch for measured values or an RGB conversion for pictures, and both yield four
 * bytes per pixel. Errors aren't caught here; they reach the caller.
 */
import { readFile } from 'node:fs/promises';
import { type Canvas, createCanvas, ImageData } from '@napi-rs/canvas';
import type { GeoTIFFImage } from 'geotiff';
import { decodeImage } from '../../base/decode-image.ts';
import { serveWorker } from '../../base/worker-call.ts';
import { boundedDecoder, checkBlockLayout, type TiffDirectory, withTiffImage } from '../../gis/tiff-image.ts';

const MAX_SIDE = 320;
/** So many values at either end don't count: one faulty cell would leave all others one grey. */
const OUTER_SHARE = 0.02;
const [BLACK_IS_ZERO, RGB] = [1, 2];

/**
 * Small images are never enlarged. The lower bound of 1 keeps very narrow ones drawable: 3200 × 1
 * scales by 0.1, and its height would otherwise round to 0.
 */
function thumbnailCanvas(width: number, height: number): Canvas {
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  return createCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
}

async function drawImage(file: string): Promise<Canvas> {
  const image = await decodeImage(await readFile(file));
  const canvas = thumbnailCanvas(image.width, image.height);
  const context = canvas.getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Elevations, indices and reflectances; pictures have eight bits, and palettes and print colours their own reading. */
function holdsMeasurements(image: GeoTIFFImage): boolean {
  const { PhotometricInterpretation: meaning }: TiffDirectory = image.fileDirectory;
  return image.getBitsPerSample() !== 8 && (meaning === BLACK_IS_ZERO || meaning === RGB);
}

/** Measured values have no fixed black and white, so nearly the least and the greatest valid one take their places. */
async function stretchedPixels(image: GeoTIFFImage, width: number, height: number): Promise<Uint8ClampedArray> {
  const { PhotometricInterpretation: meaning }: TiffDirectory = image.fileDirectory;
  // Without RGB meaning, the first band alone is read and later shown as grey.
  const samples = meaning === RGB ? [0, 1, 2] : [0];
  // Between neighbours, a missing value would bleed into the valid ones.
  const size = { width, height, resampleMethod: 'nearest' };
  const pool = await boundedDecoder(image);
  const values = (await image.readRasters({ ...size, samples, pool, interleave: true })) as ArrayLike<number>;
  const noData = image.getGDALNoData() ?? Number.NaN;
  // Float32 samples carry rounded values, so a no-data value such as 0.1 would never equal them
  // unless rounded the same way. When none is declared, NaN matches nothing and just the
  // non-finite values drop out.
  const missing = values instanceof Float32Array ? Math.fround(noData) : noData;
  const isValid = (value: number) => Number.isFinite(value) && value !== missing;

  // Typed arrays sort by number, where a plain array would sort as text. The bands are pooled, so
  // one stretch serves all channels and keeps their relation.
  const valid = Float64Array.from(values).filter(isValid).sort();
  const valueAt = (share: number) => valid[Math.round(share * (valid.length - 1))] ?? 0;
  const hasSpread = valueAt(1 - OUTER_SHARE) > valueAt(OUTER_SHARE);
  // When the inner range is flat, the full one is used: 99 zeros and a single 1 would otherwise
  // lose the 1. If that is flat too, shade gives the middle grey 128.
  const [least, greatest] = hasSpread ? [valueAt(OUTER_SHARE), valueAt(1 - OUTER_SHARE)] : [valueAt(0), valueAt(1)];
  const shade = (value: number) => (greatest > least ? ((value - least) / (greatest - least)) * 255 : 128);
  const pixels = new Uint8ClampedArray(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const channels = [0, 1, 2].map((channel) => values[pixel * samples.length + (samples[channel] ?? 0)] ?? Number.NaN);
    // A pixel with one missing channel is left out whole and stays transparent, as the array
    // starts with zeros. The clamped array rounds shades and cuts those outside 0 to 255.
    if (channels.every(isValid)) pixels.set([...channels.map(shade), 255], pixel * 4);
  }
  return pixels;
}

async function picturePixels(image: GeoTIFFImage, width: number, height: number): Promise<Uint8ClampedArray> {
  const samples = (await image.readRGB({
    width,
    height,
    pool: await boundedDecoder(image),
    interleave: true,
    resampleMethod: 'bilinear',
  })) as ArrayLike<number>;
  // The channel count is derived from the length of the result: 204,800 samples for 320 × 160
  // pixels make 4, and the fourth is then read as opacity.
  const channels = Math.max(3, Math.round(samples.length / (width * height)));
  const pixels = new Uint8ClampedArray(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const at = pixel * channels;
    const red = samples[at] ?? 0;
    pixels.set(
      [red, samples[at + 1] ?? red, samples[at + 2] ?? red, channels > 3 ? (samples[at + 3] ?? 255) : 255],
      pixel * 4,
    );
  }
  return pixels;
}

function drawTiff(file: string): Promise<Canvas> {
  return withTiffImage(file, async (image) => {
    // Comes before any pixel is read, so a layout that fails the check costs no decoding.
    checkBlockLayout(image);
    const canvas = thumbnailCanvas(image.getWidth(), image.getHeight());
    const { width, height } = canvas;
    const pixels = await (holdsMeasurements(image) ? stretchedPixels : picturePixels)(image, width, height);
    canvas.getContext('2d').putImageData(new ImageData(pixels, width, height), 0, 0);
    return canvas;
  });
}

const functions = {
  async drawThumbnail(file: string): Promise<string> {
    return (await (/\.tiff?$/i.test(file) ? drawTiff(file) : drawImage(file))).toDataURL('image/png');
  },
};
export type ThumbnailFunctions = typeof functions;

await serveWorker(functions);

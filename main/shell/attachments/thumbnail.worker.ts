import { open, readFile } from 'node:fs/promises';
import { type Canvas, createCanvas, ImageData } from '@napi-rs/canvas';
import { decodeImage } from '../../base/decode-image.ts';
import { serveWorker } from '../../base/worker-call.ts';
import { registerTiffDecoders } from '../../gis/raster/tiff-decoders.ts';
import { boundedDecoder, checkBlockLayout, checkDirectories, checkImageSize } from '../../gis/raster/tiff-structure.ts';

const MAX_SIDE = 320;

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

async function checkTiffHeader(file: string): Promise<void> {
  const handle = await open(file);
  try {
    checkDirectories(handle.fd, (await handle.stat()).size);
  } finally {
    await handle.close();
  }
}

async function drawTiff(file: string): Promise<Canvas> {
  await checkTiffHeader(file);
  await registerTiffDecoders();
  const tiff = await (await import('geotiff')).fromFile(file);
  try {
    const image = await tiff.getImage();
    checkImageSize(image);
    checkBlockLayout(image);
    const canvas = thumbnailCanvas(image.getWidth(), image.getHeight());
    const { width, height } = canvas;
    const samples = (await image.readRGB({
      width,
      height,
      pool: await boundedDecoder(image),
      interleave: true,
      resampleMethod: 'bilinear',
    })) as ArrayLike<number>;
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
    canvas.getContext('2d').putImageData(new ImageData(pixels, width, height), 0, 0);
    return canvas;
  } finally {
    await tiff.close();
  }
}

const functions = {
  async drawThumbnail(file: string): Promise<string> {
    return (await (/\.tiff?$/i.test(file) ? drawTiff(file) : drawImage(file))).toDataURL('image/png');
  },
};
export type ThumbnailFunctions = typeof functions;

await serveWorker(functions);

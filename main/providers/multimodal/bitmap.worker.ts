/*
 * Redraws an image as a PNG that fits a square of the given size and returns it as base64, running
 * in a worker so that decoding and encoding stay off the caller's thread.
 */
import { createCanvas } from '@napi-rs/canvas';
import { decodeImage } from '../../base/decode-image.ts';
import { serveWorker } from '../../base/worker-call.ts';

const functions = {
  /** No model service takes BMP. The picture is never enlarged. */
  async convertToPng({ bytes, maxDimension }: { bytes: Uint8Array; maxDimension: number }): Promise<string> {
    const image = await decodeImage(Buffer.from(bytes));
    // With maxDimension 2,200, a picture of 4,400 by 1,100 gets scale 0.5 and becomes 2,200 by
    // 550.
    const scale = Math.min(1, maxDimension / image.width, maxDimension / image.height);
    // A very thin picture could round to 0, so each edge keeps at least one pixel.
    const scaled = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = createCanvas(scaled(image.width), scaled(image.height));
    const context = canvas.getContext('2d');
    // Transparent areas end up white.
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    return (await canvas.encode('png')).toString('base64');
  },
};
export type BitmapFunctions = typeof functions;

await serveWorker(functions);

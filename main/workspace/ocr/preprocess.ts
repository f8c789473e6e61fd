import type { Canvas } from '@napi-rs/canvas';
import type { OcrSettings } from './records.ts';
import { eraseUprightLines } from './ruled-lines.ts';

const LEVELS = 256;
const DEFAULT_THRESHOLD = 170;
/** How far from the threshold to the mean level of the paper its grain begins. */
const GRAIN_SHARE = 0.8;

/**
 * "grayscale" keeps the luminance of the ink; "high-contrast" goes on to pure black and white. The paper turns white in
 * both: in the wide gaps of a table the engine takes its grain for ink, and then misses decimal points.
 */
export function preprocessCanvas(canvas: Canvas, preprocess: OcrSettings['preprocess']): void {
  if (preprocess === 'none') return;
  const context = canvas.getContext('2d');
  const image = context.getImageData(0, 0, canvas.width, canvas.height);
  setGrayLevels(image.data, (red, green, blue) => 0.299 * red + 0.587 * green + 0.114 * blue);
  const threshold = otsuThreshold(image.data);
  eraseUprightLines(image, threshold);
  if (preprocess === 'high-contrast') {
    setGrayLevels(image.data, (gray) => (gray > threshold ? LEVELS - 1 : 0));
  } else {
    const grain = threshold + GRAIN_SHARE * (meanLevelAbove(threshold, image.data) - threshold);
    setGrayLevels(image.data, (gray) => (gray > grain ? LEVELS - 1 : gray));
  }
  context.putImageData(image, 0, 0);
}

function setGrayLevels(rgba: Uint8ClampedArray, levelOf: (red: number, green: number, blue: number) => number): void {
  for (let at = 0; at < rgba.length; at += 4) {
    rgba[at] = rgba[at + 1] = rgba[at + 2] = levelOf(rgba[at] ?? 0, rgba[at + 1] ?? 0, rgba[at + 2] ?? 0);
  }
}

function meanLevelAbove(threshold: number, rgba: Uint8ClampedArray): number {
  let [sum, pixels] = [0, 0];
  for (let at = 0; at < rgba.length; at += 4) {
    const level = rgba[at] ?? 0;
    if (level <= threshold) continue;
    sum += level;
    pixels++;
  }
  return sum / pixels;
}

/** The gray level that best separates ink, at or below it, from paper. */
export function otsuThreshold(rgba: ArrayLike<number>): number {
  const counts = new Uint32Array(LEVELS);
  for (let at = 0; at < rgba.length; at += 4) {
    const level = rgba[at] ?? 0;
    counts[level] = (counts[level] ?? 0) + 1;
  }
  const pixels = rgba.length / 4;
  const sum = counts.reduce((total, count, level) => total + level * count, 0);
  let best = { level: DEFAULT_THRESHOLD, variance: 0 };
  let darkPixels = 0;
  let darkSum = 0;
  for (const [level, count] of counts.entries()) {
    darkPixels += count;
    darkSum += level * count;
    const lightPixels = pixels - darkPixels;
    if (darkPixels === 0 || lightPixels === 0) continue;
    const variance = darkPixels * lightPixels * (darkSum / darkPixels - (sum - darkSum) / lightPixels) ** 2;
    if (variance > best.variance) best = { level, variance };
  }
  return best.level;
}

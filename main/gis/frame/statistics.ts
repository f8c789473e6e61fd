// Streaming statistics. A missing value is NaN throughout, so that pixel loops handle nothing but doubles.

import { MAX_INDEX_PERCENTILE_SAMPLES } from './limits.ts';

/**
 * Holds the running figures of one pass, so that no value has to be kept. `mean` and `m2` are
 * meaningful only together with `count`.
 */
export interface RunningStats {
  count: number;
  missing: number;
  min: number;
  max: number;
  mean: number;
  /** The sum of squared deviations from the mean. */
  m2: number;
}

export function newStats(): RunningStats {
  // The infinities let the first finite value replace both bounds; `completedStats` hides them
  // while `count` is 0.
  return { count: 0, missing: 0, min: Infinity, max: -Infinity, mean: 0, m2: 0 };
}

/** Welford's method. */
export function updateStats(stats: RunningStats, value: number): void {
  if (!Number.isFinite(value)) {
    stats.missing++;
    return;
  }
  stats.count++;
  if (value < stats.min) stats.min = value;
  if (value > stats.max) stats.max = value;
  const difference = value - stats.mean;
  stats.mean += difference / stats.count;
  // Multiplies the deviation from the old mean by that from the new one, so the mean must be
  // updated first. For 2 and then 4, the difference is 2, the mean becomes 3 and m2 grows by 2 × 1
  // = 2.
  stats.m2 += difference * (value - stats.mean);
}

export function percentile(ascending: ArrayLike<number>, fraction: number): number | undefined {
  if (ascending.length === 0) return undefined;
  // Interpolates between the two neighbouring ranks: for 10, 20, 30, 40 and 0.5 the position is
  // 1.5 and the result 25.
  const position = (ascending.length - 1) * fraction;
  const below = ascending[Math.floor(position)]!;
  const above = ascending[Math.ceil(position)]!;
  return below + (above - below) * (position % 1);
}

/** The values of every n-th pixel, from which percentiles are taken. */
export class PercentileSample {
  count = 0;
  private readonly values: Float64Array;
  private readonly stride: number;

  constructor(pixels: number, maximum = MAX_INDEX_PERCENTILE_SAMPLES) {
    // Rounding up keeps the sample within `maximum`: 2,500,000 pixels with a maximum of 1,000,000
    // give a stride of 3 and 833,334 slots.
    this.stride = Math.max(1, Math.ceil(pixels / maximum));
    this.values = new Float64Array(Math.ceil(pixels / this.stride));
  }

  offer(pixelIndex: number, value: number): void {
    // Values are packed without gaps, so `count` may end below the capacity. Offer each pixel
    // index at most once, or writes beyond the end are dropped while `count` still grows.
    if (pixelIndex % this.stride === 0) this.values[this.count++] = value;
  }

  ascending(): Float64Array {
    // Sorts the filled part in place and returns a view of it; the unused slots, still zero, must
    // stay out.
    return this.values.subarray(0, this.count).sort();
  }
}

export function completedStats({ count, missing, min, max, mean, m2 }: RunningStats, sample?: PercentileSample) {
  const ascending = sample?.ascending() ?? [];
  return {
    validCount: count,
    missingCount: missing,
    min: count > 0 ? min : undefined,
    max: count > 0 ? max : undefined,
    mean: count > 0 ? mean : undefined,
    standardDeviation: count > 1 ? Math.sqrt(m2 / (count - 1)) : undefined,
    p02: percentile(ascending, 0.02),
    median: percentile(ascending, 0.5),
    p98: percentile(ascending, 0.98),
  };
}

export type CompletedStats = ReturnType<typeof completedStats>;

/** Statistics over every pixel, with percentiles from a sample of them. */
export class PixelStats {
  readonly running = newStats();
  readonly sample: PercentileSample;

  constructor(pixels: number, maximumSamples?: number) {
    this.sample = new PercentileSample(pixels, maximumSamples);
  }

  add(pixelIndex: number, value: number): void {
    updateStats(this.running, value);
    // The sample takes finite values only, since a NaN would sort to the end and shift the
    // percentiles.
    if (Number.isFinite(value)) this.sample.offer(pixelIndex, value);
  }

  addMissing(): void {
    this.running.missing++;
  }

  completed(): CompletedStats {
    return completedStats(this.running, this.sample);
  }
}

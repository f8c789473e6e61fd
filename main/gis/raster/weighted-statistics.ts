// Statistics of pixels that a zone covers wholly or in part.

export interface WeightedStats {
  /**
   * Counts each touched pixel as one, however little of it is covered.
   */
  validPixels: number;
  noDataPixels: number;
  /** The summed coverage of the valid pixels. */
  weight: number;
  /** The summed coverage of all pixels. */
  geometricWeight: number;
  mean: number;
  /**
   * The weighted sum of squared deviations from the mean, kept up to date with it.
   */
  m2: number;
  min: number;
  max: number;
}

export function newWeightedStats(): WeightedStats {
  return {
    validPixels: 0,
    noDataPixels: 0,
    weight: 0,
    geometricWeight: 0,
    mean: 0,
    m2: 0,
    min: Infinity,
    max: -Infinity,
  };
}

/**
 * Updates the mean and `m2` without storing values. After 10 at weight 1, a 20 at weight 0.5 moves
 * the mean to 13.33 and `m2` to 33.33.
 */
export function updateWeightedStats(stats: WeightedStats, value: number, weight: number): void {
  if (!(weight > 0)) return;
  stats.geometricWeight += weight;
  if (!Number.isFinite(value)) {
    stats.noDataPixels++;
    return;
  }
  stats.validPixels++;
  if (value < stats.min) stats.min = value;
  if (value > stats.max) stats.max = value;
  stats.weight += weight;
  const difference = value - stats.mean;
  stats.mean += (difference * weight) / stats.weight;
  // Needs the deviation from the old mean and from the new one, so it must follow the mean's
  // update.
  stats.m2 += weight * difference * (value - stats.mean);
}

export function completedWeightedStats(stats: WeightedStats) {
  const { validPixels, noDataPixels, weight, geometricWeight } = stats;
  // Without valid coverage the extremes are still infinite and the deviation is 0 / 0, so none is
  // reported.
  const ifValid = (value: number) => (weight > 0 ? value : undefined);
  return {
    validPixels,
    noDataPixels,
    geometricCoveragePixels: geometricWeight,
    validCoveragePixels: weight,
    validCoverageFraction: geometricWeight > 0 ? weight / geometricWeight : undefined,
    min: ifValid(stats.min),
    max: ifValid(stats.max),
    mean: ifValid(stats.mean),
    standardDeviationPopulation: ifValid(Math.sqrt(Math.max(0, stats.m2 / weight))),
  };
}

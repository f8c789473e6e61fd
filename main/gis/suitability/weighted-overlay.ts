// The per-pixel state of a suitability run and its four passes: criteria, constraints, combination, sensitivity.

import { PixelStats, updateStats } from '../frame/statistics.ts';
import { createFloat32Tiff, type Float32Tiff } from '../raster/float32-tiff.ts';
import type { Raster } from '../raster/raster.ts';
import { sourceMembers } from '../raster/source.ts';
import { type Constraint, constraintAllows } from './constraint.ts';
import { type Criterion, scoreFromCurve } from './criterion.ts';
import type { SuitabilityModel } from './model.ts';

/**
 * Rounding in the weight sums may leave a fraction just under the minimum. With a minimum of 0.75,
 * a fraction of 0.74999995 still passes and 0.7499 does not.
 */
const WEIGHT_FRACTION_TOLERANCE = 1e-7;
/**
 * A pixel starts as ALLOWED. A constraint can turn it to EXCLUDED, and combine turns the remaining
 * pixels with enough weight to SCORED; no step leads back.
 */
const [ALLOWED, EXCLUDED, SCORED] = [0, 1, 2];

function bandSource(raster: Raster, { band, scale, offset }: Criterion | Constraint) {
  return { ...sourceMembers(raster.source), band, sourceNoData: raster.noData, scale, offset };
}

/**
 * The methods share arrays indexed by grid pixel and must be called in order: addCriterion for
 * each criterion, applyConstraint for each constraint, combine once, then measureSensitivity. Each
 * raster must already have been proved to lie on the common grid, because nothing here compares
 * sizes.
 */
export class WeightedOverlay {
  readonly suitability: Float32Tiff;
  readonly completeness: Float32Tiff;
  private readonly weightedSum: Float64Array;
  /** In 64 bits like the total weight: in 32, twelve times 1/12 falls short of it and "strict" rejects everything. */
  private readonly availableWeight: Float64Array;
  private readonly state: Uint8Array;

  constructor(
    private readonly model: SuitabilityModel,
    grid: Raster,
  ) {
    // Both rasters receive the no-data value here. combine writes only the pixels that have a
    // result and passes over the rest.
    this.suitability = createFloat32Tiff(grid, model.noData);
    this.completeness = createFloat32Tiff(grid, model.noData);
    this.weightedSum = new Float64Array(grid.pixels);
    this.availableWeight = new Float64Array(grid.pixels);
    this.state = new Uint8Array(grid.pixels).fill(ALLOWED);
  }

  /**
   * Adds one criterion to the running sums and reports its statistics. A pixel without a score
   * adds neither score nor weight, which is how combine later recognises incomplete pixels.
   */
  async addCriterion(raster: Raster, criterion: Criterion) {
    const { label, unit, band, weight, scale, offset, scoreCurve, outsideCurve } = criterion;
    const { weightedSum, availableWeight } = this;
    const raw = new PixelStats(raster.pixels);
    const scores = new PixelStats(raster.pixels);
    let outsideCurvePixels = 0;
    await raster.scanBand(band, (values, firstPixel) => {
      // The scan delivers the band in blocks: `at` counts within the block and `pixel` within the
      // whole grid.
      for (let at = 0, pixel = firstPixel; at < values.length; at++, pixel++) {
        // A missing value arrives as NaN and stays NaN through scale, offset and curve.
        const physical = values[at]! * scale + offset;
        const score = scoreFromCurve(physical, scoreCurve, outsideCurve);
        updateStats(raw.running, physical);
        scores.add(pixel, score);
        if (!Number.isNaN(score)) {
          raw.sample.offer(pixel, physical);
          weightedSum[pixel]! += weight * score;
          availableWeight[pixel]! += weight;
        } else if (!Number.isNaN(physical)) {
          // The value exists but has no score, so it lies beyond a curve that does not clamp.
          // Missing pixels are not counted here.
          outsideCurvePixels++;
        }
      }
    });
    return {
      label,
      unit,
      source: bandSource(raster, criterion),
      weight,
      normalizedWeight: weight / this.model.totalWeight,
      scoreCurve,
      outsideCurve,
      rawStatistics: raw.completed(),
      scoreStatistics: scores.completed(),
      outsideCurvePixels,
    };
  }

  /**
   * Excludes the pixels that fail one constraint. Since an excluded pixel never becomes allowed
   * again, several constraints act as a logical AND, whatever their order.
   */
  async applyConstraint(raster: Raster, constraint: Constraint) {
    const { label, band, scale, offset, rule, noDataPolicy } = constraint;
    const { state } = this;
    const allows = constraintAllows(constraint, (value) => raster.asStored(value));
    const counts = { noDataPixels: 0, rejectedPixels: 0, newlyExcludedPixels: 0 };
    await raster.scanBand(band, (values, firstPixel) => {
      for (let at = 0, pixel = firstPixel; at < values.length; at++, pixel++) {
        const isMissing = Number.isNaN(values[at]);
        if (isMissing) counts.noDataPixels++;
        // A missing value is judged by the no-data policy alone; the rule is asked only about real
        // values, after scale and offset.
        if (isMissing ? noDataPolicy === 'allow' : allows(values[at]! * scale + offset)) continue;
        counts.rejectedPixels++;
        // The state must be read before it is overwritten below, or no pixel would count as newly
        // excluded.
        if (state[pixel] === ALLOWED) counts.newlyExcludedPixels++;
        state[pixel] = EXCLUDED;
      }
    });
    return { label, source: bandSource(raster, constraint), ...rule, noDataPolicy, ...counts };
  }

  /** Fills both rasters. A score is the weighted mean of the criteria that scored its pixel. */
  combine() {
    const { state, weightedSum, availableWeight } = this;
    const { totalWeight, minimumWeightFraction } = this.model;
    const totalPixels = state.length;
    const scores = new PixelStats(totalPixels);
    const completeness = new PixelStats(totalPixels);
    for (let pixel = 0; pixel < totalPixels; pixel++) {
      if (state[pixel] === EXCLUDED) {
        scores.addMissing();
        completeness.addMissing();
        continue;
      }
      const available = availableWeight[pixel]!;
      // Rounding can lift the sum slightly above the total, hence the cap at 1.
      const fraction = Math.min(1, available / totalWeight);
      this.completeness.values[pixel] = fraction;
      completeness.add(pixel, fraction);
      // The second condition prevents 0 / 0: a minimum smaller than the tolerance would let a
      // pixel without any weight pass the first one.
      if (fraction + WEIGHT_FRACTION_TOLERANCE < minimumWeightFraction || !(available > 0)) {
        scores.addMissing();
        continue;
      }
      // Dividing by the weight present, not by the total, is the renormalization. With weights 3
      // and 1 and only the first scoring 80, the result is 240 / 3 = 80, not 60.
      const score = weightedSum[pixel]! / available;
      this.suitability.values[pixel] = score;
      scores.add(pixel, score);
      state[pixel] = SCORED;
    }
    const validSuitabilityPixels = scores.running.count;
    if (validSuitabilityPixels === 0) throw new Error('硬约束与缺失数据策略之后没有可用适宜性像元。');
    // Excluded pixels are missing from both statistics, those short of weight only from the
    // scores, so the difference counts the latter. With 1 pixel excluded and 2 short of weight,
    // that is 3 - 1 = 2.
    const quality = {
      validSuitabilityPixels,
      constraintExcludedPixels: completeness.running.missing,
      insufficientWeightPixels: scores.running.missing - completeness.running.missing,
      totalPixels,
      validFraction: validSuitabilityPixels / totalPixels,
    };
    return { scoreStatistics: scores.completed(), completenessStatistics: completeness.completed(), quality };
  }

  /** How far the scores move when this criterion's weight alone is raised or lowered. */
  async measureSensitivity(
    raster: Raster,
    { label, band, weight, scale, offset, scoreCurve, outsideCurve }: Criterion,
  ) {
    const { state, weightedSum, availableWeight } = this;
    const suitability = this.suitability.values;
    const delta = weight * this.model.sensitivityFraction;
    const changes = new PixelStats(raster.pixels);
    await raster.scanBand(band, (values, firstPixel) => {
      for (let at = 0, pixel = firstPixel; at < values.length; at++, pixel++) {
        if (state[pixel] !== SCORED) continue;
        const score = scoreFromCurve(values[at]! * scale + offset, scoreCurve, outsideCurve);
        // A criterion that gave this pixel no score is not part of its sums, so changing its
        // weight cannot move the result.
        if (Number.isNaN(score)) continue;
        // The weight changes in the sum and in the divisor alike, so both results remain weighted
        // means. The divisor below stays positive because delta is at most half of a weight that
        // the pixel's sum includes.
        const increased = (weightedSum[pixel]! + delta * score) / (availableWeight[pixel]! + delta);
        const decreased = (weightedSum[pixel]! - delta * score) / (availableWeight[pixel]! - delta);
        const base = suitability[pixel]!;
        changes.add(pixel, Math.max(Math.abs(increased - base), Math.abs(decreased - base)));
      }
    });
    return {
      label,
      weightPerturbationFraction: this.model.sensitivityFraction,
      maximumAbsoluteScoreChange: changes.completed(),
    };
  }
}

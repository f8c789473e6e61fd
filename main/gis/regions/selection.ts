// Which pixels pass the score threshold and the quality gate. Each pixel counts in exactly one class.

import { grouped, MAX_REGION_PIXELS } from '../frame/limits.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { assertMetricRaster, assertSameRasterGrid, type CommonGrid, commonGridOf } from '../raster/grid.ts';
import { type Raster, withRaster } from '../raster/raster.ts';
import { type RasterSourceCache, rasterSourceIdentity } from '../raster/source.ts';
import type { RegionRequest } from './request.ts';

/**
 * Refuses a raster that cannot give areas or is too large, and returns the grid that the later
 * steps share.
 */
function regionGridOf(raster: Raster, { band, space }: RegionRequest): CommonGrid {
  if (band > raster.bands) throw new Error(`band=${band}，但区域提取栅格只有 ${raster.bands} 个波段。`);
  assertMetricRaster(raster, space.sourceCrs, '区域提取栅格');
  if (!raster.pixelIsArea)
    throw new Error('区域提取需要 PixelIsArea 栅格，不能把 PixelIsPoint 采样格点直接解释为连续地块面积。');
  if (raster.pixels > MAX_REGION_PIXELS) {
    throw new Error(
      `农业区域提取单次最多处理 ${grouped(MAX_REGION_PIXELS)} 像元；当前为 ${grouped(raster.pixels)}。请先裁剪研究区。`,
    );
  }
  return commonGridOf(raster);
}

/**
 * Both limits are inclusive and are first converted to the raster's own number format. In a 32-bit
 * raster, a stored 0.7 is about 0.69999999 and would fail against a 64-bit 0.7.
 */
function applyThreshold(raster: Raster, scores: Float64Array, { threshold }: RegionRequest) {
  const minimum = raster.asStored(threshold.minimumScore);
  const maximum = raster.asStored(threshold.maximumScore ?? Infinity);
  const selected = new Uint8Array(scores.length);
  const counts = {
    totalPixels: scores.length,
    selectedPixels: 0,
    scoreNoDataPixels: 0,
    belowThresholdPixels: 0,
    aboveThresholdPixels: 0,
    qualityExcludedPixels: 0,
  };
  for (let at = 0; at < scores.length; at++) {
    const score = scores[at]!;
    // NaN must be tested first: both comparisons below are false for it, so it would end up
    // selected.
    if (Number.isNaN(score)) counts.scoreNoDataPixels++;
    else if (score < minimum) counts.belowThresholdPixels++;
    else if (score > maximum) counts.aboveThresholdPixels++;
    else {
      selected[at] = 1;
      counts.selectedPixels++;
    }
  }
  return { selected, counts };
}

/** Deselects the pixels of missing or too low quality, and says how many they were. */
async function applyQualityGate(raster: Raster, gate: NonNullable<RegionRequest['quality']>, selected: Uint8Array) {
  const minimum = raster.asStored(gate.minimumQuality);
  let excluded = 0;
  // Values come in blocks, and firstPixel turns a position within a block into an index into the
  // whole mask.
  await raster.scanBand(raster.requireBand(gate.band, 'qualityBand '), (values, firstPixel) => {
    for (let at = 0; at < values.length; at++) {
      // Pixels already rejected by score are skipped, so none is counted twice. A NaN quality
      // fails the comparison and is therefore excluded.
      if (!selected[firstPixel + at] || values[at]! >= minimum) continue;
      selected[firstPixel + at] = 0;
      excluded++;
    }
  });
  return excluded;
}

/**
 * The score raster comes first because its grid is the reference for the quality raster.
 * `selected` is one array throughout: the threshold fills it and the gate clears entries in place.
 */
export async function selectPixels(
  root: string,
  request: RegionRequest,
  cache: RasterSourceCache,
  signal?: StopSignal,
) {
  const source = await rasterSourceIdentity(root, request.inputPath, cache);
  // The members are evaluated in order, so regionGridOf can refuse the raster before its band is
  // read.
  const { raster, grid, scores } = await withRaster(source, signal, async (raster) => ({
    raster,
    grid: regionGridOf(raster, request),
    scores: await raster.readBand(request.band),
  }));
  const { selected, counts } = applyThreshold(raster, scores, request);
  const { quality } = request;
  if (quality) {
    counts.qualityExcludedPixels = await withRaster(
      await rasterSourceIdentity(root, quality.path, cache),
      signal,
      (gate) => {
        assertSameRasterGrid(grid, gate, request.space.sourceCrs, '质量/完整度栅格');
        return applyQualityGate(gate, quality, selected);
      },
    );
    // Moves the excluded pixels out of the selected class, so the classes still add up to
    // totalPixels, as in 3 + 1 + 2 + 1 + 2 = 9.
    counts.selectedPixels -= counts.qualityExcludedPixels;
  }
  // Checked after the gate, which can empty a selection that passed the threshold.
  if (counts.selectedPixels === 0) throw new Error('给定分数、质量和 NoData 条件下没有可提取像元。');
  return { raster, grid, scores, selected, counts };
}

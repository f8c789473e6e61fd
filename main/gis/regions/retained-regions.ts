// From selected pixels to regions: the connected components that are large enough, the largest first.

import { SQUARE_METRES_PER_HECTARE } from '../frame/crs.ts';
import { grouped, MAX_REGION_RUNS } from '../frame/limits.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import type { CommonGrid } from '../raster/grid.ts';
import type { Polygon } from '../vector/geometry.ts';
import { type Components, labelComponents } from './components.ts';
import { outlinePieces } from './outlines.ts';
import type { RegionRequest } from './request.ts';

/**
 * Keeps a component of exactly the minimum size despite rounding. 0.07 hectares times 10,000 gives
 * 700.0000000000001, which 7 pixels of 100 square metres would otherwise miss.
 */
const AREA_TOLERANCE_SQUARE_METRES = 1e-7;

/**
 * Filled in stages: retainComponents sets the id and size, measureRuns adds runs and scores, and
 * findRegions adds the parts. The scores make sense only after the second stage, since the
 * extremes start at opposite infinities.
 */
export interface Region {
  id: string;
  pixels: number;
  /** Stretches of neighbouring pixels in one row. */
  runs: number;
  scoreSum: number;
  minimumScore: number;
  maximumScore: number;
  /** Several when pieces touch only at corners. */
  parts: Polygon[];
}

/** By component label. There can be millions of components, so only those that stay get a record. */
function retainComponents(
  { labels, count }: Components,
  pixelArea: number,
  request: RegionRequest,
): Map<number, Region> {
  // Slot 0 collects the unselected pixels, and the loop over labels skips it by starting at 1.
  const sizes = new Int32Array(count + 1);
  for (let at = 0; at < labels.length; at++) sizes[labels[at]!]!++;
  const minimumArea = request.minimumAreaHectares * SQUARE_METRES_PER_HECTARE;
  const retained: number[] = [];
  for (let label = 1; label <= count; label++) {
    if (sizes[label]! * pixelArea + AREA_TOLERANCE_SQUARE_METRES >= minimumArea) retained.push(label);
  }
  if (retained.length === 0)
    throw new Error(`共识别 ${count} 个连通域，但均小于 minimumAreaHectares=${request.minimumAreaHectares}。`);
  if (retained.length > request.maximumRegions) {
    throw new Error(
      `阈值后保留 ${grouped(retained.length)} 个区域，超过 maximumRegions=${grouped(request.maximumRegions)}；请提高最小面积/阈值或显式扩大上限。`,
    );
  }
  // Equal sizes fall back to the label, that is, to the order of first pixels, so ids are
  // reproducible. Sizes 1, 1 and 3 for labels 1 to 3 give the order 3, 1, 2.
  retained.sort((first, second) => sizes[second]! - sizes[first]! || first - second);
  const newRegion = (label: number, index: number): Region => ({
    id: `region-${String(index + 1).padStart(5, '0')}`,
    pixels: sizes[label]!,
    runs: 0,
    scoreSum: 0,
    minimumScore: Infinity,
    maximumScore: -Infinity,
    parts: [],
  });
  // A Map keeps insertion order, and findRegions relies on it to return the largest region first.
  return new Map(retained.map((label, index) => [label, newRegion(label, index)]));
}

/**
 * `end` is exclusive.
 */
function addRun(region: Region, scores: Float64Array, start: number, end: number): void {
  region.runs++;
  for (let at = start; at < end; at++) {
    region.scoreSum += scores[at]!;
    region.minimumScore = Math.min(region.minimumScore, scores[at]!);
    region.maximumScore = Math.max(region.maximumScore, scores[at]!);
  }
}

function measureRuns(regions: Map<number, Region>, labels: Int32Array, scores: Float64Array, width: number): number {
  let runs = 0;
  for (let start = 0, end = 1; start < labels.length; start = end++) {
    // A run must not continue into the next row, even under the same label. With width 5 and start
    // 7, rowEnd is 7 - 2 + 5 = 10.
    const rowEnd = start - (start % width) + width;
    while (end < rowEnd && labels[end] === labels[start]) end++;
    const region = regions.get(labels[start]!);
    // Background and dropped components have no record, so their runs do not count towards the
    // limit.
    if (!region) continue;
    if (++runs > MAX_REGION_RUNS) {
      throw new Error(
        `区域边界行段超过 ${grouped(MAX_REGION_RUNS)}；结果过于碎片化，请提高最小面积或先进行有依据的栅格平滑。`,
      );
    }
    addRun(region, scores, start, end);
  }
  return runs;
}

export function findRegions(
  grid: CommonGrid,
  selected: Uint8Array,
  scores: Float64Array,
  request: RegionRequest,
  signal?: StopSignal,
) {
  const mask = { ...grid, selected };
  const components = labelComponents(mask, request.connectivity, signal);
  const regions = retainComponents(components, grid.affine.pixelArea, request);
  const runs = measureRuns(regions, components.labels, scores, grid.width);

  // Polygons need 4-connected pieces. With connectivity 4 the components are those already; with 8
  // the same mask is labelled again, and one component may fall into several pieces.
  const pieces = request.connectivity === 4 ? components : labelComponents(mask, 4, signal);
  const regionAt = (pixel: number) => regions.get(components.labels[pixel]!);
  throwIfStopped(signal);
  const polygons = outlinePieces({ ...grid, labels: pieces.labels }, (pixel) => regionAt(pixel) !== undefined);
  // All pixels of a 4-connected piece share one component, so its first pixel is enough to find
  // the region. The ascending order of the polygons also fixes the part numbers.
  for (const [firstPixel, polygon] of polygons) regionAt(firstPixel)?.parts.push(polygon);
  return { regions: [...regions.values()], detected: components.count, runs };
}

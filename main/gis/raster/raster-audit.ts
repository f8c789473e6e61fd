/*
 * Describes a GeoTIFF in a JSON report: its layout, its georeference and the statistics of chosen
 * bands. One sample grid is laid out for the whole raster and used for each selected band, so
 * their figures rest on the same pixels. Bands are read one after another, and the source is
 * checked for changes once the last has been read. The report is built while the raster is open
 * and written afterwards.
 */
import { asList, clamp, distinct, type JsonObject } from '../../../contracts/values.ts';
import { lenientNumber } from '../frame/arguments.ts';
import { MAX_RASTER_BANDS, MAX_STATS_BANDS, MAX_STATS_SAMPLES } from '../frame/limits.ts';
import { writeReport } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, warningsOf } from '../frame/report.ts';
import { PixelStats } from '../frame/statistics.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import type { PixelWindow } from './affine.ts';
import { gdalItems } from './gdal-metadata.ts';
import { type Raster, withRaster } from './raster.ts';
import { assertSourceUnchanged, identifyRaster } from './source.ts';
import {
  datedSourceMembers,
  extentOf,
  hasWebMercatorCrs,
  metricPixelArea,
  originOf,
  resolutionOf,
} from './stated-georeference.ts';

/**
 * A smaller request is raised to this: asking for 5000 samples gives a budget of 10,000.
 */
const MIN_STATS_SAMPLES = 10_000;
const DEFAULT_STATS_SAMPLES = 1_000_000;

/** The columns and rows of the raster that the sample takes. */
interface SampleGrid {
  /**
   * Zero-based and ascending, which the single pass in reportBand relies on.
   */
  columns: number[];
  rows: number[];
  isApproximate: boolean;
}

/**
 * Repeats are dropped and the caller's order is kept: [2, 2, 1] gives bands 2 and 1. An empty list
 * means all bands, and the limit holds for that case too.
 */
function selectBands(raster: Raster, requested: unknown): number[] {
  if (raster.bands < 1 || raster.bands > MAX_RASTER_BANDS) {
    throw new Error(`GeoTIFF 波段数 ${raster.bands} 超出 1–${MAX_RASTER_BANDS} 支持范围。`);
  }
  const listed = distinct(asList(requested));
  const bands = listed.length > 0 ? listed : Array.from({ length: raster.bands }, (_, index) => index + 1);
  if (bands.length > MAX_STATS_BANDS)
    throw new Error(`单次最多统计 ${MAX_STATS_BANDS} 个波段；请通过 bands 明确选择。`);
  return bands.map((band) => raster.requireBand(band, 'bands '));
}

function sampleGridOf({ width, height, pixels }: Raster, maxSamplePixels: unknown): SampleGrid {
  const requested = Math.trunc(lenientNumber(maxSamplePixels));
  const budget = Number.isNaN(requested)
    ? DEFAULT_STATS_SAMPLES
    : clamp(requested, MIN_STATS_SAMPLES, MAX_STATS_SAMPLES);
  // Both sides shrink by the same factor, hence the square root. For 800 × 400 pixels and a budget
  // of 10,000 it is about 0.177, which gives 141 × 71 = 10,011 samples: rounding may exceed the
  // budget slightly.
  const factor = Math.min(1, Math.sqrt(budget / Math.max(1, pixels)));
  const nearestOf = (size: number) => {
    const count = Math.max(1, Math.round(size * factor));
    // Takes the pixel at the middle of each of `count` equal stretches. For 71 of 400 rows the
    // first is floor(2.8) = 2 and the last floor(397.2) = 397; with count equal to size, each
    // pixel is taken once.
    return Array.from({ length: count }, (_, index) => Math.floor(((index + 0.5) * size) / count));
  };
  const [columns, rows] = [nearestOf(width), nearestOf(height)];
  return { columns, rows, isApproximate: columns.length < width || rows.length < height };
}

/** Without the statistics of an earlier program, which may describe other values. */
function bandItems(raster: Raster, band: number) {
  const items = Object.entries(gdalItems(raster, band));
  return Object.fromEntries(items.filter(([name]) => !name.startsWith('STATISTICS_')));
}

async function reportBand(raster: Raster, band: number, { columns, rows, isApproximate }: SampleGrid) {
  const cells = columns.length * rows.length;
  const stats = new PixelStats(cells, cells);
  // Each sampled row is requested as a window of its own, so that rows between them needn't be
  // asked for.
  const windows = rows.map((row): PixelWindow => [0, row, raster.width, row + 1]);
  let next = 0;
  for await (const { top, bottom, values } of raster.rowBlocks([band], windows)) {
    // `next` only moves forward, so blocks have to arrive from top to bottom. One block may hold
    // several sampled rows.
    for (; next < rows.length && rows[next]! < bottom; next++) {
      // The view starts at the sampled row and may run on into later ones; column numbers stay
      // below the width, so no later row is touched.
      const row = values[0]!.subarray((rows[next]! - top) * raster.width);
      // The position is counted within the sample, not within the raster.
      columns.forEach((column, index) => stats.add(next * columns.length + index, row[column]!));
    }
  }
  return {
    band,
    bitsPerSample: Number(raster.image.getBitsPerSample(band - 1)),
    sampleFormat: Number(raster.image.getSampleFormat(band - 1)),
    sampledWidth: columns.length,
    sampledHeight: rows.length,
    approximate: isApproximate,
    ...stats.completed(),
    gdalMetadata: bandItems(raster, band),
  };
}

async function auditRaster(raster: Raster, args: JsonObject) {
  const { image, images, width, height, pixels, noData } = raster;
  const selected = selectBands(raster, args.bands);
  const sample = sampleGridOf(raster, args.maxSamplePixels);
  const bands = [];
  for (const band of selected) bands.push(await reportBand(raster, band, sample));
  // Has to follow the last read, or figures from two states of the file could be mixed unnoticed.
  await assertSourceUnchanged(raster.source);

  return {
    ...reportHead('GeoTIFF audit'),
    source: datedSourceMembers(raster.source),
    images,
    raster: {
      width,
      height,
      pixels,
      bands: raster.bands,
      tileWidth: image.getTileWidth(),
      tileHeight: image.getTileHeight(),
      noData,
    },
    georeference: {
      crs: raster.crs,
      geoKeys: raster.geoKeys,
      origin: originOf(raster),
      resolution: resolutionOf(raster),
      bbox: extentOf(raster),
      pixelIsArea: raster.pixelIsArea,
      pixelAreaSquareMetres: metricPixelArea(raster),
    },
    bands,
    gdalMetadata: raster.directory.GDAL_METADATA ? gdalItems(raster) : null,
    warnings: warningsOf(
      !raster.crs && 'GeoTIFF 未提供可直接识别的 EPSG CRS；未猜测坐标系。',
      hasWebMercatorCrs(raster) && 'EPSG:3857 仅用于显示，不应用于像元面积、地块面积或距离决策。',
      sample.isApproximate &&
        `统计采用 ${sample.columns.length} × ${sample.rows.length} 最近邻规则抽样；适合快速质检，不替代全像元最终统计。`,
    ),
    limitations: [
      '未根据文件名或波段序号猜测传感器、波长、缩放系数或物理量。',
      '分类栅格需要的是类别频数；本报告的均值与分位数主要适用于连续变量。',
    ],
  };
}

export async function analyzeGeoTiff(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.raster, 'GeoTIFF 输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.report, 'GeoTIFF 审计输出');
  await requireDifferentPaths(root, { 输入: inputPath, 输出: outputPath });
  const report = await withRaster(await identifyRaster(root, inputPath), signal, (raster) => auditRaster(raster, args));
  return writeReport(root, outputPath, report, signal);
}

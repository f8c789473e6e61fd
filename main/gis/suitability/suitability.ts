/*
 * Runs a suitability analysis from the request to two rasters and a JSON summary. The raster of
 * the first criterion sets the common grid, and runPass opens the inputs one after another, checks
 * them against that grid and hands them to a single WeightedOverlay. The overlay's state builds up
 * in a fixed order: criteria, constraints, combination, sensitivity. Criteria are read a second
 * time for the sensitivity, because a change can only be measured once the base scores exist.
 * Nothing is written before the sources have been checked for changes.
 */
import { distinct, type JsonObject } from '../../../contracts/values.ts';
import { grouped, MAX_SUITABILITY_PIXELS } from '../frame/limits.ts';
import { type Output, writeWithSummary } from '../frame/outputs.ts';
import { reportHead, sha256Of, warningsOf } from '../frame/report.ts';
import type { CompletedStats } from '../frame/statistics.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import {
  assertMetricRaster,
  assertSameRasterGrid,
  type CommonGrid,
  commonGridOf,
  georeferenceMembers,
} from '../raster/grid.ts';
import { type Raster, withRaster } from '../raster/raster.ts';
import { assertRasterSourcesUnchanged, type RasterSourceCache, rasterSourceIdentity } from '../raster/source.ts';
import { calibrationWarning } from '../raster/stated-calibration.ts';
import type { Constraint } from './constraint.ts';
import { type Criterion, MAX_SCORE } from './criterion.ts';
import { readSuitabilityModel } from './model.ts';
import { WeightedOverlay } from './weighted-overlay.ts';

function sharedGridOf(raster: Raster, sourceCrs: string): CommonGrid {
  assertMetricRaster(raster, sourceCrs, '共同网格');
  // This limit has to come before the overlay is built, which allocates two 64-bit numbers and one
  // state byte per pixel, 17 bytes, besides the two output rasters.
  if (raster.pixels > MAX_SUITABILITY_PIXELS) {
    throw new Error(
      `多源适宜性分析单次最多处理 ${grouped(MAX_SUITABILITY_PIXELS)} 像元；当前为 ${grouped(raster.pixels)}。请先按研究区裁剪并统一网格。`,
    );
  }
  return commonGridOf(raster);
}

export async function buildAgriculturalSuitability(root: string, args: JsonObject, signal?: StopSignal) {
  const model = await readSuitabilityModel(root, args);
  const { space, noData } = model;
  // One cache serves each identity lookup of the run and the check for changed sources at the end,
  // so the check covers what the passes really used.
  const cache: RasterSourceCache = new Map();
  const sourceOf = (inputPath: string) => rasterSourceIdentity(root, inputPath, cache);
  const sources = [];
  for (const inputPath of model.inputPaths) sources.push(await sourceOf(inputPath));
  // At least two criteria are required and their paths come first, so this entry exists and is a
  // criterion. The raster leaves its callback only to describe the grid; the overlay scans bands
  // of the rasters that runPass opens.
  const first = await withRaster(sources[0]!, signal, (raster) => raster);
  const grid = sharedGridOf(first, space.sourceCrs);
  // Criteria are opened in two passes and add their warnings twice. The summary removes the
  // repetitions with distinct.
  const inputWarnings: string[] = [];

  /** Opens the raster of each input in turn, proves that it lies on the grid, and gathers what `pass` reports. */
  async function runPass<Input extends Criterion | Constraint, Report>(
    noun: string,
    inputs: Input[],
    pass: (raster: Raster, input: Input) => Promise<Report>,
  ): Promise<Report[]> {
    const reports: Report[] = [];
    // Inputs are awaited in turn, which keeps the reports in the order of the request.
    for (const input of inputs) {
      const name = `${noun}“${input.label}”`;
      await withRaster(await sourceOf(input.inputPath), signal, async (raster) => {
        inputWarnings.push(...assertSameRasterGrid(grid, raster, space.sourceCrs, name));
        // Bands count from 1, so a band equal to the number of bands is the last valid one.
        if (input.band > raster.bands)
          throw new Error(`${name}的 band=${input.band}，但源栅格只有 ${raster.bands} 个波段。`);
        const warning = calibrationWarning(raster, input);
        if (warning) inputWarnings.push(`${name}：${warning}`);
        reports.push(await pass(raster, input));
      });
    }
    return reports;
  }

  // The passes below depend on this order. combine needs the sums of all criteria and the
  // exclusions of all constraints, and measureSensitivity reads the scores and pixel states that
  // combine leaves behind.
  const overlay = new WeightedOverlay(model, first);
  const criteria = await runPass('指标', model.criteria, (raster, input) => overlay.addCriterion(raster, input));
  const constraints = await runPass('硬约束', model.constraints, (raster, input) =>
    overlay.applyConstraint(raster, input),
  );
  const { scoreStatistics, completenessStatistics, quality } = overlay.combine();
  const sensitivity = await runPass('指标', model.criteria, (raster, input) =>
    overlay.measureSensitivity(raster, input),
  );
  // A criterion without a mean change counts as 0 and so sorts behind those that moved the scores.
  const meanChange = (record: (typeof sensitivity)[number]) => record.maximumAbsoluteScoreChange.mean ?? 0;
  // Placed after the last pass, so that it covers both readings of the criteria, and before the
  // outputs are assembled and written.
  await assertRasterSourcesUnchanged(cache);

  const scores: Output = { path: model.outputPath, kind: 'suitability', content: overlay.suitability.bytes };
  const completeness: Output = {
    path: model.completenessPath,
    kind: 'completeness',
    content: overlay.completeness.bytes,
  };
  // Length and hash are taken from the very bytes that are handed on for writing. The range is the
  // nominal one, 0–100 for scores and 0–1 for completeness; the observed extremes belong to the
  // statistics.
  const described = ({ path, content }: Output, maximum: number, statistics: CompletedStats) => ({
    path,
    bytes: content.length,
    sha256: sha256Of(content),
    range: [0, maximum],
    noData,
    statistics,
  });
  // On a point grid the summary gives no pixel area, since a sample point does not stand for a
  // covered surface.
  const { width, height, pixels, affine, pixelIsArea } = grid;
  const summary = {
    ...reportHead('multi-source agricultural suitability'),
    method: {
      aggregation: 'weighted linear combination of explicitly supplied 0–100 piecewise-linear criterion scores',
      missingPolicy: model.missingPolicy,
      minimumWeightFraction: model.minimumWeightFraction,
      hardConstraints: 'logical AND; a pixel rejected by any constraint is excluded',
      sensitivity: `one-at-a-time criterion weight ±${model.sensitivityFraction * 100}% with all score curves fixed`,
    },
    georeference: {
      ...georeferenceMembers(space, first, affine),
      pixelIsArea,
      pixelAreaSquareMetres: pixelIsArea ? affine.pixelArea : undefined,
    },
    grid: { width, height, pixels },
    criteria,
    constraints,
    outputs: {
      suitability: described(scores, MAX_SCORE, scoreStatistics),
      weightCompleteness: described(completeness, 1, completenessStatistics),
    },
    quality,
    sensitivity: sensitivity.toSorted((one, other) => meanChange(other) - meanChange(one)),
    warnings: warningsOf(
      !grid.embeddedCrs &&
        `共同网格未提供可直接识别的 EPSG；本次依据显式 sourceCrs“${space.sourceCrs}”运行，并保留该风险。`,
      !pixelIsArea && '共同网格声明 PixelIsPoint；适宜性评分仍按采样格点计算，但不能直接把像元数量解释为覆盖面积。',
      ...distinct(inputWarnings),
      '评分曲线、权重、硬约束和缺失策略均来自显式输入；Quillfen 未调用地区或作物默认值。',
      '输出为未压缩 Float32 GeoTIFF；正式归档可转换为带 DEFLATE/ZSTD 的 COG。',
    ),
    limitations: [
      '加权叠加表达给定决策模型，不证明指标独立、权重客观或阈值具有农学普适性。',
      '输入必须已使用相同 CRS、像元大小、仿射网格和 PixelIsArea 语义；本工具拒绝静默重投影或重采样。',
      '敏感性结果只扰动单项权重，不替代权重来源论证、情景分析、交叉验证、现场调查或法定国土空间评价。',
      '适宜性评分不能直接转化为施肥量、产量承诺、土地权属或行政审批结论。',
    ],
  };
  return writeWithSummary(root, [scores, completeness], model.summaryPath, summary, signal);
}

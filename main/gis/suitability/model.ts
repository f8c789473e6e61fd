// A suitability model is all input: no crop, region or land class has defaults here.

import type { JsonObject } from '../../../contracts/values.ts';
import { checkedNumber, listWithin } from '../frame/arguments.ts';
import { requireProjectedMetres } from '../frame/crs.ts';
import { MAX_SUITABILITY_CONSTRAINTS, MAX_SUITABILITY_CRITERIA } from '../frame/limits.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension, requireInputsApart } from '../frame/paths.ts';
import { DEFAULT_OUTPUT_NO_DATA, fitsFloat32, liesWithin } from '../raster/float32-tiff.ts';
import { readConstraint } from './constraint.ts';
import { MAX_SCORE, readCriteria } from './criterion.ts';

const DEFAULT_RENORMALIZED_FRACTION = 0.75;
const DEFAULT_SENSITIVITY_FRACTION = 0.1;
const MAX_SENSITIVITY_FRACTION = 0.5;

export type SuitabilityModel = Awaited<ReturnType<typeof readSuitabilityModel>>;

/**
 * Reads the settings that decide which pixels get a score and how far weights are varied. A
 * missing setting gets its default before the check, so defaults and supplied values pass the same
 * test.
 */
function readPolicies(args: JsonObject) {
  const noData = checkedNumber(
    args.outputNoData ?? DEFAULT_OUTPUT_NO_DATA,
    'outputNoData 必须是有限数值。',
    fitsFloat32,
  );
  // Both output rasters share this value. Inside 0–100 it could be mistaken for a score, and
  // inside 0–1 for a completeness fraction as well.
  if (liesWithin(noData, 0, MAX_SCORE)) throw new Error('outputNoData 不能落在适宜性评分 0–100 范围内。');
  const missingPolicy = args.missingPolicy ?? 'strict';
  const isStrict = missingPolicy === 'strict';
  // Without an explicit fraction, "strict" takes 1 and the alternative takes 0.75.
  const minimumWeightFraction = checkedNumber(
    args.minimumWeightFraction ?? (isStrict ? 1 : DEFAULT_RENORMALIZED_FRACTION),
    'minimumWeightFraction 必须位于 (0, 1]。',
    (fraction) => fraction > 0 && fraction <= 1,
  );
  // An explicit 0.8 together with "strict" is a contradiction and is refused, not resolved in
  // favour of either setting.
  if (isStrict && minimumWeightFraction !== 1) {
    throw new Error('strict 缺失策略要求 minimumWeightFraction=1；如需局部重归一化，请使用 renormalize。');
  }
  // The upper limit of one half matters to the sensitivity pass: a lowered weight keeps at least
  // half its size, so the weight left at a scored pixel stays above zero.
  const sensitivityFraction = checkedNumber(
    args.sensitivityDeltaFraction ?? DEFAULT_SENSITIVITY_FRACTION,
    `sensitivityDeltaFraction 必须位于 (0, ${MAX_SENSITIVITY_FRACTION}]。`,
    (fraction) => fraction > 0 && fraction <= MAX_SENSITIVITY_FRACTION,
  );
  return { noData, missingPolicy, minimumWeightFraction, sensitivityFraction };
}

/**
 * Checks the whole request before any raster is scanned. The outputs are compared with each other
 * first; the inputs can only be compared with them once criteria and constraints have been read,
 * because those entries hold the input paths.
 */
export async function readSuitabilityModel(root: string, args: JsonObject) {
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.raster, '适宜性栅格输出');
  const completenessPath = requireExtension(args.completenessPath, EXTENSIONS.raster, '权重完整度栅格输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '适宜性审计输出');
  const outputs = { 适宜性栅格输出: outputPath, 权重完整度栅格输出: completenessPath, 审计输出: summaryPath };
  await requireDifferentPaths(root, outputs);
  const space = requireProjectedMetres(args, '多源农业适宜性分析');
  const criterionEntries = listWithin(
    args.criteria,
    2,
    MAX_SUITABILITY_CRITERIA,
    `criteria 必须包含 2–${MAX_SUITABILITY_CRITERIA} 个显式指标。`,
  );
  const constraintEntries = listWithin(
    args.constraints ?? [],
    0,
    MAX_SUITABILITY_CONSTRAINTS,
    `constraints 最多 ${MAX_SUITABILITY_CONSTRAINTS} 项。`,
  );
  const policies = readPolicies(args);
  const criteria = readCriteria(criterionEntries);
  const constraints = constraintEntries.map(readConstraint);
  // Criteria come before constraints, so the first path belongs to a criterion. The caller takes
  // the common grid from that one.
  const inputPaths = [...criteria, ...constraints].map(({ inputPath }) => inputPath);
  await requireInputsApart(root, inputPaths, Object.values(outputs), '适宜性输入不能与任何输出使用同一路径。');
  // The limit tested below is 1.5 * 100 = 150 times this sum. That bounds the weighted sum of a
  // pixel with full scores even while the sensitivity pass raises one weight by the largest
  // permitted fraction.
  const totalWeight = criteria.reduce((sum, { weight }) => sum + weight, 0);
  // Otherwise the best pixels alone overflow, and drop out of the statistics.
  if (!Number.isFinite(totalWeight * (1 + MAX_SENSITIVITY_FRACTION) * MAX_SCORE)) {
    throw new Error('criteria 的 weight 之和过大；请按比例缩小权重。');
  }
  return {
    outputPath,
    completenessPath,
    summaryPath,
    space,
    ...policies,
    criteria,
    constraints,
    inputPaths,
    totalWeight,
  };
}

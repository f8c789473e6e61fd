/*
 * Turns the raw arguments of a region extraction into one checked request. Defaults are filled in
 * here, and relations between arguments are checked, such as the order of the two scores and the
 * separation of inputs from outputs. Limits that depend on a raster's contents are left to the
 * code that opens it.
 */
import { asText, isOneOf, type JsonObject } from '../../../contracts/values.ts';
import { checkedNumber, finiteParameter, integerWithin, isAbsent } from '../frame/arguments.ts';
import { requireProjectedMetres } from '../frame/crs.ts';
import { grouped, MAX_EXTRACTED_REGIONS } from '../frame/limits.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension, requireInputsApart } from '../frame/paths.ts';

const DEFAULT_MAXIMUM_REGIONS = 5000;

/**
 * Derived from the reader, so a member added to its result reaches the users of this type without
 * a second declaration.
 */
export type RegionRequest = Awaited<ReturnType<typeof readRegionRequest>>;

function readThreshold(args: JsonObject) {
  const minimumScore = finiteParameter(args.minimumScore, undefined, 'minimumScore');
  // An absent maximum stays undefined, which the selection treats as no upper limit. A maximum
  // equal to the minimum is accepted.
  const maximumScore = isAbsent(args.maximumScore)
    ? undefined
    : checkedNumber(args.maximumScore, 'maximumScore 不能小于 minimumScore。', (score) => score >= minimumScore);
  return { minimumScore, maximumScore };
}

function readQualityGate({ qualityPath, qualityBand, minimumQuality }: JsonObject) {
  if (isAbsent(qualityPath) || qualityPath === '') {
    // Gate settings without a raster are refused instead of ignored: minimumQuality 0.9 alone
    // throws, while all three absent mean no gate.
    if (isAbsent(qualityBand) && isAbsent(minimumQuality)) return undefined;
    throw new Error('qualityBand/minimumQuality 只能在提供 qualityPath 时使用。');
  }
  // The band is checked once the raster is open.
  return {
    path: asText(qualityPath),
    band: qualityBand ?? 1,
    minimumQuality: finiteParameter(minimumQuality, 0, 'minimumQuality'),
  };
}

export async function readRegionRequest(root: string, args: JsonObject) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.raster, '区域提取栅格输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '农业区域输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '区域提取审计输出');
  await requireDifferentPaths(root, { 区域地图输出: outputPath, 审计输出: summaryPath });
  const space = requireProjectedMetres(args, '农业区域提取');
  // Only the lower limit can be checked here; the selection compares the band with the raster's
  // band count.
  const band = integerWithin(args.band, 1, Infinity, 'band 必须是从 1 开始的整数。');
  const threshold = readThreshold(args);
  const connectivity = args.connectivity ?? 8;
  if (!isOneOf([4, 8], connectivity)) throw new Error('connectivity 必须是 4 或 8。');
  // The default of 0 keeps every component, even one of a single pixel.
  const minimumAreaHectares = checkedNumber(
    args.minimumAreaHectares ?? 0,
    'minimumAreaHectares 不能为负。',
    (area) => area >= 0,
  );
  const maximumRegions = integerWithin(
    args.maximumRegions ?? DEFAULT_MAXIMUM_REGIONS,
    1,
    MAX_EXTRACTED_REGIONS,
    `maximumRegions 必须位于 1–${grouped(MAX_EXTRACTED_REGIONS)}。`,
  );
  const quality = readQualityGate(args);
  // The quality raster counts as an input too, so neither output may take its path.
  const inputPaths = quality ? [inputPath, quality.path] : [inputPath];
  await requireInputsApart(root, inputPaths, [outputPath, summaryPath], '区域提取输入不能与输出使用同一路径。');
  return {
    inputPath,
    outputPath,
    summaryPath,
    space,
    band,
    threshold,
    quality,
    connectivity,
    minimumAreaHectares,
    maximumRegions,
  };
}

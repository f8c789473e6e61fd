/*
 * Computes (A − B) / (A + B) from two bands of one GeoTIFF and writes it as a Float32 raster with
 * a JSON summary. The arguments that need no raster are checked first; the bands and their factors
 * are read once the file is open. Each block of rows then goes through one IndexRaster, which
 * keeps the output cells, the statistics and the quality counters in step. The source is compared
 * with its first identification after the last block, and both outputs are written only after
 * that.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { finiteParameter, nonBlankText } from '../frame/arguments.ts';
import { grouped, MAX_INDEX_PIXELS } from '../frame/limits.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, sha256Of, warningsOf } from '../frame/report.ts';
import { PixelStats } from '../frame/statistics.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { createFloat32Tiff, type Float32Tiff, outputNoDataOutside } from './float32-tiff.ts';
import { type Raster, type RowBlock, withRaster } from './raster.ts';
import { assertSourceUnchanged, identifyRaster, sourceMembers } from './source.ts';
import { type Calibration, calibrationWarning, statedCalibration } from './stated-calibration.ts';

/**
 * Compared with the absolute sum after scale and offset, not with the raw values.
 */
const MIN_DENOMINATOR = 1e-12;
const UNNAMED = '必须明确指数名称和两个波段的物理含义，不能仅凭波段序号猜测。';

type Operand = ReturnType<typeof readOperand>;

function readOperand(raster: Raster, args: JsonObject, role: 'numerator' | 'denominator', label: string) {
  return {
    band: raster.requireBand(args[`${role}Band`], '输入波段'),
    label,
    scale: finiteParameter(args[`${role}Scale`], 1, `${role}Scale`),
    offset: finiteParameter(args[`${role}Offset`], 0, `${role}Offset`),
  };
}

/** One scale for both bands cancels out of the quotient. */
function leavesIndexAsItIs([first, second]: Calibration[]): boolean {
  // A shared offset wouldn't cancel: it drops out of A − B but enters A + B twice.
  return first?.scale === second?.scale && first?.offset === 0 && second?.offset === 0;
}

/**
 * The warnings are dropped only if both the caller's factors and those stated in the file cancel
 * out. A band without stated calibration counts as scale 1 and offset 0, so one calibrated band
 * beside an uncalibrated one still warns unless its factors are the same.
 */
function calibrationWarnings(raster: Raster, operands: Operand[]) {
  const stated = operands.map(({ band }) => statedCalibration(raster, band) ?? { scale: 1, offset: 0 });
  if (leavesIndexAsItIs(operands) && leavesIndexAsItIs(stated)) return [];
  return operands.map((operand) => calibrationWarning(raster, operand));
}

/** The index raster, filled block by block. */
class IndexRaster {
  readonly tiff: Float32Tiff;
  readonly stats: PixelStats;
  zeroDenominatorPixels = 0;
  outsideExpectedRangePixels = 0;

  constructor(
    readonly raster: Raster,
    readonly numerator: Operand,
    readonly denominator: Operand,
    noData: number,
  ) {
    // Checked before the output and the statistics are allocated, as both are sized by the whole
    // raster.
    if (raster.pixels > MAX_INDEX_PIXELS) {
      throw new Error(
        `标准化差异指数单次最多处理 ${grouped(MAX_INDEX_PIXELS)} 个像元；当前为 ${grouped(raster.pixels)}。请先裁剪研究区或降采样。`,
      );
    }
    this.tiff = createFloat32Tiff(raster, noData);
    this.stats = new PixelStats(raster.pixels);
  }

  /**
   * Expects `values` in the order in which the bands were requested, numerator first. `firstPixel`
   * turns a position in the block into one in the whole raster.
   */
  addBlock({ values, firstPixel }: RowBlock): void {
    const { numerator, denominator, stats } = this;
    const [rawA, rawB, cells] = [values[0]!, values[1]!, this.tiff.values];
    for (let at = 0; at < rawA.length; at++) {
      const a = rawA[at]! * numerator.scale + numerator.offset;
      const b = rawB[at]! * denominator.scale + denominator.offset;
      // The sum is NaN or infinite as soon as one operand is, so this one test covers both bands.
      // The output cell is left as createFloat32Tiff made it.
      if (!Number.isFinite(a + b) || Math.abs(a + b) < MIN_DENOMINATOR) {
        // A pixel with NaN in either band is merely missing. What counts here had two values, but
        // no usable sum.
        if (!Number.isNaN(rawA[at]) && !Number.isNaN(rawB[at])) this.zeroDenominatorPixels++;
        stats.addMissing();
        continue;
      }
      const index = (a - b) / (a + b);
      // Happens when the operands differ in sign: a = −631 and b = 622 give −1253 / −9 ≈ 139.2.
      // The value is counted but still written unclipped.
      if (Math.abs(index) > 1) this.outsideExpectedRangePixels++;
      cells[firstPixel + at] = index;
      stats.add(firstPixel + at, index);
    }
  }
}

export async function calculateNormalizedDifference(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.raster, 'GeoTIFF 输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.raster, '指数栅格输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '指数审计输出');
  await requireDifferentPaths(root, { 输入: inputPath, 栅格输出: outputPath, 审计输出: summaryPath });
  if (args.numeratorBand === args.denominatorBand) throw new Error('标准化差异指数的两个波段不能相同。');
  const name = nonBlankText(args.indexName, UNNAMED);
  const numeratorLabel = nonBlankText(args.numeratorLabel, UNNAMED);
  const denominatorLabel = nonBlankText(args.denominatorLabel, UNNAMED);
  // An index of 0 is a real result, so a no-data value between −1 and 1 can't be used.
  const noData = outputNoDataOutside(args.outputNoData, -1, 1);

  const source = await identifyRaster(root, inputPath);
  const index = await withRaster(source, signal, async (raster) => {
    const numerator = readOperand(raster, args, 'numerator', numeratorLabel);
    const denominator = readOperand(raster, args, 'denominator', denominatorLabel);
    const index = new IndexRaster(raster, numerator, denominator, noData);
    for await (const block of raster.rowBlocks([numerator.band, denominator.band])) index.addBlock(block);
    return index;
  });
  const { raster, tiff, stats, numerator, denominator, zeroDenominatorPixels, outsideExpectedRangePixels } = index;
  // Without a single valid pixel there is nothing to describe, so neither output is written.
  if (stats.running.count === 0) throw new Error('两个波段没有可用于指数计算的共同有效像元。');
  await assertSourceUnchanged(source);

  const { width, height, bands, pixels } = raster;
  const summary = {
    ...reportHead('normalized-difference raster'),
    source: { ...sourceMembers(source), width, height, bands, sourceNoData: raster.noData },
    formula: '(A - B) / (A + B)',
    index: { name, numerator, denominator },
    output: {
      path: outputPath,
      sha256: sha256Of(tiff.bytes),
      bytes: tiff.bytes.length,
      noData,
      dataType: 'Float32',
      compression: 'none',
      pixels,
    },
    statistics: stats.completed(),
    quality: { zeroDenominatorPixels, outsideExpectedRangePixels, percentileSampleCount: stats.sample.count },
    warnings: warningsOf(
      ...calibrationWarnings(raster, [numerator, denominator]),
      outsideExpectedRangePixels > 0 &&
        `${outsideExpectedRangePixels} 个像元超出常见 [-1, 1] 范围；未静默截断，请核查缩放、偏移、负反射率或输入物理量。`,
      '输出 GeoTIFF 当前为未压缩 Float32；后续可在 QGIS/GDAL 中转换为 DEFLATE/ZSTD COG。',
    ),
    limitations: [
      'Quillfen 不根据文件名或传感器名称猜测波段；波段含义和缩放参数来自显式输入。',
      '光学植被指数用于监测与分区证据，不直接等同于土壤养分、产量或施肥处方。',
    ],
  };
  return writeWithSummary(
    root,
    [{ path: outputPath, kind: 'raster', content: tiff.bytes }],
    summaryPath,
    summary,
    signal,
  );
}

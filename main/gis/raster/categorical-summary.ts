/*
 * Counts how often each distinct value occurs in one band of a raster, and reports the counts with
 * shares, labels and, where the georeference allows it, areas. Paths and labels are checked before
 * the raster is opened. The scan then fills a single map from value to count, from which all
 * totals and class rows are derived. The source is checked again after the scan, and the report is
 * written only once the raster work has succeeded.
 */
import { asRecord, type JsonObject } from '../../../contracts/values.ts';
import { checkedNumber, listWithin, nonBlankText } from '../frame/arguments.ts';
import { areaMembers } from '../frame/crs.ts';
import { grouped, MAX_CATEGORY_PIXELS, MAX_CATEGORY_VALUES } from '../frame/limits.ts';
import { writeReport } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, warningsOf } from '../frame/report.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { isCustomProjection } from './geo-keys.ts';
import { type Raster, withRaster } from './raster.ts';
import { assertSourceUnchanged, identifyRaster } from './source.ts';
import { datedSourceMembers, hasWebMercatorCrs, metricPixelArea, resolutionOf } from './stated-georeference.ts';

const BAD_CLASS_LABEL = 'classLabels 的 value 必须是有限数值，label 不能为空。';

/**
 * Leaving out the list means no labels. A value may be repeated with the same label, compared
 * after trimming, but a second, different label for it is refused.
 */
function readClassLabels(list: unknown): Map<number, string> {
  const labels = new Map<number, string>();
  for (const entry of listWithin(list ?? [], 0, Infinity, BAD_CLASS_LABEL).map(asRecord)) {
    const value = checkedNumber(entry.value, BAD_CLASS_LABEL);
    const label = nonBlankText(entry.label, BAD_CLASS_LABEL).trim();
    if ((labels.get(value) ?? label) !== label) throw new Error(`类别值 ${value} 被赋予多个冲突标签。`);
    labels.set(value, label);
  }
  return labels;
}

/** Classes come in patches, so the table is looked up once a run of equal pixels. */
function countRuns(values: Float64Array, counts: Map<number, number>): void {
  // `start = end++` begins the next run where the last one ended and sets `end` one further. For
  // 3, 3, NaN, 5 the runs start at 0, 2 and 3, and the counts become 3 → 2 and 5 → 1.
  for (let start = 0, end = 1; start < values.length; start = end++) {
    const value = values[start]!;
    // Missing pixels never enter the map; the no-data total relies on this, being all pixels minus
    // those counted.
    if (Number.isNaN(value)) continue;
    while (end < values.length && values[end] === value) end++;
    counts.set(value, (counts.get(value) ?? 0) + end - start);
    // Checked after each run, so that a continuous band fails early instead of filling memory with
    // one entry per pixel.
    if (counts.size > MAX_CATEGORY_VALUES) {
      throw new Error(
        `分类值超过 ${grouped(MAX_CATEGORY_VALUES)} 种；该波段可能是连续变量或编码异常，不应作为分类栅格汇总。`,
      );
    }
  }
}

async function countClasses(raster: Raster, band: number): Promise<Map<number, number>> {
  if (raster.pixels > MAX_CATEGORY_PIXELS) {
    throw new Error(
      `分类栅格精确统计单次最多处理 ${grouped(MAX_CATEGORY_PIXELS)} 个像元；当前为 ${grouped(raster.pixels)}。请裁剪研究区或分块统计后再合并。`,
    );
  }
  const counts = new Map<number, number>();
  // All calls add to the same map, so a patch split between two of them still gets its full count.
  await raster.scanBand(band, (values) => countRuns(values, counts));
  return counts;
}

/** The pixel area for class areas, or why there is none. */
function classAreaBasis(raster: Raster): { pixelArea: number } | { warning: string } {
  const pixelArea = metricPixelArea(raster);
  // A pixel area alone isn't enough: the raster must also name its CRS, or have a custom
  // projection on a geographic system with a code.
  if (pixelArea !== undefined && (raster.crs || isCustomProjection(raster.geoKeys))) return { pixelArea };
  // The missing CRS is reported first, because the two warnings below are meant for a raster that
  // names one.
  if (!raster.crs) return { warning: 'GeoTIFF 未提供可直接识别的 EPSG CRS；未计算类别面积。' };
  return {
    warning: hasWebMercatorCrs(raster)
      ? 'EPSG:3857 仅用于显示，未计算类别面积；请先重投影到合适的米制等积/当地投影栅格。'
      : '未确认栅格线性单位为米，未计算类别面积。',
  };
}

async function summarizeClasses(raster: Raster, band: number, labels: Map<number, string>) {
  const counts = await countClasses(raster, band);
  // Has to follow the scan, so that a change to the file during counting is caught before the
  // report describes it.
  await assertSourceUnchanged(raster.source);

  const { width, height, pixels, bands, noData } = raster;
  const basis = classAreaBasis(raster);
  const pixelArea = 'pixelArea' in basis ? basis.pixelArea : undefined;
  // The map keeps the order in which values were first met; sorting by value makes the report
  // independent of where classes lie.
  const ascending = [...counts].sort(([first], [second]) => first - second);
  const pixelsOf = (entries: [number, number][]) => entries.reduce((sum, [, count]) => sum + count, 0);
  // Zero if every pixel is missing, but then there are no class rows either, so `fractionOfValid`
  // never divides by zero.
  const validPixels = pixelsOf(ascending);
  const nonIntegerPixels = pixelsOf(ascending.filter(([value]) => !Number.isInteger(value)));
  // Labels match by exact value. A label for 1.1 misses a Float32 cell, which holds about
  // 1.10000002, and then counts as unused while the class counts as unlabelled.
  const unlabeled = ascending.filter(([value]) => !labels.has(value)).length;
  const unusedLabels = [...labels.keys()].filter((value) => !counts.has(value));
  return {
    ...reportHead('categorical raster summary'),
    source: { ...datedSourceMembers(raster.source), width, height, pixels, bands, band, noData },
    georeference: {
      crs: raster.crs,
      geoKeys: raster.geoKeys,
      resolution: resolutionOf(raster),
      pixelAreaSquareMetres: pixelArea,
    },
    totals: {
      pixels,
      validPixels,
      noDataPixels: pixels - validPixels,
      classes: counts.size,
      labeledClasses: counts.size - unlabeled,
      nonIntegerPixels,
    },
    classes: ascending.map(([value, count]) => ({
      value,
      label: labels.get(value),
      pixels: count,
      fractionOfValid: count / validPixels,
      fractionOfRaster: count / pixels,
      ...areaMembers(count, pixelArea),
    })),
    unusedLabels,
    warnings: warningsOf(
      'warning' in basis && basis.warning,
      nonIntegerPixels > 0 &&
        `检测到 ${nonIntegerPixels} 个非整数有效像元；分类编码通常应为离散整数，请核查波段选择和数据类型。`,
      unlabeled > 0 && `${unlabeled} 个实际类别值没有显式标签；Quillfen 保留原编码，不猜测地类名称。`,
      unusedLabels.length > 0 && `${unusedLabels.length} 个用户提供的类别标签未在栅格中出现。`,
    ),
    limitations: [
      '类别编码及名称来自栅格与显式 classLabels；Quillfen 不根据数值、颜色表、文件名或土地利用惯例猜测类别语义。',
      '面积由像元数乘米制像元面积得到，未校正边界混合像元、分类误差或投影形变；法定国土调查和面积认定必须遵循相应技术规程。',
      '本报告是单波段精确频数统计，不提供分类精度、混淆矩阵或样本独立性结论；这些需要真实验证样本。',
    ],
  };
}

export async function summarizeCategoricalRaster(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.raster, '分类栅格输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.report, '分类统计输出');
  // Comes before any reading, since the report is written in place and would overwrite an input of
  // the same path.
  await requireDifferentPaths(root, { 输入: inputPath, 输出: outputPath });
  const source = await identifyRaster(root, inputPath, '分类 GeoTIFF 输入不是普通文件。');
  const labels = readClassLabels(args.classLabels);
  // The band can be checked only here, against the opened raster.
  const report = await withRaster(source, signal, (raster) =>
    summarizeClasses(raster, raster.requireBand(args.band), labels),
  );
  // Reached only after the scan and the source check have passed, so a failure in either leaves an
  // existing output file untouched.
  return writeReport(root, outputPath, report, signal);
}

/*
 * Computes statistics of one raster band within each polygon of a GeoJSON layer, and writes them
 * as a map and an audit summary. The request is validated first, then the zones, and only then is
 * the raster opened. A single pass over its row blocks feeds every zone's running statistics,
 * weighted by how much of each pixel the zone covers. Zones, measurements and results all keep the
 * order of the layer's features, because the map joins them by index. Both sources are checked for
 * changes after the measurement and before anything is written.
 */
import { isFiniteNumber, isOneOf, type JsonObject } from '../../../contracts/values.ts';
import { nonBlankText } from '../frame/arguments.ts';
import { areaMembers, declaredSpace, metricMode } from '../frame/crs.ts';
import { grouped, MAX_ZONAL_CANDIDATE_PIXELS, MAX_ZONAL_POLYGONS } from '../frame/limits.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, warningsOf } from '../frame/report.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { requireFittingSpace } from '../vector/contradicted-crs.ts';
import { type GeometryEngine, INVALID_GEOMETRY, withGeometryEngine } from '../vector/geometry-engine.ts';
import { geometryBbox, isPolygonType, isWellFormedPolygonal, type Polygonal } from '../vector/geometry.ts';
import {
  assertGeoJsonSourceUnchanged,
  type Feature,
  geometryOf,
  layerSource,
  parseGeoJson,
  stringProperty,
  withAddedProperties,
} from '../vector/layer.ts';
import { mapText } from '../vector/map-text.ts';
import { candidateRasterWindow, type PixelWindow, type RasterAffine, rasterAffine, windowPixels } from './affine.ts';
import { allowsMetres } from './geo-keys.ts';
import { georeferenceMembers, rasterCrsWarnings } from './grid.ts';
import { type Raster, type RowBlock, withRaster } from './raster.ts';
import { assertSourceUnchanged, identifyRaster, sourceMembers } from './source.ts';
import { calibrationWarning } from './stated-calibration.ts';
import {
  completedWeightedStats,
  newWeightedStats,
  updateWeightedStats,
  type WeightedStats,
} from './weighted-statistics.ts';
import { ZoneCoverage } from './zone-coverage.ts';

/**
 * ZoneCoverage counts a pixel's samples in a Uint8Array. 8 × 8 makes 64, which fits, while 16 × 16
 * would make 256 and wrap to 0.
 */
const SUBPIXEL_SAMPLES = [2, 4, 8];
const DEFAULT_SUBPIXEL_SAMPLES = 4;
const UNDECLARED = '必须明确 sourceCrs、zoneIdField、valueLabel 和 valueUnit；Quillfen 不猜测坐标系或栅格物理量。';

interface Zone {
  id: string;
  feature: Feature;
  geometry: Polygonal;
}

interface MeasuredZone extends Zone {
  /**
   * Left, top, right and bottom in pixels; right and bottom are exclusive.
   */
  window: PixelWindow;
  /**
   * Belongs to this zone alone and is changed in place as the rows go by.
   */
  stats: WeightedStats;
}

type Request = Awaited<ReturnType<typeof readRequest>>;
type ZoneResult = ReturnType<typeof zoneResult>;

/**
 * Center mode leaves `subpixelSamples` undefined, even if the caller passed some. The measuring
 * code reads that as one sample per pixel, which sits at the pixel's center.
 */
function readCoverage(args: JsonObject) {
  const mode = args.coverageMode ?? 'center';
  if (mode === 'center') return { mode, subpixelSamples: undefined, boundaryIncluded: true };
  if (mode !== 'fractional') throw new Error('coverageMode 必须是 center 或 fractional。');
  const subpixelSamples = args.subpixelSamples ?? DEFAULT_SUBPIXEL_SAMPLES;
  if (!isOneOf(SUBPIXEL_SAMPLES, subpixelSamples))
    throw new Error('fractional 覆盖模式的 subpixelSamples 只能为 2、4 或 8。');
  return { mode, subpixelSamples, boundaryIncluded: true };
}

async function readRequest(root: string, args: JsonObject) {
  const zonesPath = requireExtension(args.zonesPath, EXTENSIONS.layer, '分区矢量输入');
  const rasterPath = requireExtension(args.rasterPath, EXTENSIONS.raster, '栅格输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '分区统计地图输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '分区统计审计输出');
  await requireDifferentPaths(root, {
    分区矢量: zonesPath,
    栅格: rasterPath,
    地图输出: outputPath,
    审计输出: summaryPath,
  });
  // Only the presence of the text matters here; the coordinate system itself comes from
  // `declaredSpace` below.
  nonBlankText(args.sourceCrs, UNDECLARED);
  const idField = nonBlankText(args.zoneIdField, UNDECLARED);
  const label = nonBlankText(args.valueLabel, UNDECLARED);
  const unit = nonBlankText(args.valueUnit, UNDECLARED);
  const space = declaredSpace(args);
  const mode = metricMode(space);
  const coverage = readCoverage(args);
  // The defaults leave the pixel values as they are. Both must be finite, or every scaled pixel
  // would count as NoData.
  const [scale, offset] = [args.scale ?? 1, args.offset ?? 0];
  if (!isFiniteNumber(scale) || !isFiniteNumber(offset)) throw new Error('scale 和 offset 必须是有限数值。');
  return {
    zonesPath,
    rasterPath,
    outputPath,
    summaryPath,
    idField,
    space,
    mode,
    coverage,
    variable: { label, unit, scale, offset },
  };
}

/**
 * Accepts all features or throws at the first bad one, naming it by its position from 1. The
 * result has one zone per feature, in the same order.
 */
function readZones(engine: GeometryEngine, features: Feature[], idField: string): Zone[] {
  if (features.length === 0) throw new Error('分区 GeoJSON 不含要素。');
  if (features.length > MAX_ZONAL_POLYGONS)
    throw new Error(`单次最多处理 ${grouped(MAX_ZONAL_POLYGONS)} 个分区，请按研究区分批。`);
  const seenIds = new Set<string>();
  return features.map((feature, index) => {
    const name = `分区要素 ${index + 1}`;
    // A feature without a geometry becomes an empty object, so that the type check below reports
    // it with its position.
    const geometry = geometryOf(feature) ?? {};
    if (!isPolygonType(geometry)) throw new Error(`${name} 不是 Polygon/MultiPolygon。`);
    // The structure is tested first, so the engine is handed only well-formed polygons.
    if (!isWellFormedPolygonal(geometry) || !engine.isValid(geometry)) throw new Error(`${name} ${INVALID_GEOMETRY}`);
    // Identifiers are compared after trimming, so "A" and "A " count as duplicates.
    const id = stringProperty(feature, idField)?.trim();
    if (!id) throw new Error(`${name} 的标识字段“${idField}”为空。`);
    if (seenIds.has(id)) throw new Error(`分区标识“${id}”重复；分区统计要求唯一标识。`);
    seenIds.add(id);
    return { id, feature, geometry };
  });
}

/**
 * Adds the rows that the block and the zone's window share. They ascend, as `countSamples`
 * requires, and its result must be used up before the next call, which overwrites the same array.
 */
function measureRows(zone: MeasuredZone, coverage: ZoneCoverage, block: RowBlock, width: number, request: Request) {
  const [left, top, , bottom] = zone.window;
  const { scale, offset } = request.variable;
  const samplesPerPixel = (request.coverage.subpixelSamples ?? 1) ** 2;
  // The sweep asks for a single band, so its values are the first entry.
  const values = block.values[0]!;
  for (let row = Math.max(top, block.top); row < Math.min(bottom, block.bottom); row++) {
    const counts = coverage.countSamples(row);
    // Values run row after row over the raster's full width. In a block that starts at row 512 of
    // a raster 1000 wide, row 514 with left edge 30 starts at 2 × 1000 + 30 = 2030.
    const start = (row - block.top) * width + left;
    for (let at = 0; at < counts.length; at++) {
      // With 4 samples per axis, 12 of 16 inside give a weight of 0.75. A count of 0 gives weight
      // 0, which leaves the statistics untouched. A value that isn't finite stays so after scaling
      // and is counted as NoData.
      updateWeightedStats(zone.stats, values[start + at]! * scale + offset, counts[at]! / samplesPerPixel);
    }
  }
}

/** One sweep down the raster serves all zones, each while the rows pass through its window. */
async function measureZones(raster: Raster, band: number, affine: RasterAffine, zones: Zone[], request: Request) {
  const measured = zones.map((zone): MeasuredZone => {
    const window = candidateRasterWindow(affine, geometryBbox(zone.geometry), raster.width, raster.height);
    return { ...zone, window, stats: newWeightedStats() };
  });
  const windows = measured.map(({ window }) => window);
  // Pixels under overlapping windows count once per zone, since each zone visits them separately.
  // The test comes before the first block is read.
  if (windows.reduce((sum, window) => sum + windowPixels(window), 0) > MAX_ZONAL_CANDIDATE_PIXELS) {
    throw new Error(`候选像元访问量超过 ${grouped(MAX_ZONAL_CANDIDATE_PIXELS)}；请先按研究区裁剪栅格或分批处理地块。`);
  }
  // Sorted by top edge with the highest zone last, so that the loop below can pop it cheaply.
  // `filter` makes a new array, so `measured` keeps the order of the input. Zones with an empty
  // window are never swept and keep their initial statistics.
  const waiting = measured
    .filter(({ window }) => windowPixels(window) > 0)
    .sort((first, second) => second.window[1] - first.window[1]);
  // Edges are prepared only once a zone is reached and released when it is done, so memory depends
  // on the zones that share rows, not on all of them.
  const active = new Map<MeasuredZone, ZoneCoverage>();
  for await (const block of raster.rowBlocks([band], windows)) {
    // Starts every zone whose top lies above the end of this block. For a block of rows 512 to
    // 767, `bottom` is 768, and a zone that starts at row 768 waits for the next.
    for (let zone = waiting.at(-1); zone && zone.window[1] < block.bottom; zone = waiting.at(-1)) {
      waiting.pop();
      active.set(zone, new ZoneCoverage(zone.geometry, affine, zone.window, request.coverage.subpixelSamples ?? 1));
    }
    for (const [zone, coverage] of active) {
      measureRows(zone, coverage, block, raster.width, request);
      // The zone's last row has been measured. A Map may lose the current entry while it is being
      // iterated.
      if (zone.window[3] <= block.bottom) active.delete(zone);
    }
  }
  return measured;
}

/**
 * The area comes from the valid coverage alone, so a zone that is half NoData reports about half
 * its extent. `intersectingPixels` counts pixels with at least one sample inside, while
 * `candidatePixels` counts the whole window.
 */
function zoneResult({ id, window, stats }: MeasuredZone, pixelArea: number | undefined) {
  return {
    id,
    candidatePixels: windowPixels(window),
    intersectingPixels: stats.validPixels + stats.noDataPixels,
    ...completedWeightedStats(stats),
    ...areaMembers(stats.weight, pixelArea),
  };
}

/**
 * The coverage given to the map is that of the valid pixels; the full geometric coverage appears
 * only in the summary.
 */
function zoneProperties(result: ZoneResult, { variable }: Request) {
  return {
    _vesk_zone_id: result.id,
    _vesk_value_label: variable.label,
    _vesk_value_unit: variable.unit,
    _vesk_valid_px: result.validPixels,
    _vesk_nodata_px: result.noDataPixels,
    _vesk_coverage_px: result.validCoveragePixels,
    _vesk_valid_fraction: result.validCoverageFraction,
    _vesk_min: result.min,
    _vesk_max: result.max,
    _vesk_mean: result.mean,
    _vesk_sd_pop: result.standardDeviationPopulation,
    _vesk_area_m2: result.areaSquareMetres,
    _vesk_area_ha: result.areaHectares,
  };
}

function zonalWarnings(request: Request, raster: Raster, band: number, hasAreas: boolean): string[] {
  const { space, mode, coverage, variable } = request;
  const isWebMercator = mode === 'disabled-web-mercator';
  const samples = coverage.subpixelSamples;
  // A condition that doesn't hold puts a falsy value into the list instead of a text. Web Mercator
  // has its own warning about areas, so the one about unverified units leaves it out.
  return warningsOf(
    ...rasterCrsWarnings(space.sourceCrs, raster.crs),
    calibrationWarning(raster, { band, ...variable }),
    isWebMercator &&
      'EPSG:3857 仅适合显示；本次不会给出面积指标。请将矢量与栅格共同重投影到适合研究区的投影坐标系后再用于农业或国土决策。',
    space.coordinateUnit === 'metres' &&
      !isWebMercator &&
      !hasAreas &&
      '未能从 GeoTIFF GeoKeys 核验线性单位为米；面积指标已留空。',
    !raster.pixelIsArea &&
      'GeoTIFF 声明 PixelIsPoint；中心/子像元覆盖统计仍按像元网格执行，面积解释需结合数据生产规范复核。',
    samples
      ? `fractional 模式采用每像元 ${samples} × ${samples} 个规则子样本估计覆盖率，属于确定性近似而非精确矢量裁切。`
      : 'center 模式按像元中心是否落入分区决定归属；边界混合像元未做面积拆分。',
  );
}

export async function summarizeRasterByPolygons(root: string, args: JsonObject, signal?: StopSignal) {
  const request = await readRequest(root, args);
  const { space, variable, coverage } = request;
  const layer = await parseGeoJson(root, request.zonesPath);
  requireFittingSpace([layer], space);
  const zones = await withGeometryEngine((engine) => readZones(engine, layer.features, request.idField));
  const source = await identifyRaster(root, request.rasterPath);

  // Everything that needs pixels happens inside the callback. Afterwards only descriptive members
  // of the raster are used.
  const { raster, band, affine, pixelArea, warnings, measured } = await withRaster(source, signal, async (raster) => {
    const band = raster.requireBand(args.band);
    const affine = rasterAffine(raster);
    // Areas need declared metres, a planar mode and GeoKeys that allow metres. If one of them
    // fails, `pixelArea` stays undefined for the zones and the summary alike.
    const hasAreas =
      space.coordinateUnit === 'metres' && request.mode === 'planar-metres' && allowsMetres(raster.geoKeys);
    const warnings = zonalWarnings(request, raster, band, hasAreas);
    const measured = await measureZones(raster, band, affine, zones, request);
    return { raster, band, affine, pixelArea: hasAreas ? affine.pixelArea : undefined, warnings, measured };
  });
  // The sources were identified before the measurement, so a file replaced meanwhile would leave
  // hashes that don't match the numbers. This must stay ahead of the write.
  await Promise.all([assertGeoJsonSourceUnchanged(root, layer), assertSourceUnchanged(source)]);

  const results = measured.map((zone) => zoneResult(zone, pixelArea));
  // Results and zones share their indices, so each feature receives its own statistics.
  const map = mapText(
    {
      features: results.map((result, index) =>
        withAddedProperties(zones[index]!.feature, zoneProperties(result, request)),
      ),
      operation: 'zonal-raster-statistics',
      lineage: {
        crs: space.sourceCrs,
        coordinateUnit: space.coordinateUnit,
        zonesSha256: layer.sha256,
        rasterSha256: source.sha256,
      },
      crs: space.sourceCrs,
    },
    '分区统计地图超过 64 MB，请分区处理。',
  );
  const { width, height, bands, noData, pixelIsArea } = raster;
  const summary = {
    ...reportHead('zonal raster statistics'),
    source: { zones: layerSource(layer), raster: { ...sourceMembers(source), width, height, bands, band, noData } },
    georeference: { ...georeferenceMembers(space, raster, affine), pixelIsArea, pixelAreaSquareMetres: pixelArea },
    variable,
    coverage,
    totals: {
      zones: results.length,
      zonesWithValidData: results.filter(({ validCoveragePixels }) => validCoveragePixels > 0).length,
      candidatePixels: results.reduce((sum, { candidatePixels }) => sum + candidatePixels, 0),
      intersectingPixels: results.reduce((sum, { intersectingPixels }) => sum + intersectingPixels, 0),
    },
    zones: results,
    warnings,
    limitations: [
      '分区与栅格必须已处于完全相同且经过核验的 CRS；本工具不自动重投影或根据坐标数值猜测 CRS。',
      '均值和总体标准差按像元覆盖权重计算；NoData 不进入数值统计，且有效覆盖比例被单独报告。',
      '分区结果反映输入栅格分辨率与质量，不自动代表土壤真实性、法定地类或施肥处方。',
    ],
  };
  // Map and summary are both complete by now, so an error in any earlier step leaves no output
  // behind.
  return writeWithSummary(
    root,
    [{ path: request.outputPath, kind: 'map', content: map }],
    request.summaryPath,
    summary,
    signal,
  );
}

/*
 * Extracts regions of connected pixels within a score range and writes them as a polygon map with
 * a summary. The request is read first, then pixels are selected, grouped into regions and turned
 * into map text. Validity and source checks follow, and both outputs are written last, so a
 * failure in an earlier step leaves nothing written here. One source cache runs from the selection
 * to the final source check.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { areaMembers, hectares } from '../frame/crs.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { reportHead, warningsOf } from '../frame/report.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { georeferenceMembers } from '../raster/grid.ts';
import { assertRasterSourcesUnchanged, type RasterSourceCache, sourceMembers } from '../raster/source.ts';
import { type GeometryEngine, withGeometryEngine } from '../vector/geometry-engine.ts';
import { geometryBbox } from '../vector/geometry.ts';
import type { Feature } from '../vector/layer.ts';
import { mapText } from '../vector/map-text.ts';
import { planarPolygonArea } from '../vector/measures.ts';
import { readRegionRequest } from './request.ts';
import { findRegions, type Region } from './retained-regions.ts';
import { selectPixels } from './selection.ts';

/**
 * Gives one feature for each part. Members with `group` in their names and the scores describe the
 * whole region and repeat on each of its parts, so summing them over features would count a region
 * several times.
 */
function regionFeatures(region: Region, pixelArea: number): Feature[] {
  return region.parts.map((geometry, index) => {
    const area = planarPolygonArea(geometry);
    const properties = {
      _vesk_region_id: region.id,
      _vesk_part: index + 1,
      _vesk_parts: region.parts.length,
      _vesk_pixels: Math.round(area / pixelArea),
      _vesk_area_m2: area,
      _vesk_area_ha: hectares(area),
      _vesk_group_pixels: region.pixels,
      _vesk_group_area_ha: hectares(region.pixels * pixelArea),
      _vesk_score_min: region.minimumScore,
      _vesk_score_max: region.maximumScore,
      _vesk_score_mean: region.scoreSum / region.pixels,
    };
    return { type: 'Feature', properties, geometry };
  });
}

/**
 * The mean needs no guard against division by zero, because a retained component has at least one
 * pixel. The box spans all parts together.
 */
function regionReport({ id, pixels, runs, parts, scoreSum, minimumScore, maximumScore }: Region, pixelArea: number) {
  return {
    id,
    pixels,
    runs,
    geometryParts: parts.length,
    ...areaMembers(pixels, pixelArea),
    score: { minimum: minimumScore, maximum: maximumScore, mean: scoreSum / pixels },
    bbox: geometryBbox({ type: 'GeometryCollection', geometries: parts }),
  };
}

/**
 * Stops at the first invalid part. Regions arrive in the order of their ids, so the number in the
 * message matches the id: index 0 is region-00001.
 */
function assertValidParts(engine: GeometryEngine, regions: Region[], signal?: StopSignal): void {
  for (const [index, { parts }] of regions.entries()) {
    // The signal is checked between regions, not between the parts of one.
    throwIfStopped(signal);
    const invalid = parts.findIndex((part) => !engine.isValid(part));
    if (invalid >= 0) throw new Error(`区域 ${index + 1} 的第 ${invalid + 1} 个像元边界部件未通过 OGC 有效性检查。`);
  }
}

export async function extractAgriculturalRegions(root: string, args: JsonObject, signal?: StopSignal) {
  const request = await readRegionRequest(root, args);
  const { space, band, threshold, quality, connectivity, minimumAreaHectares } = request;
  // selectPixels passes this map along when it identifies the score raster and, if there is one,
  // the quality raster. The later source check needs the same map to know what was read.
  const cache: RasterSourceCache = new Map();
  const { raster, grid, scores, selected, counts } = await selectPixels(root, request, cache, signal);
  // `scores` still holds the values of unselected pixels; only the labels built from `selected`
  // keep those out of the statistics.
  const { regions, detected, runs } = findRegions(grid, selected, scores, request, signal);
  const { pixelArea } = grid.affine;

  // The text comes first: its size limit keeps polygons that would exhaust the geometry engine away from it.
  const map = mapText(
    {
      features: regions.flatMap((region) => regionFeatures(region, pixelArea)),
      operation: 'threshold-connected-agricultural-region-extraction',
      lineage: { ...space, sourceSha256: raster.source.sha256 },
      crs: space.sourceCrs,
    },
    '区域 GeoJSON 超过 64 MB；请提高最小面积或分区处理。',
  );
  // The engine is used only inside the callback, and one invalid part rejects the whole
  // extraction.
  await withGeometryEngine((engine) => assertValidParts(engine, regions, signal));
  // Placed after the last use of the pixels and before the write, so that the outputs describe the
  // sources whose hashes they record.
  await assertRasterSourcesUnchanged(cache);

  const retainedPixels = regions.reduce((sum, { pixels }) => sum + pixels, 0);
  // counts.selectedPixels already excludes pixels that failed the quality gate, and each remaining
  // one belongs to exactly one component. The difference is therefore what the minimum area
  // removed: 3 selected and 2 retained leave 1.
  const filteredPixels = counts.selectedPixels - retainedPixels;
  const summary = {
    ...reportHead('agricultural region extraction'),
    method: {
      threshold,
      quality,
      connectivity,
      minimumAreaHectares,
      boundary: 'exact union of retained PixelIsArea cell footprints; no smoothing or simplification',
    },
    source: { ...sourceMembers(raster.source), band, noData: raster.noData },
    georeference: { ...georeferenceMembers(space, raster, grid.affine), pixelAreaSquareMetres: pixelArea },
    selection: counts,
    components: {
      detected,
      retained: regions.length,
      filteredBelowMinimumArea: detected - regions.length,
      retainedPixels,
      filteredPixels,
      retainedAreaHectares: hectares(retainedPixels * pixelArea),
      filteredAreaHectares: hectares(filteredPixels * pixelArea),
      boundaryRuns: runs,
    },
    regions: regions.map((region) => regionReport(region, pixelArea)),
    warnings: warningsOf(
      '区域边界严格沿输入像元边界生成；未进行形态学平滑、孔洞填充或人工制图简化。',
      connectivity === 8 &&
        '8 邻域把仅在角点接触的像元归为同一逻辑区域；为保持 OGC 面有效性，角点相连的几何部件输出为共享 _vesk_region_id 的独立 Polygon 要素。',
    ),
    limitations: [
      '阈值、质量门槛、连通规则和最小面积均来自显式输入；Quillfen 不根据作物名、地类编码或行政惯例猜测。',
      '像元连通域反映输入分辨率和配准质量；区域碎片度对阈值、像元大小、分类误差和边界混合高度敏感。',
      '输出可用于研究分区和候选区筛选，但不能替代现场核查、土地权属调查、法定规划边界或行政审批。',
    ],
  };
  // The map text is complete by now, and the map and the summary go out through one call.
  return writeWithSummary(
    root,
    [{ path: request.outputPath, kind: 'map', content: map }],
    request.summaryPath,
    summary,
    signal,
  );
}

/*
 * Audits one GeoJSON layer and writes the findings as a report. The parsed layer must first fit
 * its declared CRS; then each geometry is counted and tested in the engine. Only valid geometries
 * reach the measures and the bounding box, while the property schema and the duplicate ids cover
 * all features. The metric mode, derived from the declared space, decides both which positions are
 * usable and how areas and lengths are computed.
 */
import { asRecord, type JsonObject } from '../../../contracts/values.ts';
import { optionalText } from '../frame/arguments.ts';
import { declaredSpace, hectares, type MetricMode, metricMode } from '../frame/crs.ts';
import { MAX_COORDINATES } from '../frame/limits.ts';
import { writeReport } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, warningsOf } from '../frame/report.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { listing } from '../listing.ts';
import { requireFittingSpace } from './contradicted-crs.ts';
import { type GeometryEngine, withGeometryEngine } from './geometry-engine.ts';
import {
  type Bbox,
  countPositions,
  finitePosition,
  type Geometry,
  geometryBbox,
  isOnGlobe,
  mergeBbox,
} from './geometry.ts';
import { type Feature, featureIdentifier, geometryOf, layerSource, parseGeoJson, valueAsText } from './layer.ts';
import { geodesicLineLength, geodesicPolygonArea, planarLineLength, planarPolygonArea } from './measures.ts';

/**
 * The index lists are cut to this length only when the report is built, so the warnings still give
 * their full counts.
 */
const MAX_LISTED_INDEXES = 500;
const MAX_LISTED_DUPLICATES = 100;
const MAX_DUPLICATE_EXAMPLES = 10;

/**
 * The Web Mercator mode has no entry here, so it has to be handled before the lookup.
 */
const MEASURES = {
  geodesic: { area: geodesicPolygonArea, length: geodesicLineLength },
  'planar-metres': { area: planarPolygonArea, length: planarLineLength },
};

/**
 * `typeof` alone would call both null and arrays "object".
 */
function valueType(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}

/**
 * A property that is 3 in one feature and null in another is listed as ["null", "number"]. A
 * feature without the property adds nothing.
 */
function propertySchemaOf(features: Feature[]): Record<string, string[]> {
  const typesByName = new Map<string, Set<string>>();
  for (const feature of features) {
    for (const [name, value] of Object.entries(asRecord(feature.properties))) {
      typesByName.set(name, (typesByName.get(name) ?? new Set<string>()).add(valueType(value)));
    }
  }
  const entries = [...typesByName].sort(([first], [second]) => first.localeCompare(second));
  return Object.fromEntries(entries.map(([name, types]) => [name, [...types].sort()]));
}

/**
 * Each repeat is listed, so an id that occurs three times appears twice. Features without an id
 * are passed over.
 */
function duplicateIdsOf(features: Feature[], idField: string | undefined): string[] {
  const seen = new Set<string>();
  const duplicates: string[] = [];
  for (const feature of features) {
    const id = featureIdentifier(feature, idField);
    if (id === undefined) continue;
    if (seen.has(id) && duplicates.length < MAX_LISTED_DUPLICATES) duplicates.push(id);
    seen.add(id);
  }
  return duplicates;
}

/**
 * The index is the feature's place in the source layer, which stays meaningful after other
 * features have been left out.
 */
interface ValidFeature {
  index: number;
  id?: string;
  geometry: Geometry;
}

/**
 * Puts each feature into exactly one of three groups: valid, without geometry, or invalid.
 */
function inspectGeometries(
  features: Feature[],
  idField: string | undefined,
  mode: MetricMode,
  engine: GeometryEngine,
  signal?: StopSignal,
) {
  const types = new Map<string, number>();
  const valid: ValidFeature[] = [];
  const nullIndexes: number[] = [];
  const invalidIndexes: number[] = [];
  let coordinateCount = 0;
  let invalidCoordinateCount = 0;
  for (const [index, feature] of features.entries()) {
    // The loop never yields, so the signal has to be looked at between features.
    throwIfStopped(signal);
    const geometry = geometryOf(feature);
    if (!geometry) {
      nullIndexes.push(index);
      continue;
    }
    const type = valueAsText(geometry.type);
    // Counted before the validity test, so invalid geometries are included. One without a type is
    // counted under "null".
    types.set(type, (types.get(type) ?? 0) + 1);
    // Geodesic measures need real latitudes: the swapped pair [35, 114] is finite but unusable in
    // that mode.
    const { positions, unusable } = countPositions(geometry, mode === 'geodesic' ? isOnGlobe : finitePosition);
    coordinateCount += positions;
    invalidCoordinateCount += unusable;
    // The limit applies to the running total and is checked before the engine gets the geometry
    // that exceeds it.
    if (coordinateCount > MAX_COORDINATES) {
      throw new Error(`GeoJSON 坐标节点超过 ${MAX_COORDINATES}，请先分层或分块处理。`);
    }
    // The engine would accept a latitude of 114 as a plain number, so unusable positions are ruled
    // out first. Empty or wrongly nested coordinates fail inside `isValid`.
    if (unusable === 0 && engine.isValid(geometry))
      valid.push({ index, id: featureIdentifier(feature, idField), geometry });
    else invalidIndexes.push(index);
  }
  return { types, valid, nullIndexes, invalidIndexes, coordinateCount, invalidCoordinateCount };
}

/**
 * Carries either an area or a length, and the other member is absent instead of 0.
 */
interface Measure {
  index: number;
  id?: string;
  areaSquareMetres?: number;
  lengthMetres?: number;
}

/** The area of each polygon and the length of each line. */
function measureFeatures(features: ValidFeature[], mode: MetricMode): Measure[] {
  if (mode === 'disabled-web-mercator') return [];
  const { area, length } = MEASURES[mode];
  // Points and geometry collections yield no measure, so a polygon inside a collection does not
  // add to the area.
  return features.flatMap(({ geometry, ...source }): Measure[] => {
    if (geometry.type === 'Polygon' || geometry.type === 'MultiPolygon') {
      return [{ ...source, areaSquareMetres: area(geometry) }];
    }
    const isLine = geometry.type === 'LineString' || geometry.type === 'MultiLineString';
    return isLine ? [{ ...source, lengthMetres: length(geometry) }] : [];
  });
}

function metricsOf(measures: Measure[], mode: MetricMode) {
  // Leaves the totals out, because zeros would read as measured results.
  if (mode === 'disabled-web-mercator') return { mode, includedFeatures: 0 };
  // Lines have no area and count as 0 here, as polygons do in the sum of lengths.
  const area = measures.reduce((sum, { areaSquareMetres = 0 }) => sum + areaSquareMetres, 0);
  return {
    mode,
    includedFeatures: measures.length,
    polygonAreaSquareMetres: area,
    polygonAreaHectares: hectares(area),
    lineLengthMetres: measures.reduce((sum, { lengthMetres = 0 }) => sum + lengthMetres, 0),
  };
}

export async function analyzeGeoJson(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.layer, 'GeoJSON 输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.report, '审计输出');
  // Checked before anything is read, since the report would otherwise overwrite its own source.
  await requireDifferentPaths(root, { 输入: inputPath, 输出: outputPath });
  const layer = await parseGeoJson(root, inputPath);
  const space = declaredSpace(args);
  const mode = metricMode(space);
  // A contradicted CRS ends the audit here, before the engine is loaded and before any output
  // exists.
  requireFittingSpace([layer], space);

  const idField = optionalText(args.idField);
  // The result holds plain geometries and no engine shapes, so it remains usable after the engine
  // has freed its memory.
  const found = await withGeometryEngine((engine) => inspectGeometries(layer.features, idField, mode, engine, signal));
  const measures = measureFeatures(found.valid, mode);
  const { nullIndexes, invalidIndexes } = found;
  const duplicateIds = duplicateIdsOf(layer.features, idField);
  // The bounding box starts from undefined and stays so when no feature is valid.
  const report = {
    ...reportHead('GIS audit'),
    source: { ...layerSource(layer), crs: space.sourceCrs, coordinateUnit: space.coordinateUnit },
    featureCount: layer.features.length,
    geometryTypes: Object.fromEntries(found.types),
    coordinateCount: found.coordinateCount,
    invalidCoordinateCount: found.invalidCoordinateCount,
    nullGeometryIndexes: nullIndexes.slice(0, MAX_LISTED_INDEXES),
    invalidFeatureIndexes: invalidIndexes.slice(0, MAX_LISTED_INDEXES),
    duplicateIds,
    bbox: found.valid.map(({ geometry }) => geometryBbox(geometry)).reduce<Bbox | undefined>(mergeBbox, undefined),
    propertySchema: propertySchemaOf(layer.features),
    metrics: metricsOf(measures, mode),
    ...listing('measures', measures),
    warnings: warningsOf(
      mode === 'disabled-web-mercator' &&
        'EPSG:3857/Web Mercator 仅适合显示，本报告未计算面积或长度；请先重投影到当地等积或合适投影坐标系。',
      mode === 'geodesic' &&
        '面积和长度使用地球曲面近似；正式国土调查、确权或工程量计算应使用项目指定的当地投影坐标系与精度规范。',
      invalidIndexes.length > 0 &&
        `${invalidIndexes.length} 个要素未通过 OGC 几何有效性检查，已排除在面积/长度统计之外。`,
      nullIndexes.length > 0 && `${nullIndexes.length} 个要素缺少几何。`,
      duplicateIds.length > 0 &&
        `标识字段存在重复值，示例：${duplicateIds.slice(0, MAX_DUPLICATE_EXAMPLES).join('、')}。`,
    ),
    limitations: [
      '本工具检查 GeoJSON 结构、坐标有限性与 OGC 几何有效性，不替代法定测绘成果验收。',
      '未自动猜测缺失 CRS，也未将 EPSG:3857 面积用于农业或国土决策。',
    ],
  };
  // The caller receives every measure in addition to what writing the report returns.
  return { ...(await writeReport(root, outputPath, report, signal)), measures };
}

/*
 * Counts sample points per polygon and, if a value field is given, summarises their values, then
 * writes the zones as a map with a report. Both layers are parsed and checked first. Inside the
 * geometry engine each zone gets a containment test and an empty set of statistics, and every
 * point is then matched through a grid index. The matching fills those statistics in place, so the
 * map and the report may only be built after it has finished.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { nonBlankText, optionalText } from '../frame/arguments.ts';
import { declaredSpace, metricMode } from '../frame/crs.ts';
import { MAX_POLYGONS_FOR_JOIN } from '../frame/limits.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead } from '../frame/report.ts';
import { completedStats, newStats, type RunningStats, updateStats } from '../frame/statistics.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { requireFittingSpace } from './contradicted-crs.ts';
import { type GeometryEngine, INVALID_GEOMETRY, withGeometryEngine } from './geometry-engine.ts';
import { type Bbox, geometryBbox, isPolygonType, isWellFormed, mergeBbox, type Position } from './geometry.ts';
import { createGridIndex } from './grid-index.ts';
import {
  type Feature,
  featureIdentifier,
  geometryOf,
  numericProperty,
  parseGeoJson,
  stringProperty,
  withAddedProperties,
} from './layer.ts';
import { mapText } from './map-text.ts';

/**
 * Caps the ids and conflicts listed in the report; the counts beside them stay complete.
 */
const MAX_LISTED_POINTS = 500;
const MAX_CONFLICT_EXAMPLES = 5;

interface SamplePoint {
  id: string;
  position: Position;
  /** NaN when the point has no finite number in the value field. */
  value: number;
}

/**
 * Lives through the whole run: the engine supplies the test, assignPoints fills the statistics,
 * and the map and the report read them.
 */
interface Zone {
  id: string;
  feature: Feature;
  bbox: Bbox;
  holds(position: Position): boolean;
  /** Takes every point that is counted in the zone, with or without a value. */
  values: RunningStats;
}

/**
 * Looks only at number and type; whether the coordinates are usable is decided while reading. An
 * empty list passes both type checks.
 */
function requireLayerTypes(points: Feature[], zones: Feature[]): void {
  if (zones.length > MAX_POLYGONS_FOR_JOIN) throw new Error(`点面汇总最多支持 ${MAX_POLYGONS_FOR_JOIN} 个面要素。`);
  // A feature without geometry has no type here and is refused too.
  if (!points.every((feature) => geometryOf(feature)?.type === 'Point')) {
    throw new Error('采样点数据只能包含 Point 要素，不能混入线或面。');
  }
  if (!zones.every((feature) => isPolygonType(geometryOf(feature) ?? {}))) {
    throw new Error('分区数据只能包含 Polygon 或 MultiPolygon 要素。');
  }
}

/**
 * Keeps one entry per feature in layer order. When no identifier is found, the place in the layer
 * serves instead, so the third point becomes "point-3". Without a value field every value is NaN.
 */
function readPoints(features: Feature[], idField?: string, valueField?: string): SamplePoint[] {
  return features.map((feature, index) => {
    const { geometry } = feature;
    // One bad point stops the run, since leaving it out would silently lower the count of a zone.
    // The message counts from 1.
    if (!isWellFormed(geometry) || geometry.type !== 'Point') throw new Error(`第 ${index + 1} 个采样点坐标无效。`);
    return {
      id: featureIdentifier(feature, idField) ?? `point-${index + 1}`,
      position: geometry.coordinates,
      value: (valueField === undefined ? undefined : numericProperty(feature, valueField)) ?? Number.NaN,
    };
  });
}

function readZones(engine: GeometryEngine, features: Feature[], idField: string, includeBoundary: boolean): Zone[] {
  const zones = features.map((feature, index) => {
    const geometry = isWellFormed(feature.geometry) ? feature.geometry : undefined;
    // Stays empty for malformed coordinates and for a polygon that the engine refuses; both end in
    // the same error.
    const shape = geometry && engine.readValid(geometry);
    if (!geometry || !shape) throw new Error(`第 ${index + 1} 个分区面${INVALID_GEOMETRY}`);
    return {
      id: stringProperty(feature, idField) ?? `feature-${index + 1}`,
      feature,
      bbox: geometryBbox(geometry),
      holds: engine.pointTest(shape, includeBoundary),
      values: newStats(),
    };
  });
  // The set drops repeats, so a smaller set means that two zones share an id and could not be told
  // apart in the conflicts and the report.
  if (new Set(zones.map(({ id }) => id)).size < zones.length) {
    throw new Error(`面数据字段“${idField}”存在重复或缺失值，无法作为唯一分区标识。`);
  }
  return zones;
}

/**
 * Adds to the statistics of the zones it is given, so a second call with the same zones would
 * count the points twice.
 */
function assignPoints(points: SamplePoint[], zones: Zone[], overlapPolicy: unknown, signal?: StopSignal) {
  // Merging starts from undefined, and without zones it stays undefined, which the next line
  // refuses.
  const extent = zones.map(({ bbox }) => bbox).reduce<Bbox | undefined>(mergeBbox, undefined);
  if (!extent) throw new Error('面数据没有有效空间范围。');
  const zonesAround = createGridIndex(zones, extent);
  const unmatchedIds: string[] = [];
  const conflicts: { pointId: string; polygonIds: string[] }[] = [];
  let conflictCount = 0;
  let assignments = 0;
  for (const { id, position, value } of points) {
    throwIfStopped(signal);
    // The index only narrows the choice; the exact test decides, including the boundary rule that
    // was set when the zone was read.
    const matches = zonesAround(position).filter((zone) => zone.holds(position));
    if (matches.length === 0) unmatchedIds.push(id);
    // The counter rises for each point in several zones, even once the list is full: 700 such
    // points give a count of 700 and 500 entries.
    if (matches.length > 1 && ++conflictCount <= MAX_LISTED_POINTS) {
      conflicts.push({ pointId: id, polygonIds: matches.map((zone) => zone.id) });
    }
    // Under "all" a point counts in each matching zone, otherwise only in the first that the index
    // returned.
    for (const zone of overlapPolicy === 'all' ? matches : matches.slice(0, 1)) {
      updateStats(zone.values, value);
      // Counts point and zone pairs. If 9 points match and 2 of them lie in two zones, "all" gives
      // 11 and the other case 9.
      assignments++;
    }
  }
  // Thrown only after all points have been tested, so the message can state the full number of
  // conflicts. The statistics filled so far are lost with the error.
  if (overlapPolicy === 'error' && conflictCount > 0) {
    const examples = conflicts
      .slice(0, MAX_CONFLICT_EXAMPLES)
      .map(({ pointId, polygonIds }) => `${pointId}→${polygonIds.join('/')}`);
    throw new Error(
      `${conflictCount} 个点同时落入多个面。已停止输出；请修复重叠面，或明确选择 first/all 策略。冲突示例：${examples.join('；')}`,
    );
  }
  return { unmatchedIds, conflicts, conflictCount, assignments };
}

/**
 * Points without a number still belong to the zone: 3 with a value and 2 without make 5. With no
 * value field all of them are on the missing side, and the sum still holds.
 */
function pointCountOf({ values }: Zone): number {
  return values.count + values.missing;
}

function zoneFeature(zone: Zone, valueField: string | undefined): Feature {
  const stats = completedStats(zone.values);
  // Null keeps a column present in the JSON when a zone has no such statistic, whereas undefined
  // would remove it.
  const valueProperties = {
    _vesk_value_field: valueField,
    _vesk_value_count: stats.validCount,
    _vesk_value_missing: stats.missingCount,
    _vesk_value_mean: stats.mean ?? null,
    _vesk_value_min: stats.min ?? null,
    _vesk_value_max: stats.max ?? null,
    _vesk_value_sd: stats.standardDeviation ?? null,
  };
  return withAddedProperties(zone.feature, {
    _vesk_zone_id: zone.id,
    _vesk_point_count: pointCountOf(zone),
    ...(valueField ? valueProperties : {}),
  });
}

/**
 * Every zone reaches the output, even one without points. The result is whatever the writer
 * returns for the map and the report.
 */
export async function spatialJoinPointsToPolygons(root: string, args: JsonObject, signal?: StopSignal) {
  const pointsPath = requireExtension(args.pointsPath, EXTENSIONS.layer, '采样点输入');
  const polygonsPath = requireExtension(args.polygonsPath, EXTENSIONS.layer, '分区面输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '空间汇总地图输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '空间汇总审计输出');
  await requireDifferentPaths(root, {
    采样点输入: pointsPath,
    分区面输入: polygonsPath,
    地图输出: outputPath,
    审计输出: summaryPath,
  });
  // Containment needs no metres, so geographic coordinates are accepted here as well.
  const space = declaredSpace(args);
  // Nothing is measured here, but a CRS that contradicts its unit is refused all the same.
  metricMode(space);
  const fields = {
    polygonId: nonBlankText(args.polygonIdField, '必须通过 polygonIdField 指定分区的唯一标识字段。'),
    pointId: optionalText(args.pointIdField),
    value: optionalText(args.pointValueField),
  };
  // The boundary counts as inside unless the argument is exactly false, so leaving it out means
  // true.
  const policy = { overlap: args.overlapPolicy, includeBoundary: args.includeBoundary !== false };

  const [pointLayer, zoneLayer] = await Promise.all([parseGeoJson(root, pointsPath), parseGeoJson(root, polygonsPath)]);
  requireFittingSpace([pointLayer, zoneLayer], space);
  // Has to precede the reading steps, so that a line or a polygon among the points is reported as
  // a wrong layer and not as a bad coordinate.
  requireLayerTypes(pointLayer.features, zoneLayer.features);
  const points = readPoints(pointLayer.features, fields.pointId, fields.value);
  // The points are matched inside the callback because the containment tests work on the engine's
  // shapes. What is used afterwards is plain data.
  const { zones, unmatchedIds, conflicts, conflictCount, assignments } = await withGeometryEngine((engine) => {
    const zones = readZones(engine, zoneLayer.features, fields.polygonId, policy.includeBoundary);
    return { zones, ...assignPoints(points, zones, policy.overlap, signal) };
  });

  // Shared by the map and the report, so both state the same reference system.
  const declared = { crs: space.sourceCrs, coordinateUnit: space.coordinateUnit };
  const map = mapText(
    {
      features: zones.map((zone) => zoneFeature(zone, fields.value)),
      operation: 'point-in-polygon-summary',
      lineage: { ...declared, pointsSha256: pointLayer.sha256, polygonsSha256: zoneLayer.sha256 },
      crs: space.sourceCrs,
    },
    '空间汇总地图超过 64 MB，请分区处理。',
  );
  const summary = {
    ...reportHead('GIS point-zone summary'),
    source: {
      points: { path: pointsPath, sha256: pointLayer.sha256 },
      polygons: { path: polygonsPath, sha256: zoneLayer.sha256 },
      ...declared,
    },
    fields,
    policy,
    counts: {
      points: points.length,
      polygons: zones.length,
      matchedPoints: points.length - unmatchedIds.length,
      matchedAssignments: assignments,
      unmatchedPoints: unmatchedIds.length,
      overlapConflicts: conflictCount,
    },
    unmatchedPointIds: unmatchedIds.slice(0, MAX_LISTED_POINTS),
    overlapConflicts: conflicts,
    zones: zones.map((zone) => ({
      id: zone.id,
      pointCount: pointCountOf(zone),
      ...(fields.value ? completedStats(zone.values) : {}),
    })),
    limitations: [
      '点面关系按输入坐标直接计算；两层必须具有相同、已核验的 CRS。',
      '边界点处理和重叠面策略已显式记录，避免静默重复计数。',
    ],
  };
  return writeWithSummary(root, [{ path: outputPath, kind: 'map', content: map }], summaryPath, summary, signal);
}

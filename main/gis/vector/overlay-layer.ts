// One side of an overlay: each usable polygon is read into the geometry engine once.

import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { explainingFailure, type GeometryEngine, INVALID_GEOMETRY, type Shape } from './geometry-engine.ts';
import { type Bbox, geometryBbox, isPolygonType, isWellFormedPolygonal } from './geometry.ts';
import { type Feature, geometryOf, type ParsedGeoJson, propertyOf, stringProperty, valueAsText } from './layer.ts';
import { planarPolygonArea } from './measures.ts';
import { featureName, type InvalidGeometryPolicy, skipReason, UnusableFeature } from './unusable-feature.ts';

/**
 * The keys are the side names, which also prefix the copied properties; the labels appear only in
 * the reasons for skipping.
 */
const SIDE_LABELS = { subject: '主体', overlay: '覆盖' };

export interface OverlaySide {
  name: keyof typeof SIDE_LABELS;
  layer: ParsedGeoJson;
  idField: string;
  fields: string[];
}

export interface PreparedPolygon {
  id: string;
  shape: Shape;
  bbox: Bbox;
  area: number;
  /** The chosen properties, under the prefix of their side. */
  copiedProperties: Record<string, unknown>;
}

/**
 * Checks run from cheap to costly, and each failure becomes an UnusableFeature with its own
 * reason, so that prepare can handle them all in one place.
 */
function readPolygon(engine: GeometryEngine, feature: Feature) {
  const geometry = geometryOf(feature);
  if (!geometry) throw new UnusableFeature('缺少几何。');
  if (!isPolygonType(geometry)) {
    throw new UnusableFeature(`必须是 Polygon/MultiPolygon，当前为 ${valueAsText(geometry.type)}。`);
  }
  if (!isWellFormedPolygonal(geometry)) throw new UnusableFeature(INVALID_GEOMETRY);
  const shape = explainingFailure(
    () => engine.readValid(geometry),
    (message) => new UnusableFeature(`无法转换为 GEOS 几何：${message}`),
  );
  // The engine can refuse in two ways: by throwing, which is explained above, or by returning no
  // shape, which is treated like malformed coordinates.
  if (!shape) throw new UnusableFeature(INVALID_GEOMETRY);
  return { shape, bbox: geometryBbox(geometry), area: planarPolygonArea(geometry) };
}

/**
 * Polygons keep the order of the layer. A feature that fails is listed in skipped if skipReason
 * returns a reason, and ends the run if it throws.
 */
export function prepare(
  engine: GeometryEngine,
  { name, layer, idField, fields }: OverlaySide,
  policy: InvalidGeometryPolicy,
  signal?: StopSignal,
) {
  const polygons: PreparedPolygon[] = [];
  const skipped: { layer: string; index: number; id?: string; reason: string }[] = [];
  const seenIds = new Set<string>();
  for (const [index, feature] of layer.features.entries()) {
    throwIfStopped(signal);
    const id = stringProperty(feature, idField);
    try {
      // Only the test trims. The id is kept as it stands, so "A1" and "A1 " count as two ids.
      if (!id?.trim()) throw new UnusableFeature(`缺少非空标识字段“${idField}”。`);
      if (seenIds.has(id)) throw new UnusableFeature(`的标识“${id}”重复。`);
      // Recorded before the geometry is read, so an id stays taken even if its polygon turns out
      // unusable.
      seenIds.add(id);
      // With the side "subject", the field "code" becomes "subject_code", which keeps equal field
      // names of the two layers apart.
      const copied = fields.map((field) => [`${name}_${field}`, propertyOf(feature, field)]);
      // If readPolygon throws, nothing has been pushed yet, so no incomplete entry remains.
      polygons.push({ id, ...readPolygon(engine, feature), copiedProperties: Object.fromEntries(copied) });
    } catch (error) {
      const reason = skipReason(error, policy, `${SIDE_LABELS[name]}图层${featureName(index, id)}`);
      skipped.push({ layer: name, index, id, reason });
    }
  }
  return { polygons, skipped };
}

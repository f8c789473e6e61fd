// Geometries as files hold them, which may be malformed in any way, and as they are once they have been checked.

import { asList, asRecord, isRecord, type JsonObject } from '../../../contracts/values.ts';

export type Position = [x: number, y: number, ...furtherOrdinates: number[]];
export type Polygon = { type: 'Polygon'; coordinates: Position[][] };
export type Polygonal = Polygon | { type: 'MultiPolygon'; coordinates: Position[][][] };
export type Lineal =
  { type: 'LineString'; coordinates: Position[] } | { type: 'MultiLineString'; coordinates: Position[][] };
export type Geometry =
  | { type: 'Point'; coordinates: Position }
  | { type: 'MultiPoint'; coordinates: Position[] }
  | Lineal
  | Polygonal
  | { type: 'GeometryCollection'; geometries: Geometry[] };

export type Bbox = [minX: number, minY: number, maxX: number, maxY: number];

/** How many lists enclose a position in the `coordinates` of each type. */
const NESTING = new Map<unknown, number>([
  ['Point', 0],
  ['MultiPoint', 1],
  ['LineString', 1],
  ['MultiLineString', 2],
  ['Polygon', 2],
  ['MultiPolygon', 3],
]);

/** GEOS reads collections by recursion, and a few thousand levels overrun its stack. */
const MAX_COLLECTION_DEPTH = 32;

function isPosition(value: unknown): value is Position {
  return Array.isArray(value) && typeof value[0] === 'number' && typeof value[1] === 'number';
}

export function finitePosition(position: Position): boolean {
  return Number.isFinite(position[0]) && Number.isFinite(position[1]);
}

/** A latitude beyond the poles is the usual sign of swapped coordinates. */
export function isOnGlobe(position: Position): boolean {
  return finitePosition(position) && Math.abs(position[1]) <= 90;
}

export function hasCoordinates(geometry: JsonObject): boolean {
  return NESTING.has(geometry.type);
}

export function isPolygonType({ type }: JsonObject): boolean {
  return type === 'Polygon' || type === 'MultiPolygon';
}

function isNested(value: unknown, depth: number): boolean {
  if (depth === 0) return isPosition(value) && finitePosition(value);
  return Array.isArray(value) && value.length > 0 && value.every((member) => isNested(member, depth - 1));
}

/** Nested as its type demands, with no empty list and only finite positions. Says nothing about topology. */
export function isWellFormed(geometry: unknown, enclosingCollections = 0): geometry is Geometry {
  if (!isRecord(geometry)) return false;
  if (geometry.type === 'GeometryCollection') {
    const members = asList(geometry.geometries);
    if (members.length === 0 || enclosingCollections >= MAX_COLLECTION_DEPTH) return false;
    return members.every((member) => isWellFormed(member, enclosingCollections + 1));
  }
  const depth = NESTING.get(geometry.type);
  return depth !== undefined && isNested(geometry.coordinates, depth);
}

export function isWellFormedPolygonal(geometry: JsonObject): geometry is Polygonal {
  return isPolygonType(geometry) && isWellFormed(geometry);
}

function visitPositions(value: unknown, visit: (position: Position) => void): void {
  if (isPosition(value)) visit(value);
  else if (Array.isArray(value)) for (const member of value) visitPositions(member, visit);
}

export function visitGeometryPositions(geometry: JsonObject, visit: (position: Position) => void): void {
  if (geometry.type !== 'GeometryCollection') return visitPositions(geometry.coordinates, visit);
  for (const member of asList(geometry.geometries)) visitGeometryPositions(asRecord(member), visit);
}

export function countPositions(geometry: JsonObject, isUsable = finitePosition) {
  const counts = { positions: 0, unusable: 0 };
  visitGeometryPositions(geometry, (position) => {
    counts.positions++;
    if (!isUsable(position)) counts.unusable++;
  });
  return counts;
}

/** A `bbox` member beside changed coordinates would describe the old ones. */
export function withoutBbox({ bbox: _bbox, ...members }: JsonObject): JsonObject {
  return members;
}

function movePositions(value: unknown, move: (position: Position) => void): void {
  if (isPosition(value)) return move(value);
  if (!Array.isArray(value)) return;
  // A pair such as ["114", "30"] must not stay as it is among moved positions.
  if (value.length > 0 && !value.some(Array.isArray)) return move([Number.NaN, Number.NaN]);
  for (const member of value) movePositions(member, move);
}

/** In place: a second copy of millions of positions would keep the garbage collector busy for seconds. */
export function transformGeometry(geometry: JsonObject, move: (position: Position) => void): void {
  delete geometry.bbox;
  if (geometry.type !== 'GeometryCollection') return movePositions(geometry.coordinates, move);
  for (const member of asList(geometry.geometries)) transformGeometry(asRecord(member), move);
}

export function geometryBbox(geometry: Geometry): Bbox {
  const box: Bbox = [Infinity, Infinity, -Infinity, -Infinity];
  visitGeometryPositions(geometry, (position) => {
    box[0] = Math.min(box[0], position[0]);
    box[1] = Math.min(box[1], position[1]);
    box[2] = Math.max(box[2], position[0]);
    box[3] = Math.max(box[3], position[1]);
  });
  return box;
}

export function mergeBbox(first: Bbox | undefined, second: Bbox): Bbox {
  if (!first) return second;
  return [
    Math.min(first[0], second[0]),
    Math.min(first[1], second[1]),
    Math.max(first[2], second[2]),
    Math.max(first[3], second[3]),
  ];
}

/** Boxes that only touch meet too. */
export function bboxIntersects(first: Bbox, second: Bbox): boolean {
  return first[0] <= second[2] && second[0] <= first[2] && first[1] <= second[3] && second[1] <= first[3];
}

/** The rings of each polygon of a geometry. Points and lines have none. */
export function polygonsOf(geometry: Geometry): Position[][][] {
  if (geometry.type === 'Polygon') return [geometry.coordinates];
  if (geometry.type === 'MultiPolygon') return geometry.coordinates;
  return geometry.type === 'GeometryCollection' ? geometry.geometries.flatMap(polygonsOf) : [];
}

export function polygonalGeometry(geometry: Geometry): Polygonal | undefined {
  if (geometry.type === 'Polygon' || geometry.type === 'MultiPolygon') return geometry;
  const polygons = polygonsOf(geometry);
  if (polygons.length > 1) return { type: 'MultiPolygon', coordinates: polygons };
  return polygons[0] && { type: 'Polygon', coordinates: polygons[0] };
}

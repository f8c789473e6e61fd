// Well-known binary, the form in which geometries cross into the geometry engine. Always two ordinates.

import type { Geometry, Position } from './geometry.ts';

/** By type code, which counts from 1. */
const TYPES = [
  'Point',
  'LineString',
  'Polygon',
  'MultiPoint',
  'MultiLineString',
  'MultiPolygon',
  'GeometryCollection',
] as const;
/**
 * The flag in front of each geometry; it must agree with the `true` passed to every DataView call
 * below.
 */
const LITTLE_ENDIAN = 1;
/**
 * One byte for the byte order and four for the type code.
 */
const HEAD_BYTES = 5;
const COUNT_BYTES = 4;
const POSITION_BYTES = 16;

/** The parts of a multi-geometry or collection; nothing for a simple geometry. */
function partsOf(geometry: Geometry): Geometry[] {
  switch (geometry.type) {
    case 'MultiPoint':
      return geometry.coordinates.map((coordinates) => ({ type: 'Point', coordinates }));
    case 'MultiLineString':
      return geometry.coordinates.map((coordinates) => ({ type: 'LineString', coordinates }));
    case 'MultiPolygon':
      return geometry.coordinates.map((coordinates) => ({ type: 'Polygon', coordinates }));
    default:
      // A polygon's rings are not parts: they are written without a head of their own, so its
      // callers treat them separately.
      return geometry.type === 'GeometryCollection' ? geometry.geometries : [];
  }
}

/**
 * Must match writeWkb byte for byte, so a change to one needs the other. A polygon with one ring
 * of five positions takes 5 + 4 + (4 + 5 × 16) = 93 bytes.
 */
export function wkbByteLength(geometry: Geometry): number {
  const pathBytes = (path: Position[]) => COUNT_BYTES + path.length * POSITION_BYTES;
  if (geometry.type === 'Point') return HEAD_BYTES + POSITION_BYTES;
  if (geometry.type === 'LineString') return HEAD_BYTES + pathBytes(geometry.coordinates);
  const members =
    geometry.type === 'Polygon' ? geometry.coordinates.map(pathBytes) : partsOf(geometry).map(wkbByteLength);
  return members.reduce((sum, bytes) => sum + bytes, HEAD_BYTES + COUNT_BYTES);
}

/**
 * The view needs at least wkbByteLength(whole) bytes, or DataView throws a RangeError partway. The
 * nested functions share the cursor `at`, and each leaves it just past what it wrote. A third
 * ordinate is dropped.
 */
export function writeWkb(view: DataView, whole: Geometry): void {
  let at = 0;
  function writeList<Member>(members: Member[], write: (member: Member) => void) {
    view.setUint32(at, members.length, true);
    at += COUNT_BYTES;
    for (const member of members) write(member);
  }
  function writePosition(position: Position) {
    view.setFloat64(at, position[0], true);
    view.setFloat64(at + 8, position[1], true);
    at += POSITION_BYTES;
  }
  // Parts of a multi-geometry come back through here, so each gets its own head, as the format
  // requires.
  function writeGeometry(geometry: Geometry) {
    view.setUint8(at, LITTLE_ENDIAN);
    view.setUint32(at + 1, TYPES.indexOf(geometry.type) + 1, true);
    at += HEAD_BYTES;
    if (geometry.type === 'Point') writePosition(geometry.coordinates);
    else if (geometry.type === 'LineString') writeList(geometry.coordinates, writePosition);
    else if (geometry.type === 'Polygon') writeList(geometry.coordinates, (ring) => writeList(ring, writePosition));
    else writeList(partsOf(geometry), writeGeometry);
  }
  writeGeometry(whole);
}

/** Reads what the engine wrote, which is little-endian and has the two ordinates that it was given. */
export function readWkb(view: DataView): Geometry {
  // Shared by all the readers below; each must consume exactly its own bytes, or everything after
  // it is misread.
  let at = 0;
  function readList<Member>(read: () => Member): Member[] {
    const count = view.getUint32(at, true);
    at += COUNT_BYTES;
    const members: Member[] = [];
    while (members.length < count) members.push(read());
    return members;
  }
  // Steps over the head of each part without looking at it, because the enclosing type already
  // fixes what the part is.
  function readParts<Part>(read: () => Part): Part[] {
    return readList(() => {
      at += HEAD_BYTES;
      return read();
    });
  }
  function readPosition(): Position {
    // Moves first and then reads backwards, so that the position can be returned in one
    // expression.
    at += POSITION_BYTES;
    return [view.getFloat64(at - 16, true), view.getFloat64(at - 8, true)];
  }
  const readPath = () => readList(readPosition);
  const readRings = () => readList(readPath);

  function readGeometry(): Geometry {
    // An unknown code falls outside the table, such as 0 at index −1, and the undefined type ends
    // in the error below.
    const type = TYPES[view.getUint32(at + 1, true) - 1];
    at += HEAD_BYTES;
    switch (type) {
      case 'Point':
        return { type, coordinates: readPosition() };
      case 'LineString':
        return { type, coordinates: readPath() };
      case 'Polygon':
        return { type, coordinates: readRings() };
      case 'MultiPoint':
        return { type, coordinates: readParts(readPosition) };
      case 'MultiLineString':
        return { type, coordinates: readParts(readPath) };
      case 'MultiPolygon':
        return { type, coordinates: readParts(readRings) };
      case 'GeometryCollection':
        // Members of a collection may differ in type, so their heads are read, not skipped.
        return { type, geometries: readList(readGeometry) };
      default:
        throw new Error('几何引擎返回了无法识别的几何类型。');
    }
  }
  return readGeometry();
}

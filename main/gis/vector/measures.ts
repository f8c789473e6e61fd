// Areas in square metres and lengths in metres: in the plane of a projection, or on the WGS 84 ellipsoid.

import geographiclib from 'geographiclib-geodesic';
import { type Lineal, type Polygonal, type Position, polygonsOf } from './geometry.ts';

/**
 * Works on one ring or one line, so the totals below serve both the plane and the ellipsoid.
 */
type PathMeasure = (path: Position[]) => number;

/** The shoelace sum, about the first position: products of zone-prefixed eastings would lose square decimetres. */
export function ringArea(ring: Position[]): number {
  // An empty ring falls back to the origin, the loop does not run and the area is 0.
  const [originX, originY] = ring[0] ?? [0, 0];
  let sum = 0;
  for (let index = 1; index < ring.length; index++) {
    const from = ring[index - 1]!;
    const to = ring[index]!;
    // For a closed 10 m square that starts at easting 500000 the terms are 0, 100, 100 and 0, and
    // half their sum is 100.
    sum += (from[0] - originX) * (to[1] - originY) - (to[0] - originX) * (from[1] - originY);
  }
  return Math.abs(sum) / 2;
}

/**
 * Adds no segment back to the start, so an open line stays open and a single position measures 0.
 */
export function lineCoordinatesLength(line: Position[]): number {
  let length = 0;
  for (let index = 1; index < line.length; index++) {
    const from = line[index - 1]!;
    const to = line[index]!;
    length += Math.hypot(to[0] - from[0], to[1] - from[1]);
  }
  return length;
}

function measureOnEllipsoid(path: Position[], isLine: boolean) {
  // As a polyline the figure yields a perimeter but no area.
  const figure = geographiclib.Geodesic.WGS84.Polygon(isLine);
  // Positions hold longitude first, whereas AddPoint takes latitude first.
  for (const [longitude, latitude] of path) figure.AddPoint(latitude, longitude);
  // The area comes back signed by ring direction, hence the absolute value taken in
  // geodesicPolygonArea.
  return figure.Compute(false, true);
}

function polygonArea(geometry: Polygonal, areaOf: PathMeasure): number {
  let total = 0;
  for (const [shell = [], ...holes] of polygonsOf(geometry)) {
    // Clamped polygon by polygon: a shell of 100 with holes of 30 and 20 gives 50, and oversized
    // holes cannot eat into another part's area.
    total += Math.max(0, areaOf(shell) - holes.reduce((sum, hole) => sum + areaOf(hole), 0));
  }
  return total;
}

function lineLength(geometry: Lineal, lengthOf: PathMeasure): number {
  const lines = geometry.type === 'LineString' ? [geometry.coordinates] : geometry.coordinates;
  return lines.reduce((sum, line) => sum + lengthOf(line), 0);
}

export function planarPolygonArea(geometry: Polygonal): number {
  return polygonArea(geometry, ringArea);
}

export function planarLineLength(geometry: Lineal): number {
  return lineLength(geometry, lineCoordinatesLength);
}

export function geodesicPolygonArea(geometry: Polygonal): number {
  return polygonArea(geometry, (ring) => Math.abs(measureOnEllipsoid(ring, false).area ?? 0));
}

export function geodesicLineLength(geometry: Lineal): number {
  return lineLength(geometry, (line) => measureOnEllipsoid(line, true).perimeter);
}

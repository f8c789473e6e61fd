// Outlines are traced along pixel edges in whole pixel coordinates and only then mapped, so that they close exactly
// on any grid. A polygon is one 4-connected piece. Two of its pixels that meet only at a corner count as joined: each
// ring then encloses one 4-connected stretch of everything else and never touches itself, as OGC validity demands.

import { pixelToWorld, type RasterAffine } from '../raster/affine.ts';
import type { Polygon, Position } from '../vector/geometry.ts';

export interface PieceGrid {
  width: number;
  height: number;
  /** The 4-connected piece of each pixel; 0 for none. */
  labels: Int32Array;
  affine: RasterAffine;
}

/** Clockwise from east. `rightX` and `rightY` lead from a corner to the pixel ahead on the right. */
const HEADINGS = [
  { stepX: 1, stepY: 0, rightX: 0, rightY: 0 },
  { stepX: 0, stepY: 1, rightX: -1, rightY: 0 },
  { stepX: -1, stepY: 0, rightX: -1, rightY: -1 },
  { stepX: 0, stepY: -1, rightX: 0, rightY: -1 },
];
const EAST = 0;

/** Walks with the piece on the right from the top-left corner of `start`, and marks the top edges that it passes. */
function traceRing({ width, height, labels, affine }: PieceGrid, start: number, tracedTops: Uint8Array): Position[] {
  const piece = labels[start];
  const [startX, startY] = [start % width, Math.floor(start / width)];
  let [x, y, heading] = [startX, startY, EAST];
  const isPieceOnRight = (towards: number) => {
    const column = x + HEADINGS[towards]!.rightX;
    const row = y + HEADINGS[towards]!.rightY;
    return column >= 0 && column < width && row >= 0 && row < height && labels[row * width + column] === piece;
  };

  const ring: Position[] = [pixelToWorld(affine, x, y)];
  do {
    if (heading === EAST) tracedTops[y * width + x] = 1;
    x += HEADINGS[heading]!.stepX;
    y += HEADINGS[heading]!.stepY;
    const leftwards = (heading + 3) % 4;
    const next = isPieceOnRight(leftwards) ? leftwards : isPieceOnRight(heading) ? heading : (heading + 1) % 4;
    if (next !== heading) ring.push(pixelToWorld(affine, x, y));
    heading = next;
  } while (x !== startX || y !== startY);
  return ring;
}

/** The polygons of the pieces whose pixels `isWanted` accepts, by the index of their first pixels, ascending. */
export function outlinePieces(grid: PieceGrid, isWanted: (pixel: number) => boolean): Map<number, Polygon> {
  const { width, labels } = grid;
  const tracedTops = new Uint8Array(labels.length);
  const ringsByPiece = new Map<number, Position[][]>();
  const polygons = new Map<number, Polygon>();
  for (let at = 0; at < labels.length; at++) {
    const piece = labels[at]!;
    if (!piece || (at >= width && labels[at - width] === piece) || tracedTops[at] || !isWanted(at)) continue;
    // A piece's first ring runs over its first pixel and so is its shell; every later one is a hole.
    const rings = ringsByPiece.get(piece) ?? [];
    if (rings.push(traceRing(grid, at, tracedTops)) > 1) continue;
    ringsByPiece.set(piece, rings);
    polygons.set(at, { type: 'Polygon', coordinates: rings });
  }
  return polygons;
}

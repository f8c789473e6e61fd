/*
 * Sorts items by their boxes into a square grid over the extent, so that a lookup tests the items
 * of one cell only.
 */
import { clamp } from '../../../contracts/values.ts';
import type { Bbox, Position } from './geometry.ts';

const MIN_CELLS_PER_AXIS = 8;
const MAX_CELLS_PER_AXIS = 64;

/** Finds the items whose boxes hold a position, in the order of `items`. */
export function createGridIndex<Item extends { bbox: Bbox }>(items: Item[], extent: Bbox) {
  // 100 items give 10 cells per axis, 9 items give 8 and 10,000 give 64.
  const side = clamp(Math.ceil(Math.sqrt(items.length)), MIN_CELLS_PER_AXIS, MAX_CELLS_PER_AXIS);
  // With 10 cells from 0 to 50, the value 50 yields 10 and is clamped to 9. An extent without
  // width would divide by zero.
  const cellOf = (value: number, low: number, high: number) =>
    high <= low ? 0 : clamp(Math.floor(((value - low) / (high - low)) * side), 0, side - 1);
  const columnOf = (x: number) => cellOf(x, extent[0], extent[2]);
  const rowOf = (y: number) => cellOf(y, extent[1], extent[3]);

  const cells = Array.from({ length: side * side }, (): Item[] => []);
  for (const item of items) {
    const [minX, minY, maxX, maxY] = item.bbox;
    for (let row = rowOf(minY); row <= rowOf(maxY); row++) {
      for (let column = columnOf(minX); column <= columnOf(maxX); column++) cells[row * side + column]!.push(item);
    }
  }
  // Items of the same cell need not hold the position, so their boxes decide, edges included.
  return ([x, y]: Position): Item[] =>
    cells[rowOf(y) * side + columnOf(x)]!.filter(
      ({ bbox }) => x >= bbox[0] && y >= bbox[1] && x <= bbox[2] && y <= bbox[3],
    );
}

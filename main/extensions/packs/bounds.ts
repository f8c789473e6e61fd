export type Position = readonly [x: number, y: number];

/** Minimum x, minimum y, maximum x, maximum y; null without positions. */
export function boundsOf(positions: Position[]): number[] | null {
  if (positions.length === 0) return null;
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of positions) {
    [west, south, east, north] = [Math.min(west, x), Math.min(south, y), Math.max(east, x), Math.max(north, y)];
  }
  return [west, south, east, north];
}

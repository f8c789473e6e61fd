// Which sample points of each pixel lie in a zone, its boundary included. Instead of testing points, the zone's edges
// are crossed with each row of samples. All of it happens in sample space, where the samples sit on whole numbers.

import { type Polygonal, type Position, polygonsOf } from '../vector/geometry.ts';
import { type PixelWindow, type RasterAffine, worldToPixel } from './affine.ts';

/** Rounding on the way from map coordinates must not push a sample off the boundary that it lies on. */
const ON_BOUNDARY_SAMPLES = 1e-7;

interface Edge {
  topX: number;
  topY: number;
  bottomX: number;
  bottomY: number;
}

type Span = [from: number, to: number];

function snapped(coordinate: number): number {
  const nearest = Math.round(coordinate);
  return Math.abs(coordinate - nearest) <= ON_BOUNDARY_SAMPLES ? nearest : coordinate;
}

/** Highest last, so that a sweep pops them as it reaches them. */
function edgesOf(zone: Polygonal, affine: RasterAffine, samplesPerAxis: number): Edge[] {
  const toSampleSpace = ([x, y]: Position) =>
    worldToPixel(affine, x, y).map((pixel) => snapped(pixel * samplesPerAxis - 0.5));
  const edges: Edge[] = [];
  for (const ring of polygonsOf(zone).flat()) {
    const points = ring.map(toSampleSpace);
    for (let index = 1; index < points.length; index++) {
      const [from, to] = [points[index - 1]!, points[index]!];
      const [top, bottom] = from[1]! <= to[1]! ? [from, to] : [to, from];
      edges.push({ topX: top[0]!, topY: top[1]!, bottomX: bottom[0]!, bottomY: bottom[1]! });
    }
  }
  return edges.sort((first, second) => second.topY - first.topY);
}

/** Sweeps over one zone from top to bottom. */
export class ZoneCoverage {
  private readonly waiting: Edge[];
  private active: Edge[] = [];
  private readonly counts: Uint8Array;

  constructor(
    zone: Polygonal,
    affine: RasterAffine,
    private readonly window: PixelWindow,
    private readonly samplesPerAxis: number,
  ) {
    this.waiting = edgesOf(zone, affine, samplesPerAxis);
    this.counts = new Uint8Array(window[2] - window[0]);
  }

  /** For each column of the window, how many samples of its pixel in `row` the zone holds. Rows must ascend. */
  countSamples(row: number): Uint8Array {
    const { samplesPerAxis } = this;
    const firstSample = this.window[0] * samplesPerAxis;
    const sampleCount = this.counts.length * samplesPerAxis;
    this.counts.fill(0);
    for (let y = row * samplesPerAxis; y < (row + 1) * samplesPerAxis; y++) {
      // Spans meet at vertices, where a sample must not count twice.
      let uncounted = 0;
      for (const span of this.spansAt(y)) {
        const start = Math.max(uncounted, Math.ceil(span[0] - ON_BOUNDARY_SAMPLES) - firstSample);
        const end = Math.min(sampleCount, Math.floor(span[1] + ON_BOUNDARY_SAMPLES) + 1 - firstSample);
        if (start >= end) continue;
        this.countSpan(start, end);
        uncounted = end;
      }
    }
    return this.counts;
  }

  private countSpan(start: number, end: number): void {
    const { counts, samplesPerAxis } = this;
    const first = Math.floor(start / samplesPerAxis);
    const last = Math.floor((end - 1) / samplesPerAxis);
    for (let column = first; column <= last; column++) counts[column]! += samplesPerAxis;
    counts[first]! -= start - first * samplesPerAxis;
    counts[last]! -= (last + 1) * samplesPerAxis - end;
  }

  /** The closed stretches of the line at `y` that belong to the zone, ordered by their starts. */
  private spansAt(y: number): Span[] {
    while ((this.waiting.at(-1)?.topY ?? Infinity) <= y) this.active.push(this.waiting.pop()!);
    this.active = this.active.filter(({ bottomY }) => bottomY >= y);
    const crossings: number[] = [];
    const spans: Span[] = [];
    for (const { topX, topY, bottomX, bottomY } of this.active) {
      if (bottomY > y) crossings.push(topX + ((y - topY) * (bottomX - topX)) / (bottomY - topY));
      // Edges that lie on the line or end on it don't cross it, but they are boundary.
      else if (topY === y) spans.push([Math.min(topX, bottomX), Math.max(topX, bottomX)]);
      else spans.push([bottomX, bottomX]);
    }
    const hasBoundarySpans = spans.length > 0;
    crossings.sort((first, second) => first - second);
    for (let index = 1; index < crossings.length; index += 2) spans.push([crossings[index - 1]!, crossings[index]!]);
    return hasBoundarySpans ? spans.sort((first, second) => first[0] - second[0]) : spans;
  }
}

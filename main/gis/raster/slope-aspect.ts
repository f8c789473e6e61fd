// Slope and aspect by Horn's 3 × 3 gradient, in map directions whatever the grid's rotation or shear.

import { completedStats, newStats, PixelStats, updateStats } from '../frame/statistics.ts';
import type { RasterAffine } from './affine.ts';
import { createFloat32Tiff, type Float32Tiff } from './float32-tiff.ts';
import type { GroundScale } from './ground-scale.ts';
import type { Raster } from './raster.ts';

/**
 * Clockwise from north, because a name's position is the index that `aspectSector` returns.
 */
const SECTORS = ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW'] as const;
const SECTOR_DEGREES = 360 / SECTORS.length;
const DEGREES_PER_RADIAN = 180 / Math.PI;

/** An index into the sectors. Each is centred on its direction and includes its lower bound. */
function aspectSector(aspect: number): number {
  // Half a sector is added so that the bounds lie midway between directions: 22.5 gives 45 / 45 =
  // 1, NE. The modulo brings the last half sector back to N: 337.5 gives 360 / 45 = 8, and 8 % 8 =
  // 0.
  return Math.floor((aspect + SECTOR_DEGREES / 2) / SECTOR_DEGREES) % SECTORS.length;
}

/** Clockwise from grid north, in [0, 360). */
function bearing(east: number, north: number): number {
  // With east as the first argument the angle starts at north and grows clockwise: east -1, north
  // 0 gives -90 + 360 = 270. A tiny negative angle can round to exactly 360 in this sum, which the
  // next line turns into 0.
  const turned = Math.atan2(east, north) * DEGREES_PER_RADIAN + 360;
  return turned >= 360 ? turned - 360 : turned;
}

/** The two rasters of a DEM and their statistics, filled row by row. */
export class SlopeAndAspect {
  readonly slope: Float32Tiff;
  readonly aspect: Float32Tiff;
  readonly slopeDegrees: PixelStats;
  private readonly slopePercent = newStats();
  private readonly sectorCounts = new Uint32Array(SECTORS.length);
  private readonly directionSum = { east: 0, north: 0 };
  private flatPixels = 0;
  private noDataNeighborhoodPixels = 0;

  constructor(
    private readonly dem: Raster,
    private readonly affine: RasterAffine,
    private readonly flatThresholdDegrees: number,
    noData: number,
  ) {
    this.slope = createFloat32Tiff(dem, noData);
    this.aspect = createFloat32Tiff(dem, noData);
    this.slopeDegrees = new PixelStats(dem.pixels);
  }

  /** `metres` holds the elevations of the whole DEM; `row` is not on its border, and `scale` holds along it. */
  addRow(metres: Float64Array, row: number, scale: GroundScale): void {
    const { width } = this.dem;
    const { a, b, d, e, determinant } = this.affine;
    // The inverse affine turns gradients per column and row into gradients per map unit, and the
    // scales make them per metre. With a = 10, e = -10, no skew and scale 1 the determinant is
    // -100, so 1 m per column gives -10 / -100 = 0.1 eastwards.
    const [perEast, perNorth] = [determinant * scale.east, determinant * scale.north];
    for (let at = row * width + 1, end = at + width - 2; at < end; at++) {
      const above = at - width;
      const below = at + width;
      const left = metres[above - 1]! + 2 * metres[at - 1]! + metres[below - 1]!;
      const right = metres[above + 1]! + 2 * metres[at + 1]! + metres[below + 1]!;
      const top = metres[above - 1]! + 2 * metres[above]! + metres[above + 1]!;
      const bottom = metres[below - 1]! + 2 * metres[below]! + metres[below + 1]!;
      const perColumn = (right - left) / 8;
      // Eight is the sum of the weights, 4, times the two cells between the outer rows. The centre
      // is in neither gradient, so the check below adds its elevation to notice when it is
      // missing.
      const perRow = (bottom - top) / 8;
      // A missing neighbour has made one of the gradients NaN.
      if (Number.isNaN(perColumn + perRow + metres[at]!)) this.noDataNeighborhoodPixels++;
      else this.addCell(at, (e * perColumn - d * perRow) / perEast, (-b * perColumn + a * perRow) / perNorth);
    }
  }

  private addCell(at: number, riseEast: number, riseNorth: number): void {
    const rise = Math.sqrt(riseEast * riseEast + riseNorth * riseNorth);
    const slope = Math.atan(rise) * DEGREES_PER_RADIAN;
    this.slope.values[at] = slope;
    this.slopeDegrees.add(at, slope);
    updateStats(this.slopePercent, rise * 100);
    // Flat cells are in the slope statistics but get no aspect. With a threshold of 0 or more, a
    // rise of 0 ends here and can't reach the divisions by `rise`.
    if (slope <= this.flatThresholdDegrees) {
      this.flatPixels++;
      return;
    }
    const aspect = bearing(-riseEast, -riseNorth);
    // In 32 bits 359.99999 would round up to 360 and leave the range, so it is stored as 0.
    this.aspect.values[at] = Math.fround(aspect) < 360 ? aspect : 0;
    // Each sloping cell adds a downslope vector of length 1, so steep cells weigh no more than
    // gentle ones.
    this.directionSum.east -= riseEast / rise;
    this.directionSum.north -= riseNorth / rise;
    this.sectorCounts[aspectSector(aspect)]!++;
  }

  statistics() {
    const { width, height, pixels } = this.dem;
    const { east, north } = this.directionSum;
    // Flat cells are not in this count. The strength is 1 when all the cells face one way and
    // nears 0 as their directions cancel out.
    const validPixels = this.sectorCounts.reduce((sum, count) => sum + count);
    return {
      slopeDegrees: this.slopeDegrees.completed(),
      slopePercent: completedStats(this.slopePercent),
      aspect: {
        validPixels,
        flatPixels: this.flatPixels,
        circularMeanDegrees: validPixels > 0 ? bearing(east, north) : undefined,
        meanVectorStrength: validPixels > 0 ? Math.hypot(east, north) / validPixels : undefined,
        sectors: Object.fromEntries(SECTORS.map((sector, index) => [sector, this.sectorCounts[index]])),
      },
      invalid: {
        borderPixels: pixels - (width - 2) * (height - 2),
        noDataNeighborhoodPixels: this.noDataNeighborhoodPixels,
      },
    };
  }
}

// Slopes compare heights with distances on the ground, which a degree spans differently at each latitude.

import { pixelToWorld, type RasterAffine } from './affine.ts';
import type { Raster } from './raster.ts';

/** The metres on the ground that one map unit spans towards the east and towards the north. */
export interface GroundScale {
  east: number;
  north: number;
}

const METRE_SCALE: GroundScale = { east: 1, north: 1 };

/** WGS 84. The ellipsoid of CGCS2000 differs from it by a tenth of a millimetre. */
const EQUATORIAL_RADIUS_METRES = 6_378_137;
const SQUARED_ECCENTRICITY = 0.006_694_379_990_14;
const RADIANS_PER_DEGREE = Math.PI / 180;

function degreeScale(latitude: number): GroundScale {
  const radians = latitude * RADIANS_PER_DEGREE;
  const flattening = 1 - SQUARED_ECCENTRICITY * Math.sin(radians) ** 2;
  const metres = (RADIANS_PER_DEGREE * EQUATORIAL_RADIUS_METRES) / Math.sqrt(flattening);
  return { east: metres * Math.cos(radians), north: (metres * (1 - SQUARED_ECCENTRICITY)) / flattening };
}

/** The scale along each row of the grid. */
export function groundScales(dem: Raster, affine: RasterAffine, isInDegrees: boolean): (row: number) => GroundScale {
  if (!isInDegrees) return () => METRE_SCALE;
  if (affine.d !== 0) throw new Error('经纬度 DEM 的网格带有旋转，同一行的纬度不同；请先重投影到米制坐标系。');
  const latitudeOf = (row: number) => pixelToWorld(affine, 0, row)[1];
  if (Math.max(Math.abs(latitudeOf(0)), Math.abs(latitudeOf(dem.height))) > 90) {
    throw new Error('DEM 的纵坐标超出 ±90°，不是经纬度；请核对 sourceCrs 和 coordinateUnit。');
  }
  return (row) => degreeScale(latitudeOf(row + 0.5));
}

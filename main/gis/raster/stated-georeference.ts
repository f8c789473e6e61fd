// The georeference of the two inspections, which also work on a raster that has none.

import { isWebMercator } from '../frame/crs.ts';
import { rasterAffine } from './affine.ts';
import { isMetreLinearUnit } from './geo-keys.ts';
import type { Raster } from './raster.ts';
import type { RasterSource } from './source.ts';

/** The reader throws for what the file doesn't state; the report then leaves the member out. */
function safeGeoValue<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

export function resolutionOf({ image }: Raster): number[] | undefined {
  return safeGeoValue(() => image.getResolution());
}

/** The reader gives the coordinates of the tags, which a PixelIsPoint raster means for the pixels' centres. */
function cornerOffset(raster: Raster): [x: number, y: number] {
  if (raster.pixelIsArea) return [0, 0];
  const { a, b, d, e } = rasterAffine(raster);
  return [(a + b) / 2, (d + e) / 2];
}

export function originOf(raster: Raster): number[] | undefined {
  return safeGeoValue(() => {
    const offset = cornerOffset(raster);
    return raster.image.getOrigin().map((ordinate, axis) => ordinate - (offset[axis] ?? 0));
  });
}

export function extentOf(raster: Raster): number[] | undefined {
  return safeGeoValue(() => {
    const offset = cornerOffset(raster);
    return raster.image.getBoundingBox().map((ordinate, index) => ordinate - offset[index % 2]!);
  });
}

export function hasWebMercatorCrs({ crs }: Raster): boolean {
  return crs !== undefined && isWebMercator(crs);
}

/** Only where the metre is confirmed. */
export function metricPixelArea(raster: Raster): number | undefined {
  if (!isMetreLinearUnit(raster.geoKeys) || hasWebMercatorCrs(raster)) return undefined;
  // The pixels of a sheared grid are smaller than the product of their sides.
  if (raster.directory.ModelTransformation) return safeGeoValue(() => rasterAffine(raster).pixelArea);
  const [x, y] = resolutionOf(raster) ?? [];
  return x === undefined || y === undefined ? undefined : Math.abs(x * y);
}

export function datedSourceMembers({ inputPath, stat, sha256 }: RasterSource) {
  return { path: inputPath, bytes: stat.size, modifiedAt: stat.mtime.toISOString(), sha256 };
}

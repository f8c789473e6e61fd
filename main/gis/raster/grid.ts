// Rasters are combined only when they lie on one grid already: nothing is resampled or reprojected to make them fit.

import { type DeclaredSpace, normalizedCrs } from '../frame/crs.ts';
import { type RasterAffine, rasterAffine } from './affine.ts';
import { allowsMetres } from './geo-keys.ts';
import type { Raster } from './raster.ts';

const RELATIVE_TOLERANCE = 1e-10;

export interface CommonGrid {
  width: number;
  height: number;
  pixels: number;
  affine: RasterAffine;
  embeddedCrs: string | undefined;
  pixelIsArea: boolean;
}

export function commonGridOf(raster: Raster): CommonGrid {
  const { width, height, pixels, crs, pixelIsArea } = raster;
  return { width, height, pixels, affine: rasterAffine(raster), embeddedCrs: crs, pixelIsArea };
}

/** The members with which the georeference of a report begins. */
export function georeferenceMembers(
  { sourceCrs, coordinateUnit }: DeclaredSpace,
  raster: Raster,
  affine: RasterAffine,
) {
  return { sourceCrs, embeddedCrs: raster.crs, coordinateUnit, geoKeys: raster.geoKeys, affine };
}

/** Refuses a declared CRS that the file contradicts, and trusts one that the file doesn't name. */
export function rasterCrsWarnings(sourceCrs: string, embeddedCrs: string | undefined): string[] {
  if (!embeddedCrs) {
    return [`GeoTIFF 未提供可直接识别的 EPSG CRS；本次只按显式 sourceCrs“${sourceCrs}”计算，并保留此风险提示。`];
  }
  if (normalizedCrs(sourceCrs) === normalizedCrs(embeddedCrs)) return [];
  throw new Error(
    `显式 sourceCrs（${sourceCrs}）与 GeoTIFF 内嵌 CRS（${embeddedCrs}）不一致；为避免错位，已停止处理。`,
  );
}

/** For operations that compute lengths and areas: the declared CRS holds, and the raster's unit is the metre. */
export function assertMetricRaster(raster: Raster, sourceCrs: string, label: string): void {
  rasterCrsWarnings(sourceCrs, raster.crs);
  if (!allowsMetres(raster.geoKeys)) throw new Error(`${label} GeoKeys 未确认线性单位为米。`);
}

export function approximatelyEqual(left: number, right: number): boolean {
  return Math.abs(left - right) <= Math.max(1, Math.abs(left), Math.abs(right)) * RELATIVE_TOLERANCE;
}

export function assertSameRasterGrid(grid: CommonGrid, raster: Raster, sourceCrs: string, label: string): string[] {
  if (raster.width !== grid.width || raster.height !== grid.height) {
    throw new Error(
      `${label} 为 ${raster.width} × ${raster.height}，与共同网格 ${grid.width} × ${grid.height} 不一致；本工具不静默重采样。`,
    );
  }
  // Before the transforms, which differ by half a pixel then.
  if (raster.pixelIsArea !== grid.pixelIsArea)
    throw new Error(`${label} 的 PixelIsArea/PixelIsPoint 语义与共同网格不一致。`);
  const affine = rasterAffine(raster);
  const key = (['a', 'b', 'c', 'd', 'e', 'f'] as const).find(
    (name) => !approximatelyEqual(affine[name], grid.affine[name]),
  );
  if (key) throw new Error(`${label} 的像元仿射参数 ${key} 与共同网格不一致；请先使用明确的重投影/重采样流程对齐。`);
  const warnings = rasterCrsWarnings(sourceCrs, raster.crs);
  if (!allowsMetres(raster.geoKeys)) throw new Error(`${label} 的 GeoKeys 未确认线性单位为米；已停止多源叠加。`);
  if (raster.crs && grid.embeddedCrs && raster.crs !== grid.embeddedCrs) {
    throw new Error(`${label} 的内嵌 CRS（${raster.crs}）与共同网格（${grid.embeddedCrs}）不一致。`);
  }
  return warnings;
}

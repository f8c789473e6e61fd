// A CRS that no position of a layer can belong to was declared by mistake. It is refused before anything is measured.

import { type DeclaredSpace, hasEpsgCode, isRecognizedGeographic } from '../frame/crs.ts';
import { finitePosition, isOnGlobe, type Position, visitGeometryPositions } from './geometry.ts';
import { type Feature, geometryOf, type ParsedGeoJson } from './layer.ts';

/** No projected system puts land this near its origin. Local grids begin there, but they have no EPSG code. */
export function areDegreesInMetres(crs: string, position: Position): boolean {
  return hasEpsgCode(crs) && Math.abs(position[0]) <= 180 && isOnGlobe(position);
}

function haveOnly(features: Feature[], isWrong: (position: Position) => boolean): boolean {
  const found = { wrong: 0, right: 0 };
  for (const feature of features) {
    visitGeometryPositions(geometryOf(feature) ?? {}, (position) => {
      if (finitePosition(position)) found[isWrong(position) ? 'wrong' : 'right']++;
    });
    if (found.right > 0) return false;
  }
  return found.wrong > 0;
}

export function requireFittingCrs({ features }: ParsedGeoJson, crs: string, isGeographic: boolean): void {
  if (isGeographic && haveOnly(features, (position) => !isOnGlobe(position))) {
    throw new Error(`图层坐标超出经纬度范围，与声明的坐标系“${crs}”不符；请核对数据的坐标系、单位和经纬度顺序。`);
  }
  if (!isGeographic && haveOnly(features, (position) => areDegreesInMetres(crs, position))) {
    throw new Error(`图层坐标像是经纬度，与声明的坐标系“${crs}”不符；请先核对数据的坐标系，再重投影到米制坐标系。`);
  }
}

export function requireFittingSpace(layers: ParsedGeoJson[], { sourceCrs, coordinateUnit }: DeclaredSpace): void {
  const isGeographic = isRecognizedGeographic(sourceCrs);
  if (!isGeographic && coordinateUnit === 'degrees') return;
  for (const layer of layers) requireFittingCrs(layer, sourceCrs, isGeographic);
}

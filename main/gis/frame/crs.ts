// Nothing about space is guessed: the caller declares a CRS and a unit, and these rules say what may be done in them.

import { asText, type JsonObject } from '../../../contracts/values.ts';

const WEB_MERCATOR = new Set(['EPSG:3857', 'EPSG:3785', 'EPSG:900913', 'GOOGLE']);
const RECOGNIZED_GEOGRAPHIC = new Set(['EPSG:4326', 'WGS84', 'OGC:CRS84', 'CRS84', 'EPSG:4490']);
const MAX_CRS_CHARS = 200;
/** Also as layers name their own: urn:ogc:def:crs:EPSG::4547. */
const EPSG_CODE = /\bEPSG:[\d.:]*\d$/;

export const SQUARE_METRES_PER_HECTARE = 10_000;

export type MetricMode = 'disabled-web-mercator' | 'geodesic' | 'planar-metres';

/** Both as the caller wrote them. */
export interface DeclaredSpace {
  sourceCrs: string;
  coordinateUnit: string;
}

export function declaredSpace(args: JsonObject): DeclaredSpace {
  const { sourceCrs, coordinateUnit } = args;
  if (typeof sourceCrs !== 'string' || typeof coordinateUnit !== 'string') {
    throw new Error('必须明确 sourceCrs 和 coordinateUnit；Quillfen 不猜测坐标系或坐标单位。');
  }
  return { sourceCrs, coordinateUnit };
}

export function normalizedCrs(crs: string): string {
  return crs.trim().toUpperCase().replaceAll(' ', '');
}

export function isWebMercator(crs: string): boolean {
  return WEB_MERCATOR.has(normalizedCrs(crs));
}

export function isRecognizedGeographic(crs: string): boolean {
  return RECOGNIZED_GEOGRAPHIC.has(normalizedCrs(crs));
}

export function hasEpsgCode(crs: string): boolean {
  return EPSG_CODE.test(normalizedCrs(crs));
}

export function isUsableCrsText(crs: string): boolean {
  return crs.trim() !== '' && crs.length <= MAX_CRS_CHARS;
}

export function metricMode({ sourceCrs, coordinateUnit }: DeclaredSpace): MetricMode {
  if (isWebMercator(sourceCrs)) return 'disabled-web-mercator';
  // Whatever unit is declared: degrees taken for metres would shrink a hectare to a square millimetre.
  if (isRecognizedGeographic(sourceCrs)) return 'geodesic';
  if (coordinateUnit !== 'degrees') return 'planar-metres';
  throw new Error(`坐标单位声明为 degrees，但 CRS“${sourceCrs}”不是已支持的地理坐标系。请明确重投影或提供正确单位。`);
}

export function requireProjectedMetres(args: JsonObject, operation: string): DeclaredSpace {
  const sourceCrs = asText(args.sourceCrs);
  if (args.coordinateUnit !== 'metres') {
    throw new Error(
      `${operation}必须在明确的米制投影坐标系中执行；请先把经纬度数据重投影到当地 UTM、等积或项目指定 CRS。`,
    );
  }
  if (isWebMercator(sourceCrs)) {
    throw new Error(
      `${operation}拒绝使用 EPSG:3857/Web Mercator；该坐标系仅适合显示，不适合农业、国土或工程距离/面积决策。`,
    );
  }
  if (isRecognizedGeographic(sourceCrs)) {
    throw new Error(`${operation}不能把地理坐标系“${sourceCrs}”声明为 metres；请先真实重投影，不能只改 CRS 标签。`);
  }
  if (!isUsableCrsText(sourceCrs)) throw new Error(`${operation}的 CRS 为空或过长。`);
  return { sourceCrs, coordinateUnit: 'metres' };
}

/** The `crs` member of the older GeoJSON form. Without it a desktop GIS takes metres for WGS 84 degrees. */
export function namedCrsMember(name: string) {
  return { type: 'name', properties: { name } };
}

export function hectares(squareMetres: number): number {
  return squareMetres / SQUARE_METRES_PER_HECTARE;
}

/** The two members under which reports give the area of some pixels; absent when a pixel's area is unknown. */
export function areaMembers(pixels: number, pixelArea: number | undefined) {
  if (pixelArea === undefined) return {};
  return { areaSquareMetres: pixels * pixelArea, areaHectares: hectares(pixels * pixelArea) };
}

// What a GeoTIFF says about its CRS. What it doesn't say is reported as missing, never derived.

import type { TiffDirectory } from './tiff-decoders.ts';

export const GEO_KEY_DIRECTORY_TAG = 34735;
export const GEO_DOUBLE_PARAMS_TAG = 34736;
export const GEO_ASCII_PARAMS_TAG = 34737;

const PROJECTED_MODEL = 1;
const GEOGRAPHIC_MODEL = 2;
const PIXEL_IS_POINT = 2;
const USER_DEFINED = 32767;
const METRE = 9001;
/** Keys can all point at the same long list, which would be copied for each of them. */
const MAX_KEY_VALUES = 65_536;

type GeoKeyValue = number | string | number[];

export interface GeoKeyEntry {
  id: number;
  /** The tag that holds the value; 0 for a short number that stands in the entry itself. */
  location: number;
  value: GeoKeyValue;
}

/** By name, such as `ProjectedCSTypeGeoKey`. */
export type GeoKeys = Record<string, GeoKeyValue | undefined>;

export function readGeoKeyEntries(directory: TiffDirectory): GeoKeyEntry[] {
  const { GeoDoubleParams = [], GeoAsciiParams = '' } = directory;
  const shorts = Array.from(directory.GeoKeyDirectory ?? []);
  const doubles = typeof GeoDoubleParams === 'number' ? [GeoDoubleParams] : Array.from(GeoDoubleParams);
  // Offsets count bytes, which matters once a citation is Chinese.
  const texts = Buffer.from(GeoAsciiParams);
  const valueAt = (location: number, count: number, offset: number): GeoKeyValue => {
    if (location === 0) return offset;
    if (location === GEO_ASCII_PARAMS_TAG) return texts.toString('utf8', offset, offset + count - 1);
    const numbers = (location === GEO_DOUBLE_PARAMS_TAG ? doubles : shorts).slice(offset, offset + count);
    return numbers.length === 1 ? numbers[0]! : numbers;
  };
  let values = 0;
  return Array.from({ length: shorts[3] ?? 0 }, (_, index) => {
    const [id = 0, location = 0, count = 0, offset = 0] = shorts.slice(4 + index * 4, 8 + index * 4);
    values += location === 0 ? 1 : count;
    if (values > MAX_KEY_VALUES) throw new Error('GeoTIFF 的 GeoKeys 已损坏。');
    return { id, location, value: valueAt(location, count, offset) };
  }).filter(({ id }) => id > 0);
}

function epsgName(code: GeoKeyValue | undefined): string | undefined {
  return typeof code === 'number' && code > 0 && code !== USER_DEFINED ? `EPSG:${code}` : undefined;
}

export function geotiffCrs(keys: GeoKeys): string | undefined {
  const projected = epsgName(keys.ProjectedCSTypeGeoKey);
  // In a projected model the geographic key only names the system that the projection starts from.
  return keys.GTModelTypeGeoKey === PROJECTED_MODEL ? projected : (projected ?? epsgName(keys.GeographicTypeGeoKey));
}

/** A projection without a code of its own, such as a national Albers, on a geographic system that has one. */
export function isCustomProjection(keys: GeoKeys): boolean {
  return !geotiffCrs(keys) && epsgName(keys.GeographicTypeGeoKey) !== undefined;
}

export function isMetreLinearUnit(keys: GeoKeys): boolean {
  const code = Number(keys.ProjectedCSTypeGeoKey);
  const isWgs84Utm = (code >= 32601 && code <= 32660) || (code >= 32701 && code <= 32760);
  return keys.ProjLinearUnitsGeoKey === METRE || isWgs84Utm;
}

/** A raster that names its CRS must confirm the metre; one that doesn't is trusted unless it states another unit. */
export function allowsMetres(keys: GeoKeys): boolean {
  if (isMetreLinearUnit(keys)) return true;
  if (geotiffCrs(keys) || keys.GTModelTypeGeoKey === GEOGRAPHIC_MODEL) return false;
  return keys.ProjLinearUnitsGeoKey === undefined || keys.ProjLinearUnitSizeGeoKey === 1;
}

export function isPixelArea(keys: GeoKeys): boolean {
  return keys.GTRasterTypeGeoKey !== PIXEL_IS_POINT;
}

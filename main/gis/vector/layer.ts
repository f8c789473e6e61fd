// A GeoJSON source, read whole and hashed from the same bytes.

import { isUtf8 } from 'node:buffer';
import { asList, asRecord, isFiniteNumber, isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { readWorkspaceBuffer } from '../../workspace/workspace.ts';
import { isAbsent } from '../frame/arguments.ts';
import { MAX_COORDINATES, MAX_FEATURES, MAX_GEOJSON_BYTES } from '../frame/limits.ts';
import { sha256Of } from '../frame/report.ts';

/** With every member as it was read. */
export type Feature = JsonObject;

export interface ParsedGeoJson {
  /** As the caller wrote it. */
  path: string;
  bytes: number;
  sha256: string;
  features: Feature[];
}

/** More than any layer within the limits has. Thirty million fill the heap inside the parser, which ends the process. */
const MAX_LISTS_AND_RECORDS = 12_000_000;
const LONG_INTEGER_VALUE = /[:,[]\s*-?\d{16,}(?![\d.eE])/;
const STRING_OR_LONG_INTEGER = /"[^"\\]*(?:\\.[^"\\]*)*"|(?<![\d.eE+-])-?(\d{16,})(?![\d.eE])/g;

/** Plot codes have 19 digits, of which a double keeps 16: in ids and properties such numbers become text. */
function keepLongIntegers(features: Feature[], text: string): void {
  if (!LONG_INTEGER_VALUE.test(text)) return;
  const quoted = text.replace(STRING_OR_LONG_INTEGER, (token, digits?: string) =>
    digits && BigInt(digits) > 2n ** 53n ? `"${token}"` : token,
  );
  const exactFeatures = asList(asRecord(parseJson(quoted)).features);
  features.forEach((feature, index) => {
    for (const member of ['id', 'properties']) {
      if (member in feature) feature[member] = asRecord(exactFeatures[index])[member];
    }
  });
}

function hasTooManyBrackets(text: string): boolean {
  if (text.length <= MAX_LISTS_AND_RECORDS) return false;
  let count = 0;
  for (const bracket of '[{') {
    for (let at = text.indexOf(bracket); at >= 0; at = text.indexOf(bracket, at + 1)) count++;
  }
  return count > MAX_LISTS_AND_RECORDS;
}

export async function parseGeoJson(root: string, path: string): Promise<ParsedGeoJson> {
  const bytes = await readWorkspaceBuffer(root, path, MAX_GEOJSON_BYTES);
  // Names in another encoding would be written back as garbage.
  const text = isUtf8(bytes) ? bytes.toString('utf8').replace(/^\uFEFF/, '') : '';
  if (hasTooManyBrackets(text)) throw new Error(`GeoJSON 坐标节点超过 ${MAX_COORDINATES}，请先分层或分块处理。`);
  const collection = parseJson(text);
  if (collection === undefined) throw new Error(`“${path}”不是有效 JSON。`);
  const { type, features } = asRecord(collection);
  if (type !== 'FeatureCollection' || !Array.isArray(features)) {
    throw new Error(`“${path}”必须是 GeoJSON FeatureCollection。`);
  }
  if (features.length > MAX_FEATURES) throw new Error(`GeoJSON 最多支持 ${MAX_FEATURES} 个要素。`);
  if (!features.every(isRecord)) throw new Error(`“${path}”的 features 只能包含 GeoJSON Feature 对象。`);
  keepLongIntegers(features, text);
  return { path, bytes: bytes.length, sha256: sha256Of(bytes), features };
}

export async function assertGeoJsonSourceUnchanged(root: string, { path, sha256 }: ParsedGeoJson): Promise<void> {
  if (sha256Of(await readWorkspaceBuffer(root, path, MAX_GEOJSON_BYTES)) === sha256) return;
  throw new Error(`处理期间源 GeoJSON“${path}”已被其他程序修改；本次操作已终止，未提交混合版本成果。`);
}

/** The members with which a report names a source layer. */
export function layerSource({ path, bytes, sha256 }: ParsedGeoJson) {
  return { path, bytes, sha256 };
}

export function geometryOf({ geometry }: Feature): JsonObject | undefined {
  return isAbsent(geometry) ? undefined : asRecord(geometry);
}

/** Own properties only: "constructor" is a legal attribute name. */
export function propertyOf(feature: Feature, field: string): unknown {
  const properties = asRecord(feature.properties);
  return Object.hasOwn(properties, field) ? properties[field] : undefined;
}

export function valueAsText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value ?? null);
}

export function stringProperty(feature: Feature, field: string): string | undefined {
  const value = propertyOf(feature, field);
  return isAbsent(value) ? undefined : valueAsText(value);
}

export function numericProperty(feature: Feature, field: string): number | undefined {
  const value = propertyOf(feature, field);
  return isFiniteNumber(value) ? value : undefined;
}

/** The value of `idField`, or without one the feature's own id. */
export function featureIdentifier(feature: Feature, idField: string | undefined): string | undefined {
  if (idField) return stringProperty(feature, idField);
  return feature.id === undefined ? undefined : valueAsText(feature.id);
}

/** An own property with the name of an added one keeps its place and takes the added value. */
export function withAddedProperties(feature: Feature, added: JsonObject): Feature {
  return { ...feature, properties: { ...asRecord(feature.properties), ...added } };
}

import { isRecognizedGeographic, namedCrsMember, normalizedCrs } from '../frame/crs.ts';
import { MAX_GEOJSON_BYTES } from '../frame/limits.ts';
import { jsonText, now } from '../frame/report.ts';
import type { Feature } from './layer.ts';

export interface MapContent {
  features: Feature[];
  operation: string;
  /** The members of the provenance record that follow the operation and its time. */
  lineage: object;
  /** The CRS of the coordinates; absent when they are known to be geographic. */
  crs: string | undefined;
}

const FEATURE_LIST_START = '"features": [';
const MAX_CHARACTER_BYTES = 4;

function crsMemberOf(crs = '') {
  const code = normalizedCrs(crs);
  return /^EPSG:\d+$/.test(code) && !isRecognizedGeographic(code) ? namedCrsMember(code) : undefined;
}

/** A feature as it stands in the collection, two levels deep. */
function featureText(feature: Feature, sizeRefusal: string): string {
  try {
    return JSON.stringify([[feature]], null, 2).slice('[\n  ['.length, -'\n  ]\n]'.length);
  } catch (error) {
    // One feature can be more than a string holds.
    throw error instanceof RangeError ? new Error(sizeRefusal) : error;
  }
}

/**
 * The text of a map in UTF-8. Each feature goes straight into the bytes, so that an oversized map fails long before it
 * is complete, and tens of megabytes are encoded once for both the hash and the file.
 */
export function mapText({ features, operation, lineage, crs }: MapContent, sizeRefusal: string): Buffer {
  const quillfen = { operation, createdAt: now(), ...lineage };
  const frame = jsonText({ type: 'FeatureCollection', features: [], quillfen, crs: crsMemberOf(crs) });
  const listStart = frame.indexOf(FEATURE_LIST_START) + FEATURE_LIST_START.length;
  // Memory that is never touched costs nothing.
  const bytes = Buffer.allocUnsafeSlow(MAX_GEOJSON_BYTES + MAX_CHARACTER_BYTES);
  let length = 0;
  function append(text: string): void {
    length += bytes.write(text, length);
    if (length > MAX_GEOJSON_BYTES) throw new Error(sizeRefusal);
  }

  append(frame.slice(0, listStart));
  for (const [index, feature] of features.entries()) {
    append(featureText(feature, sizeRefusal));
    append(index < features.length - 1 ? ',' : '\n  ');
  }
  append(frame.slice(listStart));
  return bytes.subarray(0, length);
}

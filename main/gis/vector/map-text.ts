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

/** The text of a map. It is built feature by feature, so that an oversized one fails long before it is complete. */
export function mapText({ features, operation, lineage, crs }: MapContent, sizeRefusal: string): string {
  const quillfen = { operation, createdAt: now(), ...lineage };
  const frame = jsonText({ type: 'FeatureCollection', features: [], quillfen, crs: crsMemberOf(crs) });
  if (features.length === 0) return frame;
  const listStart = frame.indexOf(FEATURE_LIST_START) + FEATURE_LIST_START.length;
  const tail = `\n  ${frame.slice(listStart)}`;
  const commas = features.length - 1;
  let bytes = listStart + commas + Buffer.byteLength(tail);
  const texts = features.map((feature) => {
    const text = featureText(feature, sizeRefusal);
    bytes += Buffer.byteLength(text);
    if (bytes > MAX_GEOJSON_BYTES) throw new Error(sizeRefusal);
    return text;
  });
  return frame.slice(0, listStart) + texts.join(',') + tail;
}

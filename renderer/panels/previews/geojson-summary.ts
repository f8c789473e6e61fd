import { asList, asRecord, asText, distinct, parseJson } from '../../../contracts/values.ts';

const SAMPLED_FEATURES = 2_000;
const MAX_FIELDS = 24;

export interface GeoJsonSummary {
  dataType: string;
  featureCount: number;
  /** These two are taken from the first features only. */
  geometryTypes: string[];
  fields: string[];
  coordinateReference: string;
}

/** Nothing for a text that can't be read as GeoJSON. */
export function summarizeGeoJson(text: string): GeoJsonSummary | undefined {
  const parsed = parseJson(text);
  if (parsed === undefined || parsed === null) return undefined;
  const { type, features: members, crs } = asRecord(parsed);
  // A file may hold one feature without a collection around it.
  const features = type === 'Feature' ? [parsed] : asList(members);
  const sample = features.slice(0, SAMPLED_FEATURES);
  if (sample.includes(null)) return undefined;
  const records = sample.map(asRecord);
  const declared = asRecord(crs);
  return {
    dataType: asText(type) || 'GeoJSON',
    featureCount: features.length,
    geometryTypes: distinct(records.map(({ geometry }) => asText(asRecord(geometry).type)).filter(Boolean)),
    fields: distinct(records.flatMap(({ properties }) => Object.keys(asRecord(properties)))).slice(0, MAX_FIELDS),
    coordinateReference: asText(asRecord(declared.properties).name) || asText(declared.type) || 'WGS 84 / 未显式声明',
  };
}

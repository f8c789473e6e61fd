/**
 * Ceilings on how much work one operation takes on, with the formatter that puts counts into
 * refusal messages. They take effect only where an operation compares against them: the
 * categorical summary, for instance, checks its pixels before scanning and its distinct values
 * during the scan.
 */
export const MAX_GEOJSON_BYTES = 64 * 1024 * 1024;
export const MAX_FEATURES = 100_000;
export const MAX_COORDINATES = 5_000_000;
export const MAX_POLYGONS_FOR_JOIN = 20_000;
export const MAX_BUFFER_FEATURES = 20_000;
export const MAX_OVERLAY_FEATURES_PER_LAYER = 20_000;
export const MAX_OVERLAY_PAIR_TESTS = 5_000_000;

export const MAX_RASTER_BANDS = 64;
export const MAX_STATS_BANDS = 20;
export const MAX_STATS_SAMPLES = 4_000_000;
export const MAX_INDEX_PIXELS = 25_000_000;
export const MAX_INDEX_PERCENTILE_SAMPLES = 1_000_000;
export const MAX_CATEGORY_PIXELS = 100_000_000;
export const MAX_CATEGORY_VALUES = 10_000;
export const MAX_ZONAL_POLYGONS = 20_000;
export const MAX_ZONAL_CANDIDATE_PIXELS = 50_000_000;
export const MAX_TERRAIN_PIXELS = 8_000_000;

export const MAX_SUITABILITY_PIXELS = 8_000_000;
export const MAX_SUITABILITY_CRITERIA = 12;
export const MAX_SUITABILITY_CONSTRAINTS = 8;
export const MAX_REGION_PIXELS = 8_000_000;
export const MAX_EXTRACTED_REGIONS = 20_000;
export const MAX_REGION_RUNS = 1_000_000;

/** A count as messages show it: 1,234,567. */
export function grouped(count: number): string {
  // Puts a comma wherever the digits left up to the end form groups of three, so 20000 becomes
  // 20,000 and 999 stays as it is. Expects a whole number: digits after a decimal point would be
  // grouped too.
  return String(count).replace(/\B(?=(\d{3})+$)/g, ',');
}

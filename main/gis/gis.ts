// The twelve GIS operations. They compute for seconds at a stretch: call them from a worker, never from main's loop.

export type { GisOperationResult, WrittenFile } from './frame/outputs.ts';
export type { StopSignal } from './frame/stop-signal.ts';
export { summarizeCategoricalRaster } from './raster/categorical-summary.ts';
export { calculateNormalizedDifference } from './raster/normalized-difference.ts';
export { analyzeGeoTiff } from './raster/raster-audit.ts';
export { deriveTerrainFromDem } from './raster/terrain.ts';
export { summarizeRasterByPolygons } from './raster/zonal-statistics.ts';
export { extractAgriculturalRegions } from './regions/region-extraction.ts';
export { buildAgriculturalSuitability } from './suitability/suitability.ts';
export { bufferGeoJson } from './vector/buffer.ts';
export { analyzeGeoJson } from './vector/layer-audit.ts';
export { overlayGeoJsonPolygons } from './vector/overlay.ts';
export { spatialJoinPointsToPolygons } from './vector/point-summary.ts';
export { reprojectGeoJson } from './vector/reprojection.ts';

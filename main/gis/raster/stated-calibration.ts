// What a file says about turning a band's stored numbers into physical values. It is never applied by itself, since
// converted files often keep it; a call that applies something else is told.

import { gdalItems } from './gdal-metadata.ts';
import type { Raster } from './raster.ts';

export interface Calibration {
  scale: number;
  offset: number;
}

/** Some files state 0.0001 as 32 bits hold it. */
const RELATIVE_TOLERANCE = 1e-6;

function isSame(stated: number, applied: number): boolean {
  return Math.abs(stated - applied) <= RELATIVE_TOLERANCE * Math.max(Math.abs(stated), Math.abs(applied));
}

export function statedCalibration(raster: Raster, band: number): Calibration | undefined {
  const { SCALE, OFFSET } = gdalItems(raster, band);
  if (SCALE === undefined && OFFSET === undefined) return undefined;
  const [scale, offset] = [Number(SCALE ?? 1), Number(OFFSET ?? 0)];
  return Number.isFinite(scale + offset) ? { scale, offset } : undefined;
}

export function calibrationWarning(raster: Raster, applied: Calibration & { band: number }): string | false {
  const { scale, offset } = statedCalibration(raster, applied.band) ?? applied;
  if (isSame(scale, applied.scale) && isSame(offset, applied.offset)) return false;
  return `文件为波段 ${applied.band} 声明的比例为 ${scale}、偏移为 ${offset}，与本次计算采用的不同；请核对后重算。`;
}

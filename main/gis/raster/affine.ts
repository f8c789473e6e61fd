// Pixel coordinates are continuous: (0, 0) is the outer corner of the top-left pixel, and rows run downwards.

import type { Bbox } from '../vector/geometry.ts';
import type { TiffDirectory } from './tiff-decoders.ts';

const MIN_DETERMINANT = 1e-15;

/** x = a × column + b × row + c, y = d × column + e × row + f. */
export interface RasterAffine {
  a: number;
  b: number;
  c: number;
  d: number;
  e: number;
  f: number;
  determinant: number;
  pixelArea: number;
  source: 'ModelTransformation' | 'ModelPixelScale+ModelTiepoint';
}

export interface PlacedGrid {
  directory: TiffDirectory;
  pixelIsArea: boolean;
}

/** The right and bottom edges are exclusive. */
export type PixelWindow = [left: number, top: number, right: number, bottom: number];

/** NaN where the tags fall short. */
function coefficientsOf({ ModelTransformation: matrix, ModelPixelScale: scale, ModelTiepoint: tie }: TiffDirectory) {
  const entry = (list: ArrayLike<number> | undefined, index: number, length: number) =>
    list && list.length >= length ? list[index]! : Number.NaN;
  if (matrix) {
    const at = (index: number) => entry(matrix, index, 16);
    return { a: at(0), b: at(1), c: at(3), d: at(4), e: at(5), f: at(7) };
  }
  const a = entry(scale, 0, 2);
  const e = -Math.abs(entry(scale, 1, 2));
  const at = (index: number) => entry(tie, index, 6);
  return { a, b: 0, c: at(3) - at(0) * a, d: 0, e, f: at(4) - at(1) * e };
}

/** The tags of a PixelIsPoint raster place the pixels' centres, half a pixel inside their corners. */
function cornerCoefficients({ directory, pixelIsArea }: PlacedGrid) {
  const tied = coefficientsOf(directory);
  if (pixelIsArea) return tied;
  return { ...tied, c: tied.c - (tied.a + tied.b) / 2, f: tied.f - (tied.d + tied.e) / 2 };
}

export function rasterAffine(grid: PlacedGrid): RasterAffine {
  const coefficients = cornerCoefficients(grid);
  const determinant = coefficients.a * coefficients.e - coefficients.b * coefficients.d;
  const pixelArea = Math.abs(determinant);
  if (![...Object.values(coefficients), determinant].every(Number.isFinite) || pixelArea < MIN_DETERMINANT) {
    throw new Error(
      'GeoTIFF 缺少可逆的 ModelTransformation，或 ModelPixelScale/ModelTiepoint；无法可靠建立像元—地图坐标关系。',
    );
  }
  const source = grid.directory.ModelTransformation ? 'ModelTransformation' : 'ModelPixelScale+ModelTiepoint';
  return { ...coefficients, determinant, pixelArea, source };
}

export function pixelToWorld({ a, b, c, d, e, f }: RasterAffine, column: number, row: number): [number, number] {
  return [a * column + b * row + c, d * column + e * row + f];
}

export function worldToPixel({ a, b, c, d, e, f, determinant }: RasterAffine, x: number, y: number): [number, number] {
  return [(e * (x - c) - b * (y - f)) / determinant, (-d * (x - c) + a * (y - f)) / determinant];
}

/** The pixels that a box can touch, with a margin of one, clipped to the raster. */
export function candidateRasterWindow(affine: RasterAffine, bbox: Bbox, width: number, height: number): PixelWindow {
  const corners = [bbox[0], bbox[2]].flatMap((x) => [bbox[1], bbox[3]].map((y) => worldToPixel(affine, x, y)));
  const columns = corners.map(([column]) => column);
  const rows = corners.map(([, row]) => row);
  return [
    Math.max(0, Math.floor(Math.min(...columns) - 1)),
    Math.max(0, Math.floor(Math.min(...rows) - 1)),
    Math.min(width, Math.ceil(Math.max(...columns) + 1)),
    Math.min(height, Math.ceil(Math.max(...rows) + 1)),
  ];
}

export function windowPixels([left, top, right, bottom]: PixelWindow): number {
  return Math.max(0, right - left) * Math.max(0, bottom - top);
}

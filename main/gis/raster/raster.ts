// The first image of an open GeoTIFF. Its values come as doubles, and every missing one as NaN.

import type { GeoTIFFImage } from 'geotiff';
import { clamp } from '../../../contracts/values.ts';
import { integerWithin } from '../frame/arguments.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { withTiffImage } from '../tiff-image.ts';
import { type PixelWindow, windowPixels } from './affine.ts';
import { type GeoKeyEntry, type GeoKeys, geotiffCrs, isPixelArea, readGeoKeyEntries } from './geo-keys.ts';
import type { RasterSource } from './source.ts';
import type { TiffDirectory } from './tiff-decoders.ts';
import { createTileReader, isFloat32Image } from './tile-samples.ts';

/** A block of this size stays in the processor's cache while it is worked on. */
const BLOCK_PIXELS = 131_072;
const MAX_BLOCK_ROWS = 512;

export interface RowBlock {
  top: number;
  bottom: number;
  /** The index of the block's first pixel in the whole raster. */
  firstPixel: number;
  /** Whole rows of each band that was asked for. The next block overwrites them. */
  values: Float64Array[];
}

/** A value is missing when it isn't finite or equals the no-data value. */
export function validRasterValue(value: number, noData: number): number {
  return value === noData || !Number.isFinite(value) ? Number.NaN : value;
}

function copyRun(
  from: ArrayLike<number>,
  at: number,
  step: number,
  to: Float64Array,
  start: number,
  end: number,
  noData: number,
) {
  for (let index = start, source = at; index < end; index++, source += step)
    to[index] = validRasterValue(from[source]!, noData);
}

export class Raster {
  readonly directory: TiffDirectory;
  readonly width: number;
  readonly height: number;
  readonly pixels: number;
  readonly bands: number;
  readonly noData: number | null;
  readonly geoKeyEntries: GeoKeyEntry[];
  readonly geoKeys: GeoKeys;
  readonly crs: string | undefined;
  readonly pixelIsArea: boolean;

  constructor(
    readonly source: RasterSource,
    /** How many the file holds, overviews included. */
    readonly images: number,
    readonly image: GeoTIFFImage,
    geoKeyNames: Record<number, string>,
    private readonly signal?: StopSignal,
  ) {
    this.directory = image.fileDirectory;
    this.width = image.getWidth();
    this.height = image.getHeight();
    this.pixels = this.width * this.height;
    this.bands = image.getSamplesPerPixel();
    const noDataText = this.directory.GDAL_NODATA?.replaceAll('\0', '').trim();
    this.noData = noDataText ? Number(noDataText) : null;
    this.geoKeyEntries = readGeoKeyEntries(this.directory);
    this.geoKeys = Object.fromEntries(this.geoKeyEntries.map(({ id, value }) => [geoKeyNames[id] ?? id, value]));
    this.crs = geotiffCrs(this.geoKeys);
    this.pixelIsArea = isPixelArea(this.geoKeys);
  }

  requireBand(band: unknown, label = 'band '): number {
    return integerWithin(band, 1, this.bands, `${label}必须位于 1–${this.bands}。`);
  }

  /** A number as this raster would store it, for comparisons with its values: in 32 bits, 0.9 is below 0.9. */
  asStored(value: number): number {
    return isFloat32Image(this.image) ? Math.fround(value) : value;
  }

  /**
   * Reads bands from top to bottom, and decodes each tile or strip once. With `windows` only the tiles that they touch
   * are read, and the values outside them mean nothing.
   */
  async *rowBlocks(bands: number[], windows?: PixelWindow[]): AsyncGenerator<RowBlock> {
    const { width, height } = this;
    const [tileWidth, tileHeight] = [this.image.getTileWidth(), this.image.getTileHeight()];
    const noData = this.asStored(this.noData ?? Number.NaN);
    const reader = await createTileReader(this.image, this.source.stat.size);
    const step = reader.interleavedBands;
    const wantedColumns = this.tileColumnsByRow(windows ?? [[0, 0, width, height]]);
    const blockRows = clamp(Math.floor(BLOCK_PIXELS / width), 1, MAX_BLOCK_ROWS);
    const buffers = bands.map(() => new Float64Array(blockRows * width));
    const decoded = new Map<number, ArrayLike<number>>();

    for (let top = 0; top < height; top += blockRows) {
      throwIfStopped(this.signal);
      const bottom = Math.min(height, top + blockRows);
      let isWanted = false;
      for (let tileRow = Math.floor(top / tileHeight); tileRow * tileHeight < bottom; tileRow++) {
        const tileTop = tileRow * tileHeight;
        if (tileTop >= top) decoded.clear();
        for (const tileColumn of wantedColumns.get(tileRow) ?? []) {
          isWanted = true;
          const left = tileColumn * tileWidth;
          const columns = Math.min(tileWidth, width - left);
          for (const [index, band] of bands.entries()) {
            const [plane, offset] = step === 1 ? [band - 1, 0] : [0, band - 1];
            const key = tileColumn * this.bands + plane;
            const samples = decoded.get(key) ?? (await reader.read(tileColumn, tileRow, plane));
            decoded.set(key, samples);
            for (let row = Math.max(top, tileTop); row < Math.min(bottom, tileTop + tileHeight); row++) {
              const start = (row - top) * width + left;
              copyRun(
                samples,
                (row - tileTop) * tileWidth * step + offset,
                step,
                buffers[index]!,
                start,
                start + columns,
                noData,
              );
            }
          }
        }
      }
      if (!isWanted) continue;
      const values = buffers.map((buffer) => buffer.subarray(0, (bottom - top) * width));
      yield { top, bottom, firstPixel: top * width, values };
    }
  }

  /** Hands every block of one band to `visit`. */
  async scanBand(band: number, visit: (values: Float64Array, firstPixel: number) => void): Promise<void> {
    for await (const { values, firstPixel } of this.rowBlocks([band])) visit(values[0]!, firstPixel);
  }

  async readBand(band: number): Promise<Float64Array> {
    const whole = new Float64Array(this.pixels);
    await this.scanBand(band, (values, firstPixel) => whole.set(values, firstPixel));
    return whole;
  }

  private tileColumnsByRow(windows: PixelWindow[]): Map<number, Set<number>> {
    const [tileWidth, tileHeight] = [this.image.getTileWidth(), this.image.getTileHeight()];
    const columnsByRow = new Map<number, Set<number>>();
    for (const [left, top, right, bottom] of windows.filter((window) => windowPixels(window) > 0)) {
      for (let row = Math.floor(top / tileHeight); row * tileHeight < bottom; row++) {
        const columns = columnsByRow.get(row) ?? new Set();
        columnsByRow.set(row, columns);
        for (let column = Math.floor(left / tileWidth); column * tileWidth < right; column++) columns.add(column);
      }
    }
    return columnsByRow;
  }
}

/** The raster's description stays usable after `work`; its values can be read only inside. */
export async function withRaster<Result>(
  source: RasterSource,
  signal: StopSignal | undefined,
  work: (raster: Raster) => Result | Promise<Result>,
): Promise<Result> {
  throwIfStopped(signal);
  const { globals } = await import('geotiff');
  return withTiffImage(source.target, (image, images) =>
    work(new Raster(source, images, image, globals.geoKeyNames, signal)),
  );
}

// Writes the one kind of GeoTIFF that the operations produce: one uncompressed Float32 band on the grid of a source.

import { isFiniteNumber } from '../../../contracts/values.ts';
import { GEO_ASCII_PARAMS_TAG, GEO_DOUBLE_PARAMS_TAG, GEO_KEY_DIRECTORY_TAG, type GeoKeyEntry } from './geo-keys.ts';
import type { TiffDirectory } from './tiff-decoders.ts';

export const DEFAULT_OUTPUT_NO_DATA = -9999;

const FIRST_VERTICAL_GEO_KEY = 4096;
const STRIP_BYTES = 65_536;
const FILE_HEADER_BYTES = 8;
const ENTRY_BYTES = 12;
const INLINE_VALUE_BYTES = 4;

const FIELD_TYPES = {
  ascii: { code: 2, Values: Uint8Array },
  short: { code: 3, Values: Uint16Array },
  long: { code: 4, Values: Uint32Array },
  double: { code: 12, Values: Float64Array },
};

type Tag = [id: number, type: keyof typeof FIELD_TYPES, values: ArrayLike<number>];

export interface SourceGrid {
  width: number;
  height: number;
  directory: Pick<TiffDirectory, 'ModelTransformation' | 'ModelPixelScale' | 'ModelTiepoint' | 'GeoKeyDirectory'>;
  geoKeyEntries: GeoKeyEntry[];
}

export interface Float32Tiff {
  /** The whole file. */
  bytes: Uint8Array;
  /** Its pixels, row by row: a view into `bytes`, at first all no-data. */
  values: Float32Array;
}

/** Beyond 3.4e38 the cells would hold an infinity that no reader takes for the no-data value. */
export function fitsFloat32(value: unknown): value is number {
  return isFiniteNumber(value) && Number.isFinite(Math.fround(value));
}

export function liesWithin(noData: number, minimum: number, maximum: number): boolean {
  return Math.fround(noData) >= minimum && Math.fround(noData) <= maximum;
}

/** A no-data value that the result itself can take would make real cells vanish. */
export function outputNoDataOutside(value: unknown, minimum: number, maximum: number): number {
  return fitsFloat32(value) && !liesWithin(value, minimum, maximum) ? value : DEFAULT_OUTPUT_NO_DATA;
}

/** All horizontal keys, so that the unit and a custom projection survive. The values are no heights any more. */
function geoKeyTags({ directory, geoKeyEntries }: SourceGrid): Tag[] {
  const entries = geoKeyEntries.filter(({ id }) => id < FIRST_VERTICAL_GEO_KEY);
  if (entries.length === 0) return [];
  const keys = [1, 1, directory.GeoKeyDirectory?.[2] ?? 0, entries.length];
  const shorts: number[] = [];
  const doubles: number[] = [];
  let texts = '';
  for (const { id, location, value } of entries) {
    if (typeof value === 'string') {
      keys.push(id, GEO_ASCII_PARAMS_TAG, Buffer.byteLength(value) + 1, Buffer.byteLength(texts));
      texts += `${value}|`;
    } else if (location === GEO_DOUBLE_PARAMS_TAG) {
      keys.push(id, location, [value].flat().length, doubles.length);
      doubles.push(...[value].flat());
    } else if (typeof value === 'number') {
      keys.push(id, 0, 1, value);
    } else {
      keys.push(id, GEO_KEY_DIRECTORY_TAG, value.length, (entries.length + 1) * 4 + shorts.length);
      shorts.push(...value);
    }
  }
  return [
    [GEO_KEY_DIRECTORY_TAG, 'short', [...keys, ...shorts]],
    [GEO_DOUBLE_PARAMS_TAG, 'double', doubles],
    [GEO_ASCII_PARAMS_TAG, 'ascii', Buffer.from(texts && `${texts}\0`)],
  ];
}

function copiedGeoTiffMetadata(grid: SourceGrid, noData: number): Tag[] {
  const { ModelTransformation, ModelPixelScale = [], ModelTiepoint = [] } = grid.directory;
  const placement: Tag[] = ModelTransformation
    ? [[34264, 'double', ModelTransformation]]
    : [
        [33550, 'double', ModelPixelScale],
        [33922, 'double', ModelTiepoint],
      ];
  const noDataTag: Tag = [42113, 'ascii', Buffer.from(`${noData}\0`)];
  return [...placement, ...geoKeyTags(grid), noDataTag].filter(([, , values]) => values.length > 0);
}

function imageTags({ width, height }: SourceGrid, pixelsStart: number): Tag[] {
  const rowBytes = width * Float32Array.BYTES_PER_ELEMENT;
  const stripRows = Math.max(1, Math.min(height, Math.floor(STRIP_BYTES / rowBytes)));
  const firstRows = Array.from({ length: Math.ceil(height / stripRows) }, (_, strip) => strip * stripRows);
  return [
    [256, 'long', [width]],
    [257, 'long', [height]],
    [258, 'short', [32]], // BitsPerSample
    [259, 'short', [1]], // Compression: none
    [262, 'short', [1]], // PhotometricInterpretation: BlackIsZero
    [273, 'long', firstRows.map((row) => pixelsStart + row * rowBytes)], // StripOffsets
    [277, 'short', [1]], // SamplesPerPixel
    [278, 'long', [stripRows]],
    [279, 'long', firstRows.map((row) => Math.min(stripRows, height - row) * rowBytes)], // StripByteCounts
    [284, 'short', [1]], // PlanarConfiguration: chunky
    [339, 'short', [3]], // SampleFormat: IEEE floating point
  ];
}

/** The little-endian header, the directory and its longer values; a multiple of eight bytes. */
function encodeDirectory(tags: Tag[]): Buffer {
  const aligned = (bytes: number) => Math.ceil(bytes / 8) * 8;
  const head = Buffer.alloc(aligned(FILE_HEADER_BYTES + 2 + tags.length * ENTRY_BYTES + 4));
  head.write('II*\0');
  head.writeUInt32LE(FILE_HEADER_BYTES, 4);
  head.writeUInt16LE(tags.length, FILE_HEADER_BYTES);
  const pieces = [head];
  let end = head.length;
  tags.forEach(([id, type, values], index) => {
    const entry = head.subarray(FILE_HEADER_BYTES + 2 + index * ENTRY_BYTES);
    const { code, Values } = FIELD_TYPES[type];
    const encoded = Buffer.from(new Values(Array.from(values)).buffer);
    entry.writeUInt16LE(id, 0);
    entry.writeUInt16LE(code, 2);
    entry.writeUInt32LE(values.length, 4);
    if (encoded.length <= INLINE_VALUE_BYTES) return entry.set(encoded, 8);
    entry.writeUInt32LE(end, 8);
    pieces.push(Buffer.concat([encoded], aligned(encoded.length)));
    end += aligned(encoded.length);
  });
  return Buffer.concat(pieces);
}

export function createFloat32Tiff(grid: SourceGrid, noData: number): Float32Tiff {
  const metadata = copiedGeoTiffMetadata(grid, noData);
  const directoryFor = (pixelsStart: number) => encodeDirectory([...imageTags(grid, pixelsStart), ...metadata]);
  // The strips' offsets depend on the directory's length, but not the other way round.
  const directory = directoryFor(directoryFor(0).length);
  const pixels = grid.width * grid.height;
  const bytes = new Uint8Array(directory.length + pixels * Float32Array.BYTES_PER_ELEMENT);
  bytes.set(directory);
  return { bytes, values: new Float32Array(bytes.buffer, directory.length, pixels).fill(noData) };
}

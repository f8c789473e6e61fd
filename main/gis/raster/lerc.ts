// LERC keeps missing pixels in a mask. The GeoTIFF reader drops that mask, and every NaN would be counted as 0.

import lerc from 'lerc';

const SIGNATURE = 'Lerc2 ';
const [VERSION_WITH_CHECKSUM, VERSION_WITH_DIMENSIONS] = [3, 4];

/** The first blob of a block, unless it claims more values than the block has room for. */
function checkedBlob(block: Uint8Array, maximumValues: number): ArrayBuffer {
  const header = Buffer.from(block.buffer, block.byteOffset, block.byteLength);
  const invalid = () => new Error('GeoTIFF 的 LERC 数据块无效。');
  if (header.toString('latin1', 0, SIGNATURE.length) !== SIGNATURE) throw invalid();
  let at = SIGNATURE.length;
  const next = () => header.readUInt32LE((at += 4) - 4);
  const version = next();
  if (version >= VERSION_WITH_CHECKSUM) next();
  const values = next() * next() * (version >= VERSION_WITH_DIMENSIONS ? next() : 1);
  const [_validPixels, _microBlockSize, blobBytes] = [next(), next(), next()];
  if (values === 0 || values > maximumValues) throw invalid();
  return new Uint8Array(block.subarray(0, blobBytes)).buffer;
}

export function decodeLerc(block: Uint8Array, maximumBytes: number): Uint8Array {
  const blob = checkedBlob(block, maximumBytes);
  const { pixels, dimCount, mask } = lerc.decode(blob, { returnPixelInterleavedDims: true });
  const [samples] = pixels;
  for (let pixel = mask?.indexOf(0) ?? -1; mask && pixel >= 0; pixel = mask.indexOf(0, pixel + 1)) {
    samples.fill(Number.NaN, pixel * dimCount, (pixel + 1) * dimCount);
  }
  return new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
}

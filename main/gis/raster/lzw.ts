// TIFF's LZW, the usual compression of desktop GIS exports. The reader's own decoder builds an array for each code.

const CLEAR = 256;
const END = 257;
const FIRST_FREE_CODE = 258;
const MIN_CODE_BITS = 9;
const MAX_CODE_BITS = 12;
const TABLE_SIZE = 1 << MAX_CODE_BITS;

/** Unfolds at most `maximumBytes`. Each table entry is a stretch of the output that has been written already. */
export function decodeLzw(input: Uint8Array, maximumBytes: number): Uint8Array {
  const output = new Uint8Array(maximumBytes);
  const starts = new Uint32Array(TABLE_SIZE);
  const lengths = new Uint16Array(TABLE_SIZE);
  let written = 0;
  let read = 0;
  let pending = 0;
  let pendingBits = 0;
  let codeBits = MIN_CODE_BITS;
  let nextCode = FIRST_FREE_CODE;
  let previousLength = 0;

  while (written < maximumBytes) {
    for (; pendingBits < codeBits && read < input.length; pendingBits += 8) pending = (pending << 8) | input[read++]!;
    if (pendingBits < codeBits) break;
    pendingBits -= codeBits;
    const code = (pending >>> pendingBits) & ((1 << codeBits) - 1);
    if (code === END) break;
    if (code === CLEAR) {
      codeBits = MIN_CODE_BITS;
      nextCode = FIRST_FREE_CODE;
      previousLength = 0;
      continue;
    }
    // The new entry is the previous string and the first byte of this one, which follows it in the output.
    if (previousLength > 0 && nextCode < TABLE_SIZE) {
      starts[nextCode] = written - previousLength;
      lengths[nextCode++] = previousLength + 1;
      if (nextCode + 1 >= 1 << codeBits && codeBits < MAX_CODE_BITS) codeBits++;
    }
    if (code < CLEAR) {
      output[written++] = code;
      previousLength = 1;
      continue;
    }
    if (code >= nextCode) throw new Error('GeoTIFF 的 LZW 数据已损坏。');
    previousLength = lengths[code]!;
    const end = Math.min(maximumBytes, written + previousLength);
    for (let from = starts[code]!; written < end; ) output[written++] = output[from++]!;
  }
  return output.subarray(0, written);
}

declare module 'lerc' {
  interface PixelBlock {
    pixels: [(Uint8Array | Int16Array | Int32Array | Float32Array | Float64Array) & { buffer: ArrayBuffer }];
    /** Values per pixel. */
    dimCount: number;
    /** Zero for a pixel without a value. */
    mask?: Uint8Array | null;
  }
  const library: { decode(blob: ArrayBuffer, options: { returnPixelInterleavedDims: boolean }): PixelBlock };
  export default library;
}

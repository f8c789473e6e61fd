import { workerCaller } from '../../base/worker-call.ts';
import type { PdfRenderLimits } from './page-painter.ts';
import type { RasterFunctions } from './raster.worker.ts';
import workerFile from './raster.worker.ts?entry';

export type { PdfRenderLimits };

export interface RenderedPdf {
  /** The page count of the whole document. */
  pages: number;
  /** Its first pages as PNG. */
  rendered: Buffer[];
}

export const callRasterWorker = workerCaller<RasterFunctions>(workerFile);

/** Draws the first pages of a PDF for a model that reads images. */
export async function renderPdfPages(
  bytes: Uint8Array,
  { maxRenderedPdfPages, maxRenderDimension, maxRenderPixels }: PdfRenderLimits,
  signal?: AbortSignal,
): Promise<RenderedPdf> {
  const limits = { maxRenderedPdfPages, maxRenderDimension, maxRenderPixels };
  const { pages, rendered } = await callRasterWorker('drawFirstPages', { bytes, limits }, signal);
  return { pages, rendered: rendered.map((png) => Buffer.from(png.buffer, png.byteOffset, png.byteLength)) };
}

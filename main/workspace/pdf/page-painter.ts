/*
 * Draws PDF pages on white canvases within limits of scale, side length and total pixels. A
 * painter is made once per document, because its closure holds the pixel sum that the pages share.
 * The first pages are drawn one after another and encoded as PNG while the document is open.
 */
import { type Canvas, createCanvas } from '@napi-rs/canvas';
import type { PDFPageProxy } from 'pdfjs-dist';
import { withPdf } from './pdf-document.ts';

export interface PdfRenderLimits {
  maxRenderedPdfPages: number;
  /** The longest side of a page, in pixels. */
  maxRenderDimension: number;
  /** Summed over all pages. */
  maxRenderPixels: number;
}

const MAX_VISION_SCALE = 2;
const WHITE = '#ffffff';

export function whiteCanvas(width: number, height: number): Canvas {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = WHITE;
  context.fillRect(0, 0, width, height);
  return canvas;
}

/** Draws the pages of one document, and refuses the page that would exceed their common budget of pixels. */
export function pagePainter(limits: { scale: number; maxDimension: number; maxPixels: number; refusal: string }) {
  let pixels = 0;
  return async function paint(page: PDFPageProxy): Promise<Canvas> {
    const points = page.getViewport({ scale: 1 });
    // The tightest limit wins: a page of 600 × 800 points with scale 2 and a longest side of 1200
    // gets min(2, 2, 1.5) = 1.5, so 900 × 1200 pixels.
    const scale = Math.min(limits.scale, limits.maxDimension / points.width, limits.maxDimension / points.height);
    const viewport = page.getViewport({ scale });
    const width = Math.max(1, Math.floor(viewport.width));
    const height = Math.max(1, Math.floor(viewport.height));
    // Counted before the canvas exists, so a page over the budget costs no memory. The sum is not
    // taken back after a refusal, so later calls of this painter fail too.
    pixels += width * height;
    if (pixels > limits.maxPixels) throw new Error(limits.refusal);
    const canvas = whiteCanvas(width, height);
    // The library's types know only the browser's canvas.
    await page.render({ canvas: canvas as never, viewport, background: WHITE }).promise;
    return canvas;
  };
}

export function drawFirstPages({ bytes, limits }: { bytes: Uint8Array; limits: PdfRenderLimits }) {
  const paint = pagePainter({
    scale: MAX_VISION_SCALE,
    maxDimension: limits.maxRenderDimension,
    maxPixels: limits.maxRenderPixels,
    refusal: 'PDF 页面渲染像素超过当前视觉质量上限。',
  });
  return withPdf(bytes, async (pdf) => {
    const rendered: Uint8Array[] = [];
    for (let number = 1; number <= Math.min(pdf.numPages, limits.maxRenderedPdfPages); number++) {
      const page = await pdf.getPage(number);
      rendered.push((await paint(page)).encodeSync('png'));
      page.cleanup();
    }
    // The full page count is returned, even when fewer pages were drawn.
    return { pages: pdf.numPages, rendered };
  });
}

// Images are only counted. The library decodes every image of a page whose operations are listed, which would be nearly
// all the time of reading a scan. So it is told to leave large ones out, and its notices of doing so are counted.

import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { loadPdfLibrary, withPdf } from './pdf-document.ts';

/** Far above the glyphs of a bitmap font, which the text needs. */
const MAX_DECODED_PIXELS = 250_000;
const LEFT_OUT_NOTICE = 'Image exceeded maximum allowed size';

const IMAGE_OPERATIONS = [
  'paintImageXObject',
  'paintInlineImageXObject',
  'paintImageMaskXObject',
  'paintImageMaskXObjectGroup',
  'paintInlineImageXObjectGroup',
  'paintImageXObjectRepeat',
  'paintImageMaskXObjectRepeat',
] as const;

let imagesLeftOut = 0;

/** Opens a PDF whose images can be counted. It takes over the warnings of its thread, which reads only this file. */
export async function withImagesLeftOut<T>(bytes: Uint8Array, work: (pdf: PDFDocumentProxy) => Promise<T>): Promise<T> {
  const { VerbosityLevel } = await loadPdfLibrary();
  const { warn } = console;
  console.warn = (notice: unknown) => {
    if (String(notice).includes(LEFT_OUT_NOTICE)) imagesLeftOut++;
  };
  try {
    return await withPdf(bytes, work, { maxImageSize: MAX_DECODED_PIXELS, verbosity: VerbosityLevel.WARNINGS });
  } finally {
    console.warn = warn;
  }
}

/** One page at a time: a notice does not name its page. */
export async function countImageOperations(page: PDFPageProxy): Promise<number> {
  const leftOutBefore = imagesLeftOut;
  const [{ OPS }, { fnArray }] = await Promise.all([loadPdfLibrary(), page.getOperatorList()]);
  const painting = new Set<number>(IMAGE_OPERATIONS.map((name) => OPS[name]));
  return fnArray.filter((operation) => painting.has(operation)).length + imagesLeftOut - leftOutBefore;
}

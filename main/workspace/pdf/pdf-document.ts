import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { withoutRadicals } from './radicals.ts';

export interface PdfTextItem {
  str: string;
  /** The text matrix: element 3 is the vertical scale, 4 and 5 are x and y. */
  transform: number[];
  width?: number;
  height?: number;
  hasEOL?: boolean;
}

const libraryFolder = () => dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

let library: Promise<typeof import('pdfjs-dist/legacy/build/pdf.mjs')> | undefined;

export const loadPdfLibrary = () => (library ??= importPdfLibrary());

/**
 * Each half of the library replaces `push` and the JSON functions with slow scripts, for corner cases that it never
 * meets. Both are loaded here, so that the thread gets the engine's own back.
 */
async function importPdfLibrary() {
  const [arrays, json] = [Object.getOwnPropertyDescriptors(Array.prototype), Object.getOwnPropertyDescriptors(JSON)];
  const [pdf] = await Promise.all([
    import('pdfjs-dist/legacy/build/pdf.mjs'),
    import(pathToFileURL(join(libraryFolder(), 'legacy/build/pdf.worker.mjs')).href),
  ]);
  Object.defineProperty(Array.prototype, 'push', arrays.push);
  Object.defineProperties(JSON, json);
  return pdf;
}

/** Opens a PDF for the time of `work`, which takes over the bytes. Fonts and decoders come from the library's folder. */
export async function withPdf<T>(
  bytes: Uint8Array,
  work: (pdf: PDFDocumentProxy) => Promise<T>,
  options: { maxImageSize?: number; verbosity?: number } = {},
): Promise<T> {
  const { getDocument, VerbosityLevel } = await loadPdfLibrary();
  const folder = libraryFolder();
  const loading = getDocument({
    // The library refuses a Buffer.
    data: new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength),
    standardFontDataUrl: `${folder}/standard_fonts/`,
    cMapUrl: `${folder}/cmaps/`,
    cMapPacked: true,
    wasmUrl: `${folder}/wasm/`,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
    ...options,
  });
  try {
    return await work(await loading.promise);
  } finally {
    // The result stands even when the library cannot tidy up: its thread is about to end.
    await loading.destroy().catch(() => undefined);
  }
}

export async function pageTextItems(page: PDFPageProxy): Promise<PdfTextItem[]> {
  const { items } = await page.getTextContent();
  return items.filter((item) => 'str' in item).map((item) => ({ ...item, str: withoutRadicals(item.str) }));
}

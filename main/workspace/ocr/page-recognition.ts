// The part of a recognition that runs in the worker: from the bytes of a file to the text of its pages.

import type { Canvas } from '@napi-rs/canvas';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import type { Block } from 'tesseract.js';
import { isFiniteNumber } from '../../../contracts/values.ts';
import type { ItemRange } from '../../../contracts/workspace.ts';
import { decodeImage } from '../../base/decode-image.ts';
import { rangeWithin } from '../documents/reading.ts';
import { pagePainter, whiteCanvas } from '../pdf/page-painter.ts';
import { type PdfTextItem, pageTextItems, withPdf } from '../pdf/pdf-document.ts';
import { OcrEngine } from './engine.ts';
import { preprocessCanvas } from './preprocess.ts';
import type { OcrLine, OcrPage, OcrSettings, RecognizedPages } from './records.ts';

const MAX_PAGES = 20;
/**
 * Meant for the painted pages of one call together, not for each page.
 */
const MAX_TOTAL_PIXELS = 120_000_000;
const MAX_DIMENSION = 8_000;
/**
 * A shorter text layer, perhaps only a page number, does not count, and the page is recognized as
 * a scan.
 */
const MIN_TEXT_LAYER_CHARS = 20;
/**
 * PDF sizes are in points: 200 DPI means painting at a scale of 200 / 72, about 2.78.
 */
const POINTS_PER_INCH = 72;
/** An image is taken to have this resolution, and is enlarged to the one asked for. */
const IMAGE_DPI = 144;

export interface RecognitionJob {
  bytes: Uint8Array;
  format: 'pdf' | 'image';
  range: Partial<ItemRange>;
  forceOcr: boolean;
  settings: OcrSettings;
  dataRoot: string;
}

/**
 * The caller passes in the start time, so that the duration includes decoding or painting.
 */
type RunOcr = (canvas: Canvas, pageNumber: number, startedMs: number) => Promise<OcrPage>;

/**
 * One engine serves all the pages of a job. `runOcr` closes over it, so the image and PDF branches
 * differ only in how they come by a canvas.
 */
export async function recognizePages(job: RecognitionJob): Promise<RecognizedPages> {
  const engine = new OcrEngine(job.dataRoot, job.settings);
  const runOcr: RunOcr = async (canvas, pageNumber, startedMs) => {
    // Changes the canvas in place and so has to come before the encoding.
    preprocessCanvas(canvas, job.settings.preprocess);
    const recognized = await engine.recognize(canvas.encodeSync('png'));
    const text = cleanText(recognized.text ?? '');
    return {
      pageNumber,
      method: 'ocr',
      width: canvas.width,
      height: canvas.height,
      ...withConfidence(recognized.confidence),
      characters: text.length,
      lines: flattenLines(recognized.blocks ?? []),
      text,
      durationMs: Date.now() - startedMs,
    };
  };
  try {
    // The `await` in both branches matters: without it `finally` would terminate the engine while
    // pages are still being read.
    if (job.format === 'image') return await recognizeImage(job, runOcr);
    return await withPdf(job.bytes, (pdf) => recognizePdf(pdf, job, runOcr));
  } finally {
    await engine.terminate();
  }
}

async function recognizeImage({ bytes, range, settings }: RecognitionJob, runOcr: RunOcr): Promise<RecognizedPages> {
  // A bound that is missing or 0 counts as 1.
  if ((range.start || 1) !== 1 || (range.end || 1) !== 1) throw new Error('图片 OCR 的页码只能是 1。');
  const startedMs = Date.now();
  // A view of the same memory, not a copy. Offset and length are needed because the array may
  // cover only part of its buffer.
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // The decoder takes a PNG that was cut short without complaint, and half a page would pass for the whole.
  if (file.toString('latin1', 1, 4) === 'PNG' && !file.includes('IEND')) throw new Error('图片文件不完整，无法识别。');
  const image = await decodeImage(file);
  // The tightest limit wins and keeps the proportions: at 300 DPI an image of 1000 × 5000 would
  // grow by 2.08, but the longest side allows 1.6, which gives 1600 × 8000.
  const scale = Math.min(settings.dpi / IMAGE_DPI, MAX_DIMENSION / image.width, MAX_DIMENSION / image.height);
  // At least one pixel, as a very narrow image could otherwise round to a side of 0.
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  const canvas = whiteCanvas(scaled(image.width), scaled(image.height));
  const context = canvas.getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return { totalPages: 1, selectedPages: { start: 1, end: 1 }, pages: [await runOcr(canvas, 1, startedMs)] };
}

async function recognizePdf(pdf: PDFDocumentProxy, job: RecognitionJob, runOcr: RunOcr): Promise<RecognizedPages> {
  const range = rangeWithin(pdf.numPages, job.range);
  if (!range) throw new Error(`OCR 页码必须位于 1–${pdf.numPages}，且结束页不小于起始页。`);
  // Both ends are included: 1–20 differs by 19 and passes, 1–21 differs by 20 and is refused.
  if (range.end - range.start >= MAX_PAGES) throw new Error(`单次 OCR 最多处理 ${MAX_PAGES} 页，请分段读取。`);
  // Created once, outside the loop, because the pixel limit is about the sum over the selected
  // pages.
  const paint = pagePainter({
    scale: job.settings.dpi / POINTS_PER_INCH,
    maxDimension: MAX_DIMENSION,
    maxPixels: MAX_TOTAL_PIXELS,
    refusal: '所选 PDF 页面的累计渲染像素超过安全上限，请降低 DPI 或缩小页码范围。',
  });
  const pages: OcrPage[] = [];
  for (let number = range.start; number <= range.end; number++) {
    const startedMs = Date.now();
    const page = await pdf.getPage(number);
    // Forced recognition leaves the text empty, which is below the minimum and so leads to the
    // engine.
    const text = job.forceOcr ? '' : textContent(await pageTextItems(page));
    // Pages go one at a time. A text-layer page gives its size in points, a recognized one in
    // pixels of its canvas.
    pages.push(
      text.length >= MIN_TEXT_LAYER_CHARS
        ? textLayerPage(number, page.getViewport({ scale: 1 }), text, startedMs)
        : await runOcr(await paint(page), number, startedMs),
    );
    // Lets PDF.js release the page's resources before the next page is opened.
    page.cleanup();
  }
  return { totalPages: pdf.numPages, selectedPages: range, pages };
}

/**
 * Carries no confidence and no line boxes, since nothing was recognized.
 */
function textLayerPage(
  pageNumber: number,
  size: { width: number; height: number },
  text: string,
  startedMs: number,
): OcrPage {
  return {
    pageNumber,
    method: 'embedded-text',
    width: Math.round(size.width),
    height: Math.round(size.height),
    characters: text.length,
    lines: text.split(/\r?\n/).flatMap((line) => (line ? { text: line } : [])),
    text,
    durationMs: Date.now() - startedMs,
  };
}

/**
 * Han characters, CJK punctuation and full-width forms. Without the `g` flag `test` keeps no
 * position between calls.
 */
const CHINESE = /[\p{Script=Han}\u3000-\u303f\uff00-\uffef]/u;

/** Browsers print Chinese in runs of a character or two; a real gap between them comes as an item of its own. */
function needsBlank(before: string, after: string): boolean {
  // Two Chinese neighbours are joined directly; 麦 followed by N gets a blank. Nothing is put at
  // the start of the text or of a line.
  return before !== '' && before !== '\n' && !(CHINESE.test(before) && CHINESE.test(after));
}

function textContent(items: PdfTextItem[]): string {
  let text = '';
  for (const { str, hasEOL } of items) {
    if (str) text += needsBlank(text.slice(-1), str.charAt(0)) ? ` ${str}` : str;
    // Outside the check on `str`, because an empty item may still end a line.
    if (hasEOL) text += '\n';
  }
  return cleanText(text);
}

/** Gentler than the document reader's clean-up: runs of blanks may be the columns of a table. */
function cleanText(text: string): string {
  // Trailing blanks go first, so that lines of nothing but blanks count as empty in the next step,
  // which leaves at most three line breaks in a row. The lookbehind lets a match begin only at the
  // start of a run, which spares long runs repeated scans.
  return text
    .replaceAll('\0', '')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{4,}/g, '\n\n\n')
    .trim();
}

/**
 * Leaves the field out altogether when the engine gives no finite number.
 */
function withConfidence(confidence: unknown): { confidence?: number } {
  return isFiniteNumber(confidence) ? { confidence } : {};
}

/**
 * Keeps the engine's order but drops blocks and paragraphs. Boxes refer to the canvas as it was
 * recognized, after any scaling; lines left empty by the clean-up disappear.
 */
function flattenLines(blocks: Block[]): OcrLine[] {
  return blocks
    .flatMap((block) => block.paragraphs.flatMap((paragraph) => paragraph.lines))
    .map(({ text, confidence, bbox }) => ({ text: cleanText(text), ...withConfidence(confidence), bbox }))
    .filter((line) => line.text);
}

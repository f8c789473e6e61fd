import type { ItemRange, WorkspaceWriteResult } from '../../../contracts/workspace.ts';

export const OCR_LANGUAGES = ['zh', 'en', 'zh-en'] as const;
export const OCR_PREPROCESSING = ['none', 'grayscale', 'high-contrast'] as const;
export const OCR_PAGE_SEGMENTATIONS = ['auto', 'single-column', 'sparse'] as const;

export interface OcrSettings {
  language: (typeof OCR_LANGUAGES)[number];
  dpi: number;
  preprocess: (typeof OCR_PREPROCESSING)[number];
  pageSegmentation: (typeof OCR_PAGE_SEGMENTATIONS)[number];
}

/** A setting that is none of the known values falls back to its default. */
export interface OcrRequest {
  inputPath: string;
  /** The Markdown transcript. */
  outputPath: string;
  /** The JSON audit record. */
  auditPath: string;
  language?: string;
  startPage?: number;
  endPage?: number;
  dpi?: number;
  preprocess?: string;
  pageSegmentation?: string;
  /** Also recognise the pages of a PDF that carry text of their own. */
  forceOcr?: boolean;
}

export interface OcrLine {
  text: string;
  confidence?: number;
  /** Left, top, right and bottom, in pixels of the recognised image. */
  bbox?: { x0: number; y0: number; x1: number; y1: number };
}

export interface OcrPage {
  pageNumber: number;
  method: 'ocr' | 'embedded-text';
  /** In pixels for a recognised page, in points for a text layer. */
  width: number;
  height: number;
  /** From 0 to 100. */
  confidence?: number;
  characters: number;
  lines: OcrLine[];
  text: string;
  durationMs: number;
}

export interface RecognizedPages {
  totalPages: number;
  selectedPages: ItemRange;
  pages: OcrPage[];
}

export interface OcrFindings extends RecognizedPages {
  source: { path: string; bytes: number; sha256: string; format: 'pdf' | 'image' };
  engine: { name: string; version: string } & OcrSettings;
  ocrPages: number;
  embeddedTextPages: number;
  meanConfidence?: number;
  warnings: string[];
  limitations: string[];
}

export interface OcrFile extends WorkspaceWriteResult {
  content: string;
  kind: 'markdown' | 'audit';
}

export interface OcrResult extends OcrFindings {
  files: [transcript: OcrFile, audit: OcrFile];
}

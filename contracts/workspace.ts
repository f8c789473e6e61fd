// The project folder as pages and the agent see it. A `path` is relative to the folder, with "/" and "." for the
// folder itself, unless its comment says otherwise. Hashes are SHA-256 in lower-case hex.

import type { JsonObject } from './values.ts';

export interface WorkspaceInfo {
  name: string;
  /** Absolute, with links resolved. */
  path: string;
  itemCount: number;
  isGitRepository: boolean;
  writable: boolean;
}

/** A listing of a folder ends here; what lies beyond is found by searching. */
export const MAX_LISTED_ENTRIES = 1_000;

export interface WorkspaceEntry {
  name: string;
  path: string;
  type: 'directory' | 'file';
  /** Files only. */
  size?: number;
  modifiedAt: string;
  /** Files only. */
  extension?: string;
  /** Folders only. */
  hasChildren?: boolean;
  hidden: boolean;
}

/** Any encoding but plain UTF-8, under the name that Python has for it. */
export type TextEncoding = 'utf-8-sig' | 'utf-16' | 'gb18030' | 'cp1252';

export interface WorkspaceWriteResult {
  path: string;
  bytes: number;
}

export interface WorkspaceSearchHit {
  name: string;
  path: string;
  type: 'directory' | 'file';
  matchKind: 'name' | 'content';
  /** Content hits only: the first matching line, counted from 1. */
  line?: number;
  preview?: string;
}

export interface WorkspaceFileFacts {
  name: string;
  path: string;
  size: number;
  modifiedAt: string;
  extension: string;
}

export interface ImagePreview extends WorkspaceFileFacts {
  kind: 'image';
  /** An SVG is safe only as the source of an image, never as markup. */
  dataUrl: string;
  sha256: string;
}

export interface TextPreview extends WorkspaceFileFacts {
  kind: 'text';
  language: string;
  /** Absent for plain UTF-8 and for documents. */
  encoding?: TextEncoding;
  content: string;
  truncated: boolean;
  /** Absent for a plain file that was cut short. */
  sha256?: string;
  /** Office and PDF files only. */
  document?: DocumentFacts;
}

export interface BinaryPreview extends WorkspaceFileFacts {
  kind: 'binary';
  message: string;
}

export type WorkspacePreview = ImagePreview | TextPreview | BinaryPreview;

export interface WorkspaceChunk extends WorkspaceFileFacts {
  offset: number;
  bytesRead: number;
  /** Absent at the end of the file. */
  nextOffset?: number;
  eof: boolean;
  encoding?: TextEncoding;
  content: string;
  /** Of the chunk's raw bytes. */
  sha256: string;
}

export interface DocumentReadOptions {
  maxChars?: number;
  /** Pages, paragraphs, slides or a worksheet's rows, counted from 1 and inclusive. */
  start?: number;
  end?: number;
  includeNotes?: boolean;
  sheetNames?: string[];
}

export interface DocumentSource {
  /** Absolute. */
  path: string;
  bytes: number;
  modifiedAt: string;
  sha256: string;
}

export type ItemRange = { start: number; end: number };

export type DocxStructure = {
  paragraphs: number;
  extractedRange: ItemRange;
  headings: number;
  tables: number;
  tableRows: number;
  images: number;
  equations: number;
  pageBreaks: number;
  trackedInsertions: number;
  trackedDeletions: number;
  comments: number;
  headers: number;
  footers: number;
  embeddedObjects: number;
};

export interface SlideSummary {
  number: number;
  title: string;
  textBlocks: number;
  shapes: number;
  tables: number;
  charts: number;
  imageReferences: number;
  hasNotes: boolean;
}

export type PptxStructure = {
  slides: SlideSummary[];
  extractedRange: ItemRange;
  slideSize?: { widthEmu: number; heightEmu: number; widthInches: number; heightInches: number };
  mediaFiles: number;
  chartParts: number;
  embeddedObjects: number;
};

export interface SheetSummary {
  name: string;
  state: string;
  usedRange?: string;
  nonEmptyCells: number;
  formulaCells: number;
  maxRow: number;
  maxColumn: number;
  mergedRanges: string[];
  styleIndexes: number[];
  tableReferences: number;
  drawingReferences: number;
}

export type XlsxStructure = {
  sheets: SheetSummary[];
  selectedSheets: string[];
  sharedStrings: number;
  definedNames: number;
  externalLinks: number;
  macros: boolean;
  tableParts: number;
  chartParts: number;
  pivotTables: number;
  mediaFiles: number;
};

export interface PdfPageSummary {
  pageNumber: number;
  label?: string;
  widthPoints: number;
  heightPoints: number;
  rotation: number;
  characters: number;
  annotationTypes: Record<string, number>;
  imageOperations?: number;
}

export type PdfStructure = {
  pages: PdfPageSummary[];
  extractedRange: ItemRange;
  outline: { title: string; depth: number }[];
  attachments: string[];
  metadata: { info: JsonObject; xmp?: JsonObject };
};

interface DocumentStructures {
  pdf: PdfStructure;
  docx: DocxStructure;
  pptx: PptxStructure;
  xlsx: XlsxStructure;
}
export type DocumentFormat = keyof DocumentStructures;

export interface DocumentReadResultOf<Format extends DocumentFormat> {
  format: Format;
  source: DocumentSource;
  title?: string;
  /** Of the whole document, whatever range was read. */
  itemCount: number;
  itemLabel: '页' | '段落' | '幻灯片' | '工作表';
  text: string;
  truncated: boolean;
  structure: DocumentStructures[Format];
  warnings: string[];
  limitations: string[];
}

export type DocumentReadResult = { [Format in DocumentFormat]: DocumentReadResultOf<Format> }[DocumentFormat];
export type DocumentFacts = Omit<DocumentReadResult, 'source' | 'text' | 'truncated'>;

export interface OcrLanguageData {
  code: 'chi_sim' | 'eng';
  label: string;
  available: boolean;
  bytes?: number;
  sha256?: string;
}

export interface OcrRuntimeSnapshot {
  available: boolean;
  engine: string;
  version: string;
  offline: true;
  pdfRenderer: string;
  /** Absolute. */
  dataRoot: string;
  languages: OcrLanguageData[];
  error?: string;
}

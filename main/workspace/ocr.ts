/*
 * Turns a scanned PDF or image from a workspace into a Markdown transcript and a JSON audit
 * record. `recognize` first settles what is cheap to check (language data, file type, report
 * paths, settings), then reads and hashes the source and hands its bytes to a raster worker.
 * Reports are written only once the whole result is back and within the size limit. The language
 * data is located once per service, and later calls share the outcome.
 */
import { join, resolve } from 'node:path';
import { fileExtension, supportedImageExtensions } from '../../contracts/file-types.ts';
import { clamp, oneOf } from '../../contracts/values.ts';
import type { OcrRuntimeSnapshot } from '../../contracts/workspace.ts';
import { MIB } from '../base/file-status.ts';
import { throwIfAborted } from '../base/time-limit.ts';
import { sha256OfBytes } from './files/content-hash.ts';
import { readWorkspaceBuffer, writeWorkspaceText } from './files/file-access.ts';
import { withForwardSlashes } from './files/written-path.ts';
import { buildSnapshot, hasLanguageFiles, installLanguageFiles } from './ocr/language-data.ts';
import {
  OCR_LANGUAGES,
  OCR_PAGE_SEGMENTATIONS,
  OCR_PREPROCESSING,
  type OcrFile,
  type OcrFindings,
  type OcrRequest,
  type OcrResult,
  type OcrSettings,
} from './ocr/records.ts';
import { auditRecord, markdownReport, summarizePages } from './ocr/reports.ts';
import { callRasterWorker } from './pdf/raster-calls.ts';

export type { OcrFile, OcrLine, OcrPage, OcrRequest, OcrResult } from './ocr/records.ts';
export { OCR_LANGUAGES, OCR_PAGE_SEGMENTATIONS, OCR_PREPROCESSING };

const MAX_SOURCE_BYTES = 64 * MIB;
/**
 * Summed over the pages by their `characters`, which are string lengths and not bytes.
 */
const MAX_OUTPUT_CHARACTERS = 2_000_000;
/**
 * An image is taken to have 144 DPI, so with this minimum the resolution alone never shrinks it.
 */
const [MIN_DPI, DEFAULT_DPI, MAX_DPI] = [144, 200, 300];

/** Offline recognition of scanned PDFs and images, in Simplified Chinese and English. */
export class DocumentOcr {
  readonly cacheRoot: string;
  /** Language data inside an installed package; without it the data is installed into the user-data folder. */
  readonly resourceRoot?: string;
  /**
   * Holds the promise and not its result: calls that arrive together share one installation
   * instead of copying to the same temporary file.
   */
  #runtime?: Promise<OcrRuntimeSnapshot>;

  constructor(cacheRoot: string, resourceRoot?: string) {
    this.cacheRoot = resolve(cacheRoot);
    // Left alone when absent or empty, as `resolve('')` would name the current directory.
    this.resourceRoot = resourceRoot && resolve(resourceRoot);
  }

  /**
   * Gets the copying and hashing done ahead of the first recognition. Incomplete data does not
   * reject here; it shows in the snapshot.
   */
  async initialize(): Promise<void> {
    await this.inspect();
  }

  /** The state of the language data as it was found at the start. */
  async inspect(): Promise<OcrRuntimeSnapshot> {
    this.#runtime ??= this.#locateLanguageData();
    // A copy for each caller, so that changes to it cannot reach the shared snapshot.
    return structuredClone(await this.#runtime);
  }

  /** Writes a transcript and an audit record into the workspace, untracked, and nothing when recognition fails. */
  async recognize(workspaceRoot: string, request: OcrRequest, signal?: AbortSignal): Promise<OcrResult> {
    const { available, error, engine, version, dataRoot } = await this.inspect();
    if (!available) throw new Error(error);
    throwIfAborted(signal);
    const format = inputFormat(request.inputPath);
    checkOutputPaths(workspaceRoot, request);
    const settings = settleSettings(request);
    const bytes = await readWorkspaceBuffer(workspaceRoot, request.inputPath, MAX_SOURCE_BYTES);
    const path = withForwardSlashes(request.inputPath);
    // The hash is taken from the very bytes that are recognized, not from a second read of the
    // file.
    const source = { path, bytes: bytes.length, sha256: await sha256OfBytes(bytes), format };

    const range = { start: request.startPage, end: request.endPage };
    const job = { bytes, format, range, forceOcr: request.forceOcr === true, settings, dataRoot };
    // An error thrown in `finally` replaces the outcome, so a stopped call ends as aborted whether
    // the worker failed or had just finished.
    const recognized = await callRasterWorker('recognizePages', job, signal).finally(() => throwIfAborted(signal));
    if (recognized.pages.reduce((sum, page) => sum + page.characters, 0) > MAX_OUTPUT_CHARACTERS) {
      throw new Error('识别正文超过 200 万字符，请缩小页码范围后分段处理。');
    }

    // The settled settings go into the reports: a request for 600 DPI is recorded as 300.
    const findings = { source, engine: { name: engine, version, ...settings }, ...summarizePages(recognized) };
    // `files` is added only to the result; the audit record is made from the findings without it.
    return { ...findings, files: await writeReports(workspaceRoot, request, findings) };
  }

  async #locateLanguageData(): Promise<OcrRuntimeSnapshot> {
    // Both languages must be there. If one file is missing or too small, the whole folder is
    // passed over.
    if (this.resourceRoot && (await hasLanguageFiles(this.resourceRoot))) return buildSnapshot(this.resourceRoot);
    // The copy is compared with the shipped files at every start: a damaged one may well have the right size.
    return installLanguageFiles(join(this.cacheRoot, 'ocr-data-v1'));
  }
}

/**
 * Goes by the extension alone; content that does not match it fails later, in the worker.
 */
function inputFormat(inputPath: string): OcrFindings['source']['format'] {
  const extension = fileExtension(inputPath);
  if (extension === '.pdf') return 'pdf';
  if (supportedImageExtensions.has(extension)) return 'image';
  throw new Error('OCR 支持 PDF、PNG、JPEG、WebP 和 BMP 文件。');
}

/**
 * Runs before the source is read, so a wrong extension costs no recognition. A report path that
 * leaves the workspace is refused only when it is written.
 */
function checkOutputPaths(workspaceRoot: string, { inputPath, outputPath, auditPath }: OcrRequest): void {
  if (fileExtension(outputPath) !== '.md') throw new Error('OCR 正文输出必须使用 .md 扩展名。');
  if (fileExtension(auditPath) !== '.json') throw new Error('OCR 审计输出必须使用 .json 扩展名。');
  const files = new Set([inputPath, outputPath, auditPath].map((path) => resolve(workspaceRoot, path).toLowerCase()));
  if (files.size < 3) throw new Error('OCR 输入、正文输出和审计输出必须是三个不同文件。');
}

/**
 * Corrects a resolution instead of refusing it: 100 becomes 144, 600 becomes 300, and a fraction
 * such as 150.5 gives 200.
 */
function settleSettings({ language, dpi = DEFAULT_DPI, preprocess, pageSegmentation }: OcrRequest): OcrSettings {
  return {
    language: oneOf(OCR_LANGUAGES, language, 'zh-en'),
    dpi: Number.isInteger(dpi) ? clamp(dpi, MIN_DPI, MAX_DPI) : DEFAULT_DPI,
    preprocess: oneOf(OCR_PREPROCESSING, preprocess, 'grayscale'),
    pageSegmentation: oneOf(OCR_PAGE_SEGMENTATIONS, pageSegmentation, 'auto'),
  };
}

async function writeReports(root: string, request: OcrRequest, findings: OcrFindings): Promise<OcrResult['files']> {
  const write = async (path: string, content: string, kind: OcrFile['kind']): Promise<OcrFile> => ({
    ...(await writeWorkspaceText(root, path, content)),
    content,
    kind,
  });
  // Both writes are under way from here on, neither waiting for the other.
  const writes = [
    write(request.outputPath, markdownReport(findings), 'markdown'),
    write(request.auditPath, auditRecord(findings), 'audit'),
  ] as const;
  // A write that is still under way when the other fails would land after the caller's rollback.
  await Promise.allSettled(writes);
  // `allSettled` never rejects, so this is where a failed write reaches the caller. The order
  // stays transcript, then audit record, whichever lands first.
  return Promise.all(writes);
}

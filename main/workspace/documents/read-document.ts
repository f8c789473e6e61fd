import { resolve } from 'node:path';
import { abortError } from '../../../contracts/errors.ts';
import { documentExtensions, fileExtension } from '../../../contracts/file-types.ts';
import type { DocumentReadOptions, DocumentReadResult } from '../../../contracts/workspace.ts';
import { workerCaller } from '../../base/worker-call.ts';
import type { DocumentFunctions } from './document.worker.ts';
import workerFile from './document.worker.ts?entry';

const LEGACY_EXTENSIONS = ['.doc', '.xls', '.ppt'];

/** Why a file of an old format can't be read and what to do; nothing for any other. */
export function legacyOfficeAdvice(extension: string): string | undefined {
  if (!LEGACY_EXTENSIONS.includes(extension)) return undefined;
  return '旧版二进制 Office 格式暂不直接解析；请先用 Office/WPS 另存为 DOCX、XLSX 或 PPTX。';
}

const callWorker = workerCaller<DocumentFunctions>(workerFile);

export function isProfessionalDocumentExtension(extension: string): boolean {
  return documentExtensions.has(extension.toLowerCase());
}

export function abortIfNeeded(signal?: AbortSignal): void {
  if (signal?.aborted) throw abortError('文档读取已停止。');
}

/**
 * Reads a PDF, DOCX, PPTX or XLSX file, whose path the caller has already confined or authorised. Nothing in the file
 * is run or followed. A stop ends the reading thread at once.
 */
export async function readProfessionalDocument(
  target: string,
  options: DocumentReadOptions = {},
  signal?: AbortSignal,
): Promise<DocumentReadResult> {
  abortIfNeeded(signal);
  const path = resolve(target);
  const extension = fileExtension(path);
  const advice = legacyOfficeAdvice(extension);
  if (advice) throw new Error(advice);
  if (!isProfessionalDocumentExtension(extension)) throw new Error('深度文档读取支持 PDF、DOCX、XLSX/XLSM 和 PPTX。 ');
  try {
    return await callWorker('readDocumentFile', { path, options }, signal);
  } catch (error) {
    abortIfNeeded(signal);
    throw error;
  }
}

/*
 * Gathers the OCR engine's state and the files in the results folder, newest first, or returns
 * fixed demo data without the desktop bridge.
 */
import type { OcrRuntimeSnapshot, WorkspaceEntry } from '../../../contracts/workspace.ts';
import { newestFirst } from '../../kit/kit.ts';

const RESULTS_FOLDER = 'ocr';

/** For a page without the desktop. */
const DEMO_RUNTIME: OcrRuntimeSnapshot = {
  available: true,
  engine: 'Tesseract.js',
  version: '7.0.0',
  offline: true,
  pdfRenderer: 'PDF.js',
  dataRoot: '随安装包提供',
  languages: [
    { code: 'chi_sim', label: '简体中文', available: true, bytes: 1_718_768 },
    { code: 'eng', label: 'English', available: true, bytes: 2_952_873 },
  ],
};

export async function checkOcr(taskId: string): Promise<{ runtime: OcrRuntimeSnapshot; results: WorkspaceEntry[] }> {
  const bridge = window.quillfen;
  if (!bridge) return { runtime: DEMO_RUNTIME, results: [] };
  // The folder exists only after the first recognition.
  const listing = bridge.listWorkspaceFiles(RESULTS_FOLDER, taskId).catch(() => []);
  // Both requests run side by side. A failed listing has already become an empty list, so only a
  // failing engine inspection rejects the whole check.
  const [runtime, entries] = await Promise.all([bridge.inspectOcrRuntime(), listing]);
  const files = entries.filter(({ type }) => type === 'file');
  // `sort` works in place, which is harmless here because `filter` has just made a new array.
  return { runtime, results: files.sort((a, b) => newestFirst(a.modifiedAt, b.modifiedAt)) };
}

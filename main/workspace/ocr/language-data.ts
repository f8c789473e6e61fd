// The engine's models for Simplified Chinese and English. They ship with the application; nothing is downloaded.

import { copyFile, mkdir, readFile, rename, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import { asRecord, asText, parseJson } from '../../../contracts/values.ts';
import type { OcrLanguageData, OcrRuntimeSnapshot } from '../../../contracts/workspace.ts';
import { sha256OfFile } from '../files/content-hash.ts';

/**
 * Serves as the snapshot's `error` and is thrown when the engine finds the files gone at its
 * start.
 */
export const INCOMPLETE_DATA_MESSAGE = '中英文离线 OCR 语言数据不完整。';
/**
 * A file must be larger than this; exactly 100,000 bytes is too small.
 */
const MIN_LANGUAGE_FILE_BYTES = 100_000;
/**
 * `code` is also part of the file name and of the package that ships the file. Snapshots list the
 * languages in this order.
 */
const LANGUAGES = [
  { code: 'chi_sim', label: '简体中文' },
  { code: 'eng', label: 'English' },
] as const;

/**
 * Uses Node's own module lookup, starting from this module, and throws when the package is not
 * installed.
 */
const installedFile = (path: string) => createRequire(import.meta.url).resolve(path);
const languageFileName = (code: string) => `${code}.traineddata.gz`;

/**
 * A quick check by size that reads no content. A missing file counts as unfit and does not reject.
 */
export async function hasLanguageFiles(root: string): Promise<boolean> {
  const statuses = await Promise.all(
    LANGUAGES.map(({ code }) => stat(join(root, languageFileName(code))).catch(() => undefined)),
  );
  return statuses.every((status) => status?.isFile() && status.size > MIN_LANGUAGE_FILE_BYTES);
}

/** Fills `dataRoot` from the shipped files. Only a folder that cannot be created fails; the rest is in the snapshot. */
export async function installLanguageFiles(dataRoot: string): Promise<OcrRuntimeSnapshot> {
  await mkdir(dataRoot, { recursive: true });
  try {
    // One after the other: the first failure ends the installation.
    for (const { code } of LANGUAGES) await installLanguageFile(dataRoot, code);
    // Without `await` a rejection would slip past the `catch` below.
    return await buildSnapshot(dataRoot);
  } catch (error) {
    // The list stays empty even if one language was installed before the failure.
    return describeRuntime(dataRoot, [], errorMessage(error));
  }
}

async function installLanguageFile(dataRoot: string, code: string): Promise<void> {
  const shipped = installedFile(`@tesseract.js-data/${code}/4.0.0_best_int/${languageFileName(code)}`);
  const target = join(dataRoot, languageFileName(code));
  // A target that cannot be read counts as absent and is copied anew, while an unreadable shipped
  // file rejects.
  const [wanted, present] = await Promise.all([sha256OfFile(shipped), sha256OfFile(target).catch(() => undefined)]);
  if (present?.sha256 === wanted.sha256) return;
  // Copying beside the target and renaming means that a half-written file never bears the final
  // name. The process id keeps two running applications apart.
  const temporary = `${target}.${process.pid}.tmp`;
  await copyFile(shipped, temporary);
  await rename(temporary, target);
}

/**
 * Asks only that each file can be read and hashed; size or content is checked by the callers'
 * earlier steps.
 */
export async function buildSnapshot(dataRoot: string): Promise<OcrRuntimeSnapshot> {
  const languages = await Promise.all(
    LANGUAGES.map(async (language): Promise<OcrLanguageData> => {
      const file = await sha256OfFile(join(dataRoot, languageFileName(language.code))).catch(() => undefined);
      return { ...language, available: file !== undefined, ...(file && { bytes: file.bytes, sha256: file.sha256 }) };
    }),
  );
  const isComplete = languages.every(({ available }) => available);
  return describeRuntime(dataRoot, languages, isComplete ? undefined : INCOMPLETE_DATA_MESSAGE);
}

/**
 * `available` is derived from `error`, so the two cannot disagree. An unreadable engine version
 * becomes `unknown` and does not make the runtime unavailable.
 */
async function describeRuntime(
  dataRoot: string,
  languages: OcrLanguageData[],
  error: string | undefined,
): Promise<OcrRuntimeSnapshot> {
  return {
    available: error === undefined,
    engine: 'Tesseract.js',
    version: await engineVersion().catch(() => 'unknown'),
    offline: true,
    pdfRenderer: 'PDF.js + @napi-rs/canvas',
    dataRoot,
    languages,
    ...(error !== undefined && { error }),
  };
}

async function engineVersion(): Promise<string> {
  const manifest = parseJson(await readFile(installedFile('tesseract.js/package.json'), 'utf8'));
  return asText(asRecord(manifest).version) || 'unknown';
}

/*
 * Derives the names of the files that belong to a document and finds those that earlier runs left
 * behind. A search builds the same name with an asterisk for the variable part, then tests the
 * folder's entries against a strict pattern, so that a similarly named file isn't taken for one of
 * them.
 */
import { readdir } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';

const backupCount = 3;
/**
 * The stamp has a fixed width and runs from year to millisecond, so sorting names as text also
 * sorts them by time.
 */
const QUARANTINE_STAMP = /^\d{4}(-\d\d){2}T\d\d(-\d\d){2}-\d{3}Z$/;
const WRITE_ID = /^\d+-\d+$/;

/**
 * For `a/doc.json` and `backup-1` this gives `a/doc.backup-1.json`.
 */
function sidecarPath(filePath: string, suffix: string): string {
  const extension = extname(filePath);
  return `${filePath.slice(0, filePath.length - extension.length)}.${suffix}${extension || '.json'}`;
}

export function durableJsonSidecars(filePath: string): { lastKnownGood: string; backups: string[] } {
  return {
    lastKnownGood: sidecarPath(filePath, 'last-good'),
    backups: Array.from({ length: backupCount }, (_, index) => sidecarPath(filePath, `backup-${index + 1}`)),
  };
}

export function quarantinePath(filePath: string, stamp = new Date().toISOString().replace(/[:.]/g, '-')): string {
  return sidecarPath(filePath, `corrupt-${stamp}`);
}

export function temporaryPath(filePath: string, writeId: string): string {
  return `${filePath}.${writeId}.tmp`;
}

/** The files whose path is `template` with something that matches `variable` in place of its last asterisk. */
async function filesNamedLike(template: string, variable: RegExp): Promise<string[]> {
  const folder = dirname(template);
  const name = basename(template);
  // The last asterisk is the placeholder; an earlier one would belong to the document's own name.
  const prefix = name.slice(0, name.lastIndexOf('*'));
  const suffix = name.slice(prefix.length + 1);
  // A folder that can't be listed holds nothing that could be used or removed.
  const names = await readdir(folder).catch((): string[] => []);
  return names
    .filter((entry) => entry.startsWith(prefix) && entry.endsWith(suffix))
    .filter((entry) => variable.test(entry.slice(prefix.length, -suffix.length)))
    .sort()
    .map((entry) => join(folder, entry));
}

export async function newestQuarantinedCopy(filePath: string): Promise<string | undefined> {
  return (await filesNamedLike(quarantinePath(filePath, '*'), QUARANTINE_STAMP)).at(-1);
}

export function temporaryFilesOf(filePath: string): Promise<string[]> {
  return filesNamedLike(temporaryPath(filePath, '*'), WRITE_ID);
}

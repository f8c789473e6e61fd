// A bundle lies in analysis-runs/<name folder>/<run identifier>.

import { randomUUID } from 'node:crypto';

export const RUNS_FOLDER = 'analysis-runs';
export const MANIFEST_NAME = 'manifest.json';
export const MANIFEST_VERSION = 1;

const MAX_SLUG_CHARS = 60;

export function slug(analysisName: string): string {
  const name = analysisName
    .trim()
    .normalize('NFKC')
    .replace(/[<>:"/\\|?*\0-\x1f\s-]+/g, '-')
    .replace(/^[.-]+|[.-]+$/g, '');
  // Half a character would be another name on the disk than in the records.
  return name.slice(0, MAX_SLUG_CHARS).replace(/[\ud800-\udfff]/gu, '') || 'analysis';
}

/** Sorts by time. */
export function runIdentifier(): string {
  return `${new Date().toISOString().replace(/[-:]|\.\d+/g, '')}-${randomUUID().slice(0, 8)}`;
}

// The last step of every operation: nothing is written before everything has been checked and computed.

import type { WorkspaceWriteResult } from '../../../contracts/workspace.ts';
import { writeWorkspaceBuffer, writeWorkspaceText } from '../../workspace/workspace.ts';
import { jsonText } from './report.ts';
import { type StopSignal, throwIfStopped } from './stop-signal.ts';

type FileKind = 'map' | 'summary' | 'raster' | 'slope' | 'aspect' | 'suitability' | 'completeness' | 'csv' | 'geojson';

export interface Output {
  path: string;
  kind: FileKind;
  /** Bytes for a raster, and for a map its text in UTF-8. */
  content: string | Uint8Array;
}

export interface WrittenFile extends WorkspaceWriteResult {
  /** The exact text that was written; a raster has none. */
  content?: string;
}

export interface WrittenOutput extends WrittenFile {
  kind: FileKind;
}

/** What every operation returns besides its findings: its one file, or its files in the order of their arguments. */
export type GisOperationResult = WrittenFile | { files: WrittenOutput[] };

function beginWrites(signal: StopSignal | undefined): void {
  throwIfStopped(signal);
  signal?.beginWrites?.();
}

async function writeOutput(root: string, { path, kind, content }: Output): Promise<WrittenOutput> {
  if (typeof content === 'string') return { ...(await writeWorkspaceText(root, path, content)), content, kind };
  const written = await writeWorkspaceBuffer(root, path, content);
  return kind === 'map' ? { ...written, content: new TextDecoder().decode(content), kind } : { ...written, kind };
}

export async function writeSingleText(
  root: string,
  path: string,
  text: string | Buffer,
  signal: StopSignal | undefined,
) {
  beginWrites(signal);
  const written = await writeWorkspaceBuffer(root, path, typeof text === 'string' ? Buffer.from(text) : text);
  return { ...written, content: text.toString() };
}

export async function writeOutputs(root: string, outputs: Output[], signal: StopSignal | undefined) {
  beginWrites(signal);
  const writes = outputs.map((output) => writeOutput(root, output));
  // A write that is still under way when another fails would land after the caller's rollback.
  await Promise.allSettled(writes);
  return Promise.all(writes);
}

export async function writeReport<Report extends object>(
  root: string,
  path: string,
  report: Report,
  signal: StopSignal | undefined,
) {
  return { ...(await writeSingleText(root, path, jsonText(report), signal)), report };
}

export async function writeWithSummary<Summary extends object>(
  root: string,
  outputs: Output[],
  path: string,
  summary: Summary,
  signal: StopSignal | undefined,
) {
  const files = await writeOutputs(root, [...outputs, { path, kind: 'summary', content: jsonText(summary) }], signal);
  return { files, summary };
}

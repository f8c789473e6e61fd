import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ANALYSIS_RUN_STATUSES, type AnalysisRunSummary } from '../../../contracts/analysis.ts';
import { asList, asRecord, asText, clamp, isFiniteNumber, oneOf, parseJson } from '../../../contracts/values.ts';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import { readWorkspaceBuffer } from '../../workspace/workspace.ts';
import { MANIFEST_NAME, MANIFEST_VERSION, RUNS_FOLDER } from './bundle-layout.ts';

const [DEFAULT_LIMIT, MAX_LIMIT] = [50, 200];
const MAX_MANIFEST_BYTES = 8 * MIB;

/** A link to a folder is none. */
async function subfolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Nothing for a damaged, partial or foreign folder. */
async function readSummary(
  root: string,
  nameFolder: string,
  runFolder: string,
): Promise<AnalysisRunSummary | undefined> {
  const bundlePath = `${RUNS_FOLDER}/${nameFolder}/${runFolder}`;
  // A project may come from anywhere: its "manifest" may be a link out of it, or a pipe that never ends.
  const text = await readWorkspaceBuffer(root, `${bundlePath}/${MANIFEST_NAME}`, MAX_MANIFEST_BYTES).then(
    String,
    () => '',
  );
  const manifest = asRecord(parseJson(text));
  if (manifest.schemaVersion !== MANIFEST_VERSION || typeof manifest.id !== 'string') return undefined;
  return {
    id: manifest.id,
    analysisName: asText(manifest.analysisName) || nameFolder,
    language: oneOf(['r'], manifest.language, 'python'),
    status: oneOf(ANALYSIS_RUN_STATUSES, manifest.status, 'failed'),
    bundlePath,
    startedAt: asText(manifest.startedAt),
    durationMs: isFiniteNumber(manifest.durationMs) ? manifest.durationMs : 0,
    purpose: asText(manifest.purpose),
    outputs: asList(manifest.outputs).length,
    ...(typeof manifest.failure === 'string' && { failure: manifest.failure }),
  };
}

/** The latest first. */
export async function listAnalysisRuns(root: string, limit = DEFAULT_LIMIT): Promise<AnalysisRunSummary[]> {
  const runs: AnalysisRunSummary[] = [];
  for (const nameFolder of (await unlessMissing(subfolders(join(root, RUNS_FOLDER)))) ?? []) {
    // One folder that can't be read must not hide the others.
    for (const runFolder of await subfolders(join(root, RUNS_FOLDER, nameFolder)).catch(() => [])) {
      const summary = await readSummary(root, nameFolder, runFolder);
      if (summary) runs.push(summary);
    }
  }
  runs.sort((a, b) => Number(a.startedAt < b.startedAt) - Number(a.startedAt > b.startedAt));
  return runs.slice(0, clamp(limit, 1, MAX_LIMIT));
}

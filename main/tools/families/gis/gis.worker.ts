// Runs one tool from reading to diffs. Only small records go back: posting the text of a map would hold main's loop.

import type { JsonObject } from '../../../../contracts/values.ts';
import { serveWorker, type WorkerContext } from '../../../base/worker-call.ts';
import * as agronomy from '../../../gis/agronomy.ts';
import * as gis from '../../../gis/gis.ts';
import { artifactDraft } from '../../artifacts.ts';
import { binaryChange, type PriorFileState, textChange } from '../../change-drafts.ts';
import { GIS_TOOL_TABLE } from './tool-table.ts';

const RASTER_NOTICE =
  'GeoTIFF 在窗口里看不到。用户要看图时，再用 run_statistical_analysis 画成带图例的 PNG；Pillow、rasterio 或 terra 都能读取。';

interface GisJob {
  toolName: string;
  root: string;
  args: JsonObject;
  /** One for each file that the tool writes, in their order. */
  priorStates: PriorFileState[];
}

/**
 * A file without content is a raster: its change carries a byte count and whether a file stood
 * there before, where a text gets a diff against its earlier state.
 */
function describeFile({ path, bytes, content }: gis.WrittenFile, before: PriorFileState = { exists: false }) {
  return content === undefined
    ? { artifact: artifactDraft(path, 'map'), change: binaryChange(path, before.exists, bytes) }
    : { artifact: artifactDraft(path), change: textChange(path, before, content) };
}

const functions = {
  async runGisTool({ toolName, root, args, priorStates }: GisJob, context: WorkerContext) {
    // Only the name crosses the thread border, since the functions in a tool record can't be
    // posted. Both sides load the same table.
    const tool = GIS_TOOL_TABLE.find(({ name }) => name === toolName);
    if (!tool) throw new Error(`未知工具：${toolName}。`);
    const { written, findings, label, detail } = await tool.perform({ ...gis, ...agronomy }, root, args, context);
    // The presence of files separates tools with several outputs from those with one, and the same
    // test sets isSingleFileTool below, by which runCall shapes its result.
    const listing =
      'files' in written
        ? { files: written.files.map(({ path, bytes, kind }) => ({ path, bytes, kind })) }
        : { path: written.path, bytes: written.bytes };
    const files: gis.WrittenFile[] = 'files' in written ? written.files : [written];
    // JSON.stringify drops an undefined notice, so the key appears only when a raster was written.
    const notice = files.some(({ content }) => content === undefined) ? RASTER_NOTICE : undefined;
    return {
      output: JSON.stringify({ ok: true, ...listing, notice, ...findings }),
      label,
      detail,
      isSingleFileTool: !('files' in written),
      files: files.map((file, index) => describeFile(file, priorStates[index])),
    };
  },
};
/**
 * Gives the caller in gis.ts its types without loading the worker's code there.
 */
export type GisWorkerFunctions = typeof functions;

await serveWorker(functions);

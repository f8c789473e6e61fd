// The one branch that serves all GIS and agronomy tools: a change set over their outputs, and a worker inside it.

import type { ToolResult } from '../../../../contracts/tools.ts';
import type { JsonObject } from '../../../../contracts/values.ts';
import { workerCaller } from '../../../base/worker-call.ts';
import { stringArgument } from '../../arguments.ts';
import { existingFile } from '../../change-drafts.ts';
import { type AgentTool, defineTool, type ToolContext } from '../../define-tool.ts';
import { trackedChange, trackedWrite, workspaceRelativePath } from '../../tracked-write.ts';
import type { GisWorkerFunctions } from './gis.worker.ts';
import gisWorker from './gis.worker.ts?entry';
import type { GisTool } from './tool-record.ts';
import { GIS_TOOL_TABLE } from './tool-table.ts';

const RASTER_PATH = /\.tiff?$/i;

// A large layer is millions of small arrays: in the default young generation a quarter of the time goes to moving them.
const callWorker = workerCaller<GisWorkerFunctions>(gisWorker, { resourceLimits: { maxYoungGenerationSizeMb: 192 } });

/** The engine gets the trimmed output paths, so that it writes exactly what the change set covers. */
async function prepareCall({ outputs, optionalOutputs = [] }: GisTool, givenArgs: JsonObject, root: string) {
  const named = [...outputs, ...optionalOutputs].map(
    (key) => [key, stringArgument(givenArgs, key, outputs.includes(key))] as const,
  );
  const paths = named.filter(([, path]) => path).map(([, path]) => workspaceRelativePath(root, path));
  const priorStates = await Promise.all(
    paths.map((path) => existingFile(root, path, RASTER_PATH.test(path) ? 'binary' : 'text')),
  );
  return { args: { ...givenArgs, ...Object.fromEntries(named) }, paths, priorStates };
}

async function runCall(
  tool: GisTool,
  { args, paths, priorStates }: Awaited<ReturnType<typeof prepareCall>>,
  { root, services, signal }: ToolContext,
): Promise<ToolResult> {
  const { result, tracking } = await trackedWrite(paths, services, () =>
    callWorker('runGisTool', { toolName: tool.name, root, args, priorStates }, signal),
  );
  const { output, label, detail, isSingleFileTool, files } = result;
  const artifacts = files.map(({ artifact }) => artifact);
  const changes = files.map(({ change }) => trackedChange(tracking, change));
  const written = isSingleFileTool ? { artifact: artifacts[0], change: changes[0] } : { artifacts, changes };
  return { output, label, detail, kind: tool.card(args).kind, ...written };
}

export const gisTools: AgentTool[] = GIS_TOOL_TABLE.map((tool) =>
  defineTool({
    name: tool.name,
    description: tool.description,
    parameters: tool.parameters,
    card: (args) => tool.card(args),
    prepare: (args, { root }) => prepareCall(tool, args, root),
    run: (call, context) => runCall(tool, call, context),
  }),
);

// The tools that one attempt shows to the model.

import type { PreparedTurn } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import { type AgentToolDefinition, workspaceWriteToolNames } from '../../../contracts/tools.ts';
import { distinct } from '../../../contracts/values.ts';
import { ProviderRequestError } from '../../providers/providers.ts';
import { agentToolDefinitions, availableToolNames, type ExternalToolSet } from '../../tools/agent-tools.ts';
import { toolAllowedByAutonomy } from '../../tools/approval-policy.ts';
import { routeBuiltInTools, routeExternalTools } from '../../tools/tool-router.ts';
import { RETRIEVAL_TOOLS } from '../retrieval/retrieval-evidence.ts';
import type { Run } from '../run.ts';
import { planModeTools } from '../run-mode-tools.ts';
import { shouldOfferToolsForTurn } from './tool-need.ts';
import type { TurnIntent } from './turn-intent.ts';

const MAX_EXTERNAL_TOOLS = 8;
const WIDENED_TOOL_CAP = 32;
const WRITING_TOOLS = [...workspaceWriteToolNames, 'run_statistical_analysis'];

export interface OfferedTools {
  /** False for a direct conversation: no tool is sent to the model. */
  supportsTools: boolean;
  /** The built-in tools in catalog order, then the outside ones. */
  availableTools: AgentToolDefinition[];
  builtInNames: ReadonlySet<string>;
  external: ExternalToolSet;
  canSearch: boolean;
  browserResearchAvailable: boolean;
}

export function hasTaskControl(task: Task): boolean {
  return Boolean(task.goal || task.plan || task.verifiedAgentLessons?.length);
}

export async function offerTools(run: Run, intent: TurnIntent, strategy: string): Promise<OfferedTools> {
  const { prepared } = run;
  const supportsTools = shouldOfferToolsForTurn(prepared, strategy, intent.researchRequired, intent.webRequired);
  const runtimeNames = availableToolNames(run.services);
  const chosenNames = prepared.allowedToolNames ?? routedToolNames(prepared, intent, runtimeNames);
  const builtInNames = new Set(runtimeNames.filter((name) => chosenNames.includes(name) && suitsTurn(prepared, name)));
  if (!RETRIEVAL_TOOLS.some((name) => builtInNames.has(name))) builtInNames.delete('plan_retrieval');

  const external = await externalTools(run, intent, supportsTools);
  if (external.tools.some(({ name }) => builtInNames.has(name))) {
    throw new ProviderRequestError('外部 MCP 工具名称与 Quillfen 内置工具冲突。', false);
  }
  return {
    supportsTools,
    availableTools: [...agentToolDefinitions.filter(({ name }) => builtInNames.has(name)), ...external.tools],
    builtInNames,
    external,
    canSearch: supportsTools && (builtInNames.has('research_search') || builtInNames.has('web_search')),
    browserResearchAvailable: ['browser_open_page', 'browser_inspect_page'].every((name) =>
      runtimeNames.includes(name),
    ),
  };
}

/** The cap widens only when it would cut the tool that has to write what the user asked for. */
function routedToolNames(prepared: PreparedTurn, intent: TurnIntent, runtimeNames: string[]): string[] {
  const input = {
    availableToolNames: runtimeNames,
    prompt: intent.playbookTaskText,
    professionalProfile: prepared.professionalProfile,
    skillNames: prepared.skillNames,
    hasAttachments: prepared.authorizedAttachments.length > 0,
    hasTaskControl: hasTaskControl(prepared.task),
    researchRequired: intent.researchRequired,
    webRequired: intent.webRequired,
  };
  const { toolNames } = routeBuiltInTools(input);
  const askedFor = routeBuiltInTools({
    availableToolNames: runtimeNames.filter((name) => WRITING_TOOLS.includes(name)),
    prompt: input.prompt,
    maxTools: WIDENED_TOOL_CAP,
  });
  if (askedFor.toolNames.every((name) => toolNames.includes(name))) return toolNames;
  const widened = routeBuiltInTools({ ...input, maxTools: WIDENED_TOOL_CAP });
  return distinct([...askedFor.toolNames, ...widened.toolNames]).slice(0, WIDENED_TOOL_CAP);
}

function suitsTurn({ interactionMode, autonomyMode, localVision, task }: PreparedTurn, name: string): boolean {
  const preconditions: Record<string, boolean> = {
    request_user_input: interactionMode === 'plan',
    inspect_task_plan: hasTaskControl(task),
    read_professional_document: localVision.enableDocumentParsing,
    inspect_ocr_runtime: localVision.enableOcr,
    ocr_document: localVision.enableOcr,
    analyze_geotiff: localVision.enableGisMetadata,
  };
  if (interactionMode === 'plan' && !planModeTools.includes(name)) return false;
  return (preconditions[name] ?? true) && toolAllowedByAutonomy(autonomyMode, name);
}

async function externalTools(
  { prepared, services }: Run,
  intent: TurnIntent,
  supportsTools: boolean,
): Promise<ExternalToolSet> {
  const isConfined = prepared.allowedToolNames !== undefined && prepared.interactionMode !== 'plan';
  if (!supportsTools || isConfined || !services.listExternalTools) return { tools: [], instructions: '', metadata: {} };
  const listed = await services.listExternalTools();
  return { ...listed, tools: routeExternalTools(listed.tools, intent.playbookTaskText, MAX_EXTERNAL_TOOLS) };
}

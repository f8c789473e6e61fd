// The one place that decides which tools an attempt has, and which of them the model is shown.

import type { PreparedTurn } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import { isSmallTalk } from '../../guards/small-talk.ts';
import { ProviderRequestError } from '../../providers/providers.ts';
import { agentToolDefinitions, availableToolNames, type ExternalToolSet } from '../../tools/agent-tools.ts';
import { toolAllowedByAutonomy } from '../../tools/approval-policy.ts';
import { chooseExternalTools } from '../../tools/external-tool-choice.ts';
import { chooseTools, withNeighbours } from '../../tools/tool-choice.ts';
import { RETRIEVAL_TOOLS } from '../retrieval/retrieval-evidence.ts';
import type { Run } from '../run.ts';
import { planModeTools } from '../run-mode-tools.ts';
import type { AttemptSetup, RoundReply } from './attempt.ts';
import type { TurnIntent } from './turn-intent.ts';

type OfferBasis = Pick<AttemptSetup, 'run' | 'provider' | 'intent'>;

export interface OfferedTools {
  /** False for small talk: no tool is sent to the model. */
  supportsTools: boolean;
  /** All that the turn may use: the built-in tools in catalog order, then the outside ones. */
  availableTools: AgentToolDefinition[];
  builtInNames: ReadonlySet<string>;
  /** Those whose parameters the model sees. Grows when a call, a plan or the user asks for another one. */
  shownNames: Set<string>;
  external: ExternalToolSet;
  canSearch: boolean;
  browserResearchAvailable: boolean;
}

export function hasTaskControl(task: Task): boolean {
  return Boolean(task.goal || task.plan);
}

export async function offerTools(basis: OfferBasis): Promise<OfferedTools> {
  const { run, intent } = basis;
  const { prepared } = run;
  const requests = taskRequests(run);
  const supportsTools = needsTools(prepared, intent, requests);
  const runtimeNames = availableToolNames(run.services);
  const allowedNames = prepared.allowedToolNames ?? runtimeNames;
  const builtInNames = new Set(runtimeNames.filter((name) => allowedNames.includes(name) && suitsTurn(prepared, name)));
  if (!RETRIEVAL_TOOLS.some((name) => builtInNames.has(name))) builtInNames.delete('plan_retrieval');

  const external = supportsTools ? await externalTools(run, requests) : NO_EXTERNAL_TOOLS;
  if (external.tools.some(({ name }) => builtInNames.has(name))) {
    throw new ProviderRequestError('外部 MCP 工具名称与 Quillfen 内置工具冲突。', false);
  }
  return {
    supportsTools,
    availableTools: [...agentToolDefinitions.filter(({ name }) => builtInNames.has(name)), ...external.tools],
    builtInNames,
    shownNames: new Set([...namesToShow(basis, builtInNames), ...external.tools.map(({ name }) => name)]),
    external,
    canSearch: supportsTools && (builtInNames.has('research_search') || builtInNames.has('web_search')),
    browserResearchAvailable: ['browser_open_page', 'browser_inspect_page'].every((name) =>
      runtimeNames.includes(name),
    ),
  };
}

/** A fixed list is shown whole; from any other, what the task's requests call for. */
export function namesToShow({ run, provider, intent }: OfferBasis, builtInNames: ReadonlySet<string>): string[] {
  const available = [...builtInNames];
  const { allowedToolNames } = run.prepared;
  if (allowedToolNames) return available;
  const demanded = [
    ...(intent.academicPersonSubject ? ['investigate_academic_person'] : []),
    ...(hasTaskControl(run.prepared.task) ? ['inspect_task_plan', 'update_task_plan'] : []),
  ];
  // The turn's budget is the task's own or the first provider's, and a backup may have less.
  const contextBudgetTokens = Math.min(run.prepared.contextBudgetTokens, provider.contextBudgetTokens);
  return chooseTools({ available, demanded, requests: taskRequests(run), contextBudgetTokens });
}

/** Being shown is no permission: what a refused plan or call names has its parameters in the next round too. */
export function showNamedTools({ availableTools, builtInNames, shownNames }: OfferedTools, reply: RoundReply): void {
  const texts = reply.toolCalls.map((call) => (call.name === 'plan_execution' ? call.arguments : call.name));
  if (reply.textToolProtocolRejection) texts.push(reply.textToolAssistantText ?? reply.draft);
  const named = availableTools.filter(({ name }) => !shownNames.has(name) && texts.some((text) => text.includes(name)));
  for (const name of named.flatMap((tool) => withNeighbours(tool.name)))
    if (builtInNames.has(name)) shownNames.add(name);
}

/** All that was asked for in the task, the newest first: each request with its attachments, then goal and plan. */
function taskRequests({ prepared: { task }, steeringPrompts }: Run): string[] {
  const messages = task.messages
    .filter(({ role }) => role === 'user')
    .map(({ content, attachments = [] }) => [content, ...attachments.map(({ name }) => name)].join('\n'));
  const control = [task.goal?.objective, ...(task.plan?.steps ?? []).map(({ title }) => title)].filter(Boolean);
  return [...[...messages, ...steeringPrompts].toReversed(), control.join('\n')].filter(Boolean);
}

/** A question that gets no tools is a dead end, while one that gets them for nothing is answered all the same. */
function needsTools(prepared: PreparedTurn, intent: TurnIntent, requests: string[]): boolean {
  const { task, authorizedAttachments, allowedToolNames } = prepared;
  if (allowedToolNames?.length || authorizedAttachments.length > 0 || hasTaskControl(task)) return true;
  return intent.webRequired || intent.researchRequired || !requests.every(isSmallTalk);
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

const NO_EXTERNAL_TOOLS: ExternalToolSet = { tools: [], instructions: '', metadata: {} };

async function externalTools({ prepared, services }: Run, requests: string[]): Promise<ExternalToolSet> {
  const isConfined = prepared.allowedToolNames !== undefined && prepared.interactionMode !== 'plan';
  if (isConfined || !services.listExternalTools) return NO_EXTERNAL_TOOLS;
  const listed = await services.listExternalTools();
  return { ...listed, tools: chooseExternalTools(listed, requests) };
}

// Keeps the list of tools that a model sees small and relevant to the request.

import type { AgentToolDefinition } from '../../contracts/tools.ts';
import { clamp, distinct } from '../../contracts/values.ts';
import { CAPABILITY_PACKS, type RoutingFacts } from './capability-packs.ts';

export interface ToolRoutingInput {
  availableToolNames: readonly string[];
  /** The task's title, the prompt, the goal's objective and the plan's step titles, one a line. */
  prompt: string;
  professionalProfile?: string;
  skillNames?: readonly string[];
  hasAttachments?: boolean;
  hasTaskControl?: boolean;
  researchRequired?: boolean;
  webRequired?: boolean;
  maxTools?: number;
}

export interface ToolRoutingDecision {
  /** In the order of choice, not of the catalog. */
  toolNames: string[];
}

const DEFAULT_MAX_TOOLS = 18;
const SMALLEST_TOOL_CAP = 6;
const LARGEST_TOOL_CAP = 32;
const DEFAULT_MAX_EXTERNAL_TOOLS = 8;
const MAX_TERMS = 120;
const NAMED_TOOL_SCORE = 1_000;
const TERM_PATTERN = /[a-z0-9][a-z0-9._/-]{1,48}|\p{Script=Han}{2,12}/gu;

function normalize(text: string): string {
  return text.normalize('NFKC').toLowerCase();
}

function routingFacts(input: ToolRoutingInput): RoutingFacts {
  const { prompt, professionalProfile = '', skillNames = [] } = input;
  return {
    text: normalize([prompt, professionalProfile, ...skillNames].filter(Boolean).join('\n')),
    profile: normalize(professionalProfile),
    hasSkills: skillNames.length > 0,
    hasAttachments: Boolean(input.hasAttachments),
    hasTaskControl: Boolean(input.hasTaskControl),
    needsEvidence: Boolean(input.researchRequired || input.webRequired),
  };
}

export function routeBuiltInTools(input: ToolRoutingInput): ToolRoutingDecision {
  const { availableToolNames, maxTools = DEFAULT_MAX_TOOLS } = input;
  const facts = routingFacts(input);
  const chosen = new Set<string>();
  for (const pack of Object.values(CAPABILITY_PACKS)) {
    if (!pack.applies(facts, chosen)) continue;
    for (const name of pack.tools) if (availableToolNames.includes(name)) chosen.add(name);
  }
  const explicit = availableToolNames.filter((name) => facts.text.includes(normalize(name)));
  const cap = clamp(Math.round(maxTools), SMALLEST_TOOL_CAP, LARGEST_TOOL_CAP);
  return { toolNames: distinct([...chosen, ...explicit]).slice(0, cap) };
}

/** Chinese has no word boundaries, so a longer run of Han characters also counts by its pairs. */
function hanBigrams(token: string): string[] {
  const characters = token.match(/\p{Script=Han}/gu) ?? [];
  return characters.length > 3 ? characters.slice(1).map((second, index) => characters[index] + second) : [];
}

export function terms(text: string): string[] {
  const tokens = distinct(normalize(text).match(TERM_PATTERN) ?? []);
  return distinct([...tokens, ...tokens.flatMap(hanBigrams)]).slice(0, MAX_TERMS);
}

function relevance(tool: AgentToolDefinition, prompt: string, promptTerms: string[]): number {
  const toolText = normalize(`${tool.name} ${tool.description}`);
  return promptTerms
    .filter((term) => toolText.includes(term))
    .reduce(
      (score, term) => score + (term.length >= 4 ? 6 : 2),
      prompt.includes(normalize(tool.name)) ? NAMED_TOOL_SCORE : 0,
    );
}

export function routeExternalTools<Tool extends AgentToolDefinition>(
  tools: readonly Tool[],
  prompt: string,
  maximum = DEFAULT_MAX_EXTERNAL_TOOLS,
): Tool[] {
  if (tools.length <= maximum) return [...tools];
  const normalizedPrompt = normalize(prompt);
  const promptTerms = terms(prompt);
  return tools
    .map((tool) => ({ tool, score: relevance(tool, normalizedPrompt, promptTerms) }))
    .sort((first, second) => second.score - first.score)
    .slice(0, Math.max(1, maximum))
    .map(({ tool }) => tool);
}

// Which built-in tools a turn is shown. Words only ever add tools, and whatever isn't shown is named to the model.

import { classifyBuiltInTool } from '../../contracts/tools.ts';
import { clamp, distinct } from '../../contracts/values.ts';
import { findTool } from './catalog.ts';
import { STANDARD_TOOLS, TOOL_PACKS } from './tool-packs.ts';

const MAX_SHOWN_TOOLS = 32;
/** A declaration takes some 350. A small context keeps the other half for instructions, results and the answer. */
const CONTEXT_TOKENS_PER_TOOL = 750;

interface ToolNeeds {
  /** The tools that the turn may use. */
  available: readonly string[];
  /** What instructions or audits of the turn ask for by name. */
  demanded: readonly string[];
  /** Everything that was asked for in the task, the newest first: what one request opened stays open for the next. */
  requests: readonly string[];
  contextBudgetTokens: number;
}

/** The first to go when there are too many are those that only the oldest requests speak of. */
export function chooseTools({ available, demanded, requests, contextBudgetTokens }: ToolNeeds): string[] {
  const always = distinct([...demanded, ...STANDARD_TOOLS]).filter((name) => available.includes(name));
  const asked = requests.flatMap((request) => toolsFor(request, available)).filter((name) => available.includes(name));
  const affordable = Math.floor(contextBudgetTokens / CONTEXT_TOKENS_PER_TOOL);
  return distinct([...always, ...asked]).slice(0, clamp(affordable, always.length, MAX_SHOWN_TOOLS));
}

/** Those that the request names, then those of its packs: the one that it speaks of most in front. */
function toolsFor(request: string, available: readonly string[]): string[] {
  const text = request.normalize('NFKC').toLowerCase();
  const packs = TOOL_PACKS.map(({ tools, signs }) => ({ tools, weight: text.match(signs)?.length ?? 0 }))
    .filter(({ weight }) => weight > 0)
    .sort((first, second) => second.weight - first.weight);
  return [...available.filter((name) => text.includes(name)), ...packs.flatMap(({ tools }) => tools)];
}

/** The tool itself and those of its packs: work that needs one goes on with its neighbours. */
export function withNeighbours(name: string): string[] {
  const packs = TOOL_PACKS.filter(({ tools }) => tools.some((tool) => tool === name));
  return distinct([name, ...packs.flatMap(({ tools }) => tools)]);
}

/** The given tools as the model reads them, pack by pack. */
export function describeByPack(names: readonly string[]): string {
  return TOOL_PACKS.map(({ title, tools }) => ({ title, listed: tools.filter((name) => names.includes(name)) }))
    .filter(({ listed }) => listed.length > 0)
    .map(({ title, listed }) => `${title}：${listed.map(callableName).join('、')}`)
    .join('；');
}

/** What only reads needs no plan, so with its required arguments it can be called before its parameters are shown. */
function callableName(name: string): string {
  const required = findTool(name)?.parameters.required;
  return classifyBuiltInTool(name) === 'read-only' && Array.isArray(required)
    ? `${name}(${required.join(', ')})`
    : name;
}

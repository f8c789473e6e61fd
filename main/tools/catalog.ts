/*
 * Joins the tool families into one map by name and one array in the order of BUILT_IN_TOOL_NAMES.
 * Single lookups use the map, while the definitions and the names offered to a run come from the
 * ordered array. Both are built once, when the module loads.
 */
import type { AgentToolDefinition } from '../../contracts/tools.ts';
import type { AgentTool } from './define-tool.ts';
import { automationTools } from './families/automations.ts';
import { codeTools } from './families/code.ts';
import { collaborationTools } from './families/collaboration.ts';
import { deliverableTools } from './families/deliverables/deliverables.ts';
import { gisTools } from './families/gis/gis.ts';
import { ocrTools } from './families/ocr.ts';
import { planningTools } from './families/planning/planning.ts';
import { searchTools } from './families/search/search.ts';
import { statisticsTools } from './families/statistics.ts';
import { webPageTools } from './families/web-pages.ts';
import { workspaceReadTools } from './families/workspace-read/workspace-read.ts';
import { workspaceWriteTools } from './families/workspace-write/workspace-write.ts';
import type { AgentToolServices } from './services.ts';
import { BUILT_IN_TOOL_NAMES } from './tool-names.ts';

const FAMILIES: AgentTool[][] = [
  // In any order: the list of names decides where a tool stands.
  planningTools,
  workspaceReadTools,
  workspaceWriteTools,
  deliverableTools,
  gisTools,
  ocrTools,
  statisticsTools,
  collaborationTools,
  codeTools,
  searchTools,
  webPageTools,
  automationTools,
];

/**
 * Were two tools to share a name, the later family would silently replace the earlier one here.
 */
const toolsByName = new Map<string, AgentTool>(FAMILIES.flat().map((tool) => [tool.name, tool]));
/**
 * A listed name without a tool is dropped here instead of failing; the comparison with the list in
 * the catalog test is what catches it.
 */
const catalog = BUILT_IN_TOOL_NAMES.flatMap((name) => toolsByName.get(name) ?? []);

/**
 * Copies just these three fields, so `run`, `card` and `offeredWith` don't travel with the
 * definitions.
 */
export const agentToolDefinitions: readonly AgentToolDefinition[] = catalog.map(
  ({ name, description, parameters }) => ({ name, description, parameters }),
);

export function findTool(name: string): AgentTool | undefined {
  return toolsByName.get(name);
}

export function isBuiltInTool(name: string): boolean {
  return toolsByName.has(name);
}

/** The names that a run with these services may be offered, in catalog order. */
export function availableToolNames(services: AgentToolServices): string[] {
  return catalog.filter(({ offeredWith }) => !offeredWith || services[offeredWith]).map(({ name }) => name);
}

// The fixed tool lists of runs that are not routed turn by turn. Apart from plan mode's question card, none of them
// holds a tool that waits for a person or delegates.

import type { Task } from '../../contracts/task.ts';
import { classifyBuiltInTool, workspaceWriteToolNames } from '../../contracts/tools.ts';

const isReadOnly = (toolName: string) => classifyBuiltInTool(toolName) === 'read-only';

const projectReadingTools = [
  'plan_execution',
  'plan_retrieval',
  'list_task_attachments',
  'list_workspace_files',
  'read_workspace_file',
  'read_skill_reference',
  'read_professional_document',
  'search_workspace',
  'analyze_geojson',
  'analyze_geotiff',
  'inspect_ocr_runtime',
  'inspect_analysis_runtime',
];

const environmentReadingTools = ['read_terminal_session', 'inspect_git_changes', 'read_git_diff'];

const searchTools = [
  'research_search',
  'research_search_batch',
  'investigate_academic_person',
  'web_search',
  'read_web_page',
  'inspect_agent_reach',
  'agent_reach_query',
];

const browserTools = ['browser_open_page', 'browser_inspect_page', 'browser_click', 'browser_type', 'browser_close'];

const collaborationToolCandidates = [...projectReadingTools, ...searchTools, ...browserTools, 'terminology_search'];

const scheduledToolCandidates = [
  'inspect_task_plan',
  ...projectReadingTools,
  ...environmentReadingTools,
  ...searchTools,
  'terminology_search',
];

export const gitReviewReadOnlyTools: readonly string[] = [
  'list_task_attachments',
  'list_workspace_files',
  'read_workspace_file',
  'read_professional_document',
  'search_workspace',
  ...environmentReadingTools,
];

export const collaborationReadOnlyTools: readonly string[] = collaborationToolCandidates.filter(isReadOnly);

export const scheduledReadOnlyTools: readonly string[] = scheduledToolCandidates.filter(isReadOnly);

export const scheduledWorkspaceWriteTools: readonly string[] = [
  ...scheduledReadOnlyTools,
  'update_task_plan',
  ...workspaceWriteToolNames,
];

export const planModeTools: readonly string[] = [
  ...scheduledReadOnlyTools,
  ...browserTools,
  'update_task_plan',
  'request_user_input',
];

export function scheduledTools(permission?: string): string[] {
  return [...(permission === 'workspace-write' ? scheduledWorkspaceWriteTools : scheduledReadOnlyTools)];
}

/** The list that confines a delegated sub-task; nothing for any other task, whose tools are routed. */
export function allowedToolNamesForTask(task: Pick<Task, 'collaboration'>): string[] | undefined {
  return task.collaboration ? [...collaborationReadOnlyTools] : undefined;
}

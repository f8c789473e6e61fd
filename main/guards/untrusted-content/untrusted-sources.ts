// The label under which a tool's output crosses the content boundary, and what the boundary looks for in it.

import { fileExtension } from '../../../contracts/file-types.ts';
import { asText, type JsonObject } from '../../../contracts/values.ts';
import type { UntrustedContentMode } from './injection-patterns.ts';

const untrustedBuiltInSources = new Map(
  Object.entries({
    research_search: 'academic-search',
    research_search_batch: 'academic-batch-search',
    investigate_academic_person: 'academic-person-search',
    web_search: 'web-search',
    read_web_page: 'web-page',
    inspect_agent_reach: 'agent-reach-diagnostic',
    agent_reach_query: 'agent-reach-content',
    browser_open_page: 'browser-page',
    browser_inspect_page: 'browser-page',
    browser_click: 'browser-page',
    browser_type: 'browser-page',
    terminology_search: 'terminology-source',
    list_workspace_files: 'workspace-filenames',
    read_workspace_file: 'workspace-file',
    read_workspace_file_chunk: 'workspace-file',
    search_workspace: 'workspace-search',
    read_professional_document: 'document-content',
    read_skill_reference: 'skill-reference',
    list_task_attachments: 'attachment-metadata',
    read_terminal_session: 'terminal-output',
    inspect_git_changes: 'git-content',
    read_git_diff: 'git-diff',
    run_workspace_command: 'command-output',
    run_statistical_analysis: 'analysis-output',
    ocr_document: 'ocr-content',
    list_automations: 'automation-content',
    delegate_parallel_tasks: 'collaboration-result',
    inspect_collaboration_tasks: 'collaboration-result',
  }),
);
const builtInLabels = new Set(untrustedBuiltInSources.values());

/** Nothing for a built-in tool whose output is the host's own. */
export function untrustedContentSourceForTool(toolName: string, builtIn: boolean): string | undefined {
  return builtIn ? untrustedBuiltInSources.get(toolName) : 'external-mcp';
}

/** What programs print that the user ran or approved, and the user's own automations. */
const WORKING_TEXT_SOURCES = ['command-output', 'terminal-output', 'analysis-output', 'automation-content'];
const PROJECT_FILE_SOURCES = ['workspace-file', 'workspace-search', 'git-diff'];
const CODE_EXTENSIONS =
  '.bat .c .cjs .cmd .cpp .css .do .go .h .hpp .java .jl .js .jsx .m .mjs .ps1 .py .qmd .r .rmd .rs .scss .sh .sql .svelte .ts .tsx .vue'.split(
    ' ',
  );

export function contentMode(source: string): UntrustedContentMode {
  return WORKING_TEXT_SOURCES.includes(source) ? 'working-text' : 'tool-output';
}

/** Whether a record of the source, such as a read file or a search hit, is about a code file of the project. */
export function isProjectCode(source: string, record: JsonObject): boolean {
  return PROJECT_FILE_SOURCES.includes(source) && CODE_EXTENSIONS.includes(fileExtension(asText(record.path)));
}

export function isBuiltInSource(source: string): boolean {
  return builtInLabels.has(source);
}

// What counts as the verification of a change.

import { classifyBuiltInTool, resultChanges, type ToolResult } from '../../../contracts/tools.ts';
import { asRecord, asText } from '../../../contracts/values.ts';
import { type CallRequest, comparablePath, parsedArguments, parsedOutput } from '../tool-records.ts';

export interface MutationVerification {
  /** The changed path, or `@external:<tool>:<version>` for an effect without one. */
  path: string;
  mutationVersion: number;
  mutationTool: string;
  afterSha256?: string;
  verifiedVersion?: number;
}

type Records = ReadonlyMap<string, MutationVerification>;

/** The GIS audits report the path of the report that they save, so their output says nothing about the input. */
const READ_BACK_TOOLS = new Map([
  ['read_workspace_file', { argument: 'path', reportsPath: true, reportsHash: true }],
  ['read_professional_document', { argument: 'path', reportsPath: true, reportsHash: true }],
  ['read_git_diff', { argument: 'path', reportsPath: true, reportsHash: false }],
  ['analyze_geojson', { argument: 'inputPath', reportsPath: false, reportsHash: false }],
  ['analyze_geotiff', { argument: 'inputPath', reportsPath: false, reportsHash: false }],
]);

/** Their own transaction verifies them. */
const CONTROL_WRITES = [
  'update_task_plan',
  'create_or_update_automation',
  'set_automation_status',
  'delete_automation',
];

const CODE_FILE =
  /\.(?:c|cc|cpp|cs|css|go|h|hpp|html|java|js|jsx|json|mjs|cjs|py|r|rs|scss|sh|sql|svelte|toml|ts|tsx|vue|xml|yaml|yml)$/;
const VISUAL_FILE = /\.(?:docx|gif|jpeg|jpg|pdf|png|pptx|svg|webp|xlsx)$/;
const CHECKING_WORD =
  /test|check|verify|validate|lint|build|compile|render|preview|inspect|测试|检查|验证|构建|编译|渲染|预览/i;
const BROAD_CODE_CHECK =
  /(?:^|\s)(?:npm|pnpm|yarn|bun|pytest|python\s+-m\s+pytest|cargo|go|dotnet|mvn|gradle|tsc|eslint|ruff|vitest|jest).*(?:test|check|build|compile|lint)|(?:test|check|build|compile|lint)(?:\s|$)/i;
const BROAD_VISUAL_CHECK = /render|preview|visual|screenshot|pdf|docx|pptx|xlsx|渲染|预览|截图|逐页/i;

/** The records that a successful read-back or command has looked at. */
export function recordsCheckedBy(call: CallRequest, result: ToolResult, records: Records): MutationVerification[] {
  return call.name === 'run_workspace_command' ? coveredByCommand(call, records) : readBack(call, result, records);
}

/**
 * Of the records that a call has just written, those that the same call has verified. Change control compares every file
 * that a built-in tool was to write with the disk, and fails the call when one is missing.
 */
export function recordsProvenByWriter(
  call: CallRequest,
  result: ToolResult,
  written: Records,
  underChangeControl: boolean,
): MutationVerification[] {
  if (CONTROL_WRITES.includes(call.name)) return [...written.values()];
  const isCompared = underChangeControl && classifyBuiltInTool(call.name) === 'workspace-write';
  return resultChanges(result)
    .filter(({ afterSha256 }) => isCompared || afterSha256 !== undefined || result.kind === 'verify')
    .flatMap(({ path }) => written.get(comparablePath(path)) ?? []);
}

function readBack(call: CallRequest, result: ToolResult, records: Records): MutationVerification[] {
  const reader = READ_BACK_TOOLS.get(call.name);
  if (!reader) return [];
  const key = comparablePath(asText(parsedArguments(call)[reader.argument]));
  const record = records.get(key);
  if (!key || !record) return [];

  const output = parsedOutput(result);
  const observed = (member: string) => asText(output[member]) || asText(asRecord(output.source)[member]);
  if (reader.reportsPath && observed('path') && comparablePath(observed('path')) !== key) return [];
  if (reader.reportsHash && record.afterSha256 && !isSameHash(observed('sha256'), record.afterSha256)) return [];
  return [record];
}

function coveredByCommand(call: CallRequest, records: Records): MutationVerification[] {
  const { purpose, command } = parsedArguments(call);
  const text = `${asText(purpose)} ${asText(command)}`;
  if (!CHECKING_WORD.test(text)) return [];
  const checksCode = BROAD_CODE_CHECK.test(text);
  const checksVisuals = BROAD_VISUAL_CHECK.test(text);
  const comparableText = comparablePath(text);
  const isCovered = (key: string) =>
    comparableText.includes(key.slice(key.lastIndexOf('/') + 1) || key) ||
    (checksCode && CODE_FILE.test(key)) ||
    (checksVisuals && VISUAL_FILE.test(key));
  return [...records].filter(([key]) => !key.startsWith('@external:') && isCovered(key)).map(([, record]) => record);
}

function isSameHash(observed: string, expected: string | undefined): boolean {
  return observed.toLowerCase() === expected?.toLowerCase();
}

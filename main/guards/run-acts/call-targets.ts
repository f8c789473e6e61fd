// The workspace paths that a call declares as its outputs.

import path from 'node:path';
import { classifyBuiltInTool } from '../../../contracts/tools.ts';
import { asList, asRecord, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { type CallRequest, comparablePath, parsedArguments } from '../tool-records.ts';

const DECLARED_OUTPUT_KEYS = [
  'path',
  'outputPath',
  'output_path',
  'targetPath',
  'target_path',
  'summaryPath',
  'slopePath',
  'aspectPath',
  'completenessPath',
  'auditPath',
  'geoJsonPath',
];

/** A member of the arguments that may hold a path. */
type PathSlot = [holder: JsonObject, key: string];

export function comparableTarget(target: string): string {
  return comparablePath(target.normalize('NFKC'));
}

export function declaredWorkspaceTargets(call: CallRequest): string[] {
  const targets = outputSlots(call.name, parsedArguments(call))
    .map(([holder, key]) => trimmedText(holder[key]))
    .filter(Boolean);
  return [...new Map(targets.map((target) => [comparableTarget(target), target])).values()];
}

/**
 * A built-in call with its output paths, or a plan with its targets, spelled as results report them: relative to the
 * workspace and without "..". A path that leaves the workspace stays as it is, for the tool to refuse.
 */
export function withWorkspaceRelativeTargets<Call extends CallRequest>(call: Call, workspaceRoot: string): Call {
  const isPlan = call.name === 'plan_execution';
  if (!isPlan && classifyBuiltInTool(call.name) !== 'workspace-write') return call;
  const args = parsedArguments(call);
  let changed = false;
  for (const [holder, key] of isPlan ? plannedTargetSlots(args) : outputSlots(call.name, args)) {
    const relative = workspaceRelative(workspaceRoot, trimmedText(holder[key]));
    if (!relative || relative === holder[key]) continue;
    holder[key] = relative;
    changed = true;
  }
  return changed ? { ...call, arguments: JSON.stringify(args) } : call;
}

function outputSlots(toolName: string, args: JsonObject): PathSlot[] {
  const operations = toolName === 'apply_workspace_patch' ? asList(args.operations) : [];
  return [
    ...DECLARED_OUTPUT_KEYS.map((key): PathSlot => [args, key]),
    ...operations.map((operation): PathSlot => [asRecord(operation), 'path']),
  ];
}

function plannedTargetSlots(args: JsonObject): PathSlot[] {
  return asList(args.actions)
    .flatMap((action) => asList(asRecord(action).resultAssertions))
    .map((assertion) => [asRecord(assertion), 'target']);
}

/** Empty for the workspace itself and for anything outside it. */
function workspaceRelative(root: string, target: string): string {
  const relative = path.relative(root, path.resolve(root, target));
  const segments = relative.split(path.sep);
  return segments[0] === '..' || path.isAbsolute(relative) ? '' : segments.join('/');
}

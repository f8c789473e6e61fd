// What a run set out to do, act by act, and whether the last attempt at each succeeded.

import { classifyBuiltInTool, type ToolResult } from '../../contracts/tools.ts';
import { trimmedText } from '../../contracts/values.ts';
import { declaredWorkspaceTargets } from './run-acts/call-targets.ts';
import { type CommandJob, commandJob, isAnswerCode } from './run-acts/command-work.ts';
import { type CallRequest, comparablePath, parsedArguments, parsedOutput } from './tool-records.ts';

export { filesSaidToBeMade, isFileNamed } from './run-acts/claimed-files.ts';
export { tellsFailure } from './run-acts/told-failures.ts';

export type ActKind = 'write' | 'analysis' | 'automation' | CommandJob;

export interface RunAct {
  kind: ActKind;
  /** The file, the command, or the name of the analysis or automation. */
  subject: string;
  succeeded: boolean;
  /** Of an attempt that was refused before it began. */
  refusedTool?: string;
}

/** By what makes two attempts the same act. */
export type RunActs = Map<string, RunAct>;

type Intent = Pick<RunAct, 'kind' | 'subject'> & { key: string };

const TEXT_WRITERS = ['write_workspace_file', 'apply_workspace_patch'];
const AUTOMATION_TOOLS = ['create_or_update_automation', 'set_automation_status', 'delete_automation'];

export function recordActResult(acts: RunActs, call: CallRequest, result: ToolResult): void {
  const command = call.name === 'run_workspace_command' ? trimmedText(parsedArguments(call).command) : '';
  const succeeded = !result.failed || isAnswerCode(command, parsedOutput(result).code);
  if (!result.failed) settleByOtherMeans(acts, call.name, command);
  for (const intent of intentsOf(call)) recordAttempt(acts, intent, succeeded);
}

/**
 * What a few lines of code were to find out may be read instead, what a script was to make, a tool may make, and a
 * command may write the file that a tool could not.
 */
function settleByOtherMeans(acts: RunActs, tool: string, command: string): void {
  const makesResult = classifyBuiltInTool(tool) === 'workspace-write' && !TEXT_WRITERS.includes(tool);
  const readsOn = /^(?:read|search|analyze|inspect)_/.test(tool);
  if (makesResult || (readsOn && acts.get('script')?.kind === 'inline')) acts.delete('script');
  for (const [key, { kind, subject, refusedTool }] of acts) {
    // A tool that makes a result may give it another name after a refusal. A text is changed where it stands.
    const isMadeAnew = makesResult && refusedTool === tool;
    if (kind === 'write' && (isMadeAnew || command.includes(subject))) acts.delete(key);
  }
}

/** A refused call leaves what an earlier one has achieved. A look at the data that was never taken is no lost result. */
export function recordActError(acts: RunActs, call: CallRequest, wasRefused: boolean): void {
  if (wasRefused && call.name.startsWith('analyze_')) return;
  for (const intent of intentsOf(call)) {
    if (!wasRefused) recordAttempt(acts, intent, false);
    else if (!acts.get(intent.key)?.succeeded) recordAttempt(acts, intent, false, call.name);
  }
}

export function failedActs(acts: RunActs): RunAct[] {
  return [...acts.values()].filter(({ succeeded }) => !succeeded);
}

function recordAttempt(acts: RunActs, { key, ...act }: Intent, succeeded: boolean, refusedTool?: string): void {
  // The latest stands last.
  acts.delete(key);
  acts.set(key, { ...act, succeeded, refusedTool });
  // A package was wanted for the code that now ran without it.
  if (succeeded && (key === 'script' || key === 'check')) acts.delete('install');
}

function intentsOf(call: CallRequest): Intent[] {
  const args = parsedArguments(call);
  if (call.name === 'run_workspace_command') {
    const command = trimmedText(args.command);
    const job = commandJob(command);
    return job ? [{ kind: job, subject: command, key: job === 'inline' ? 'script' : job }] : [];
  }
  // A script that fails as a command may succeed as an analysis, and the reverse.
  if (call.name === 'run_statistical_analysis')
    return [{ kind: 'analysis', subject: trimmedText(args.analysisName), key: 'script' }];
  if (AUTOMATION_TOOLS.includes(call.name))
    return [{ kind: 'automation', subject: trimmedText(args.name), key: call.name }];
  if (classifyBuiltInTool(call.name) !== 'workspace-write') return [];
  return declaredWorkspaceTargets(call).map((path) => ({
    kind: 'write',
    subject: path,
    key: `file ${fileStem(path)}`,
  }));
}

/** The same file in another folder or format is another attempt at the same result. */
function fileStem(path: string): string {
  return comparablePath(path)
    .replace(/^.*\//, '')
    .replace(/(?<=.)\.[^.]*$/, '');
}

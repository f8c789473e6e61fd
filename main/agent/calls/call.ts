import { randomUUID } from 'node:crypto';
import type { ExecutionPlanAction, ExecutionResultAssertion } from '../../../contracts/plans.ts';
import { classifyBuiltInTool, type ToolAccessClass, type ToolCall } from '../../../contracts/tools.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { withWorkspaceRelativeTargets } from '../../guards/execution-result-contract.ts';
import { isCutOff, parsedToolArguments, type ProviderStreamResult } from '../../providers/providers.ts';
import { isBuiltInTool } from '../../tools/agent-tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { stableToolValue, type ToolRecovery } from '../recovery/tool-recovery.ts';

/** A tool call on its way through the host. Gates may rewrite its arguments, always through `rewriteArguments`. */
export interface Call extends ToolCall {
  args: JsonObject;
  readonly activityId: string;
  readonly round: number;
  /** The reply reached its output limit before the arguments were whole. */
  readonly isCutOff: boolean;
  /** `external` for every name outside the built-in catalog. */
  readonly access: ToolAccessClass | 'external';
  /** Neither a read-only built-in tool nor an outside one that its server declares read-only. */
  readonly hasSideEffect: boolean;
  /** The lessons that suggested this call, to be told how it went. */
  readonly playbookApplications: ToolRecovery['playbook'];
  /** The action of the execution plan that this call has used up. */
  matchedAction?: ExecutionPlanAction;
  hostAssertions: ExecutionResultAssertion[];
  receipt?: CallReceipt;
  /** The tool itself was started: neither refused nor replayed. */
  invoked: boolean;
}

export interface CallReceipt {
  key: string;
  /** `open` from the moment that this call claimed it until its result is recorded. */
  state: 'open' | 'completed' | 'reused';
}

export function readCall(
  attempt: Attempt,
  round: number,
  sent: ToolCall,
  reply: Pick<ProviderStreamResult, 'ending'> = {},
): Call {
  const access = isBuiltInTool(sent.name) ? classifyBuiltInTool(sent.name) : 'external';
  const isExternal = access === 'external';
  const call = isExternal ? sent : withWorkspaceRelativeTargets(sent, attempt.run.prepared.workspacePath);
  return {
    ...toolCallOf(call),
    args: parsedToolArguments(call.arguments),
    activityId: randomUUID(),
    round,
    isCutOff: isCutOff(reply, sent),
    access,
    hasSideEffect: isExternal ? !attempt.tools.external.metadata[call.name]?.readOnly : access !== 'read-only',
    playbookApplications: attempt.recovery.playbookApplications(call.name),
    hostAssertions: [],
    invoked: false,
  };
}

/** The call as other rooms know it. */
export function toolCallOf({ id, name, arguments: text }: ToolCall): ToolCall {
  return { id, name, arguments: text };
}

export function isBuiltIn(call: Call): boolean {
  return call.access !== 'external';
}

/** Such a call may do anything, so its tool asks the user first. */
export function runsCode({ name }: Pick<Call, 'name'>): boolean {
  return name === 'run_workspace_command' || name === 'run_statistical_analysis';
}

export function rewriteArguments(call: Call, changes: JsonObject): void {
  call.args = { ...call.args, ...changes };
  call.arguments = JSON.stringify(call.args);
}

/** Equal for calls that differ only in the order of their arguments. */
export function toolCallSignature({ name, args }: Pick<Call, 'name' | 'args'>): string {
  return `${name}:${JSON.stringify(stableToolValue(args))}`;
}

/** The page that a call of a page-reading tool asks for. */
export function requestedPage({ name, args }: Call): string | undefined {
  const readsPage = name === 'read_web_page' || name === 'browser_open_page';
  return readsPage && typeof args.url === 'string' ? args.url : undefined;
}

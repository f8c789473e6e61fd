// Which action of the execution plan a call carries out, which of them it has to wait for, and what an action allows.

import type { ExecutionPlanAction } from '../../contracts/plans.ts';
import { classifyBuiltInTool } from '../../contracts/tools.ts';
import { asList, isRecord } from '../../contracts/values.ts';
import { auditPlannedCallContract } from './execution-result-contract.ts';
import { comparableTarget } from './run-acts/call-targets.ts';
import { type CallRequest, parsedArguments } from './tool-records.ts';

/** Longer texts are no paths. */
const MAX_PATH_LENGTH = 1_000;

const isWorkspaceWrite = (tool: string) => classifyBuiltInTool(tool) === 'workspace-write';

/** Whether the call is what the action planned: its tool and its files. */
export function carriesOut(call: CallRequest, { tool, resultAssertions }: ExecutionPlanAction): boolean {
  return tool === call.name && auditPlannedCallContract(resultAssertions, call).passed;
}

/** Of the actions that are still open, the one that the call carries out or, failing that, the first of its tool. */
export function plannedActionOf(
  call: CallRequest,
  open: readonly ExecutionPlanAction[],
): ExecutionPlanAction | undefined {
  const named = namedPaths(call);
  const names = (action: ExecutionPlanAction) => targetsOf(action).every((target) => isNamed(target, named));
  return (
    open.find((action) => carriesOut(call, action) && names(action)) ?? open.find(({ tool }) => tool === call.name)
  );
}

/** The first of the earlier actions that the call can't do without. */
export function awaitedAction(
  call: CallRequest,
  earlier: readonly ExecutionPlanAction[],
): ExecutionPlanAction | undefined {
  const named = namedPaths(call);
  return earlier.find((action) => {
    if (targetsOf(action).some((target) => isNamed(target, named))) return true;
    // What a write uses stands in its arguments. A command may use anything, and a report what an analysis has shown.
    return action.tool !== call.name && !(isWorkspaceWrite(call.name) && isWorkspaceWrite(action.tool));
  });
}

/** Whether the earlier action already allowed what this one plans: the same tool on the same files, or on fewer. */
export function allows(earlier: ExecutionPlanAction, action: ExecutionPlanAction): boolean {
  const [allowed, planned] = [targetsOf(earlier), targetsOf(action)];
  // An action that names no file may write any.
  if (earlier.tool !== action.tool || (planned.length === 0 && allowed.length > 0)) return false;
  return planned.every((target) => allowed.includes(target));
}

function targetsOf({ resultAssertions }: ExecutionPlanAction): string[] {
  return resultAssertions.flatMap((assertion) => ('target' in assertion ? comparableTarget(assertion.target) : []));
}

function namedPaths(call: CallRequest): string[] {
  const textsIn = (value: unknown): string[] => {
    if (typeof value === 'string') return value.length <= MAX_PATH_LENGTH ? [comparableTarget(value)] : [];
    return (isRecord(value) ? Object.values(value) : asList(value)).flatMap(textsIn);
  };
  return textsIn(parsedArguments(call));
}

/** An analysis names its outputs relative to a folder that its plan spells out. */
function isNamed(target: string, named: readonly string[]): boolean {
  return named.some((path) => path !== '' && (path === target || target.endsWith(`/${path}`)));
}

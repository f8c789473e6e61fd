// Holds a call's targets, and then its result, against machine-decidable assertions.

import type { ExecutionResultAssertion } from '../../contracts/plans.ts';
import { refusals } from '../../contracts/refusals.ts';
import { classifyBuiltInTool, resultArtifacts, resultChanges, type ToolResult } from '../../contracts/tools.ts';
import { isRecord, parseJson } from '../../contracts/values.ts';
import { comparableTarget, declaredWorkspaceTargets } from './run-acts/call-targets.ts';
import type { CallRequest } from './tool-records.ts';

export { declaredWorkspaceTargets, withWorkspaceRelativeTargets } from './run-acts/call-targets.ts';
export { validateExecutionResultAssertions } from './run-acts/result-assertions.ts';
export type { ExecutionResultAssertion };

/**
 * `passed` is true exactly when `findings` is empty; `summary` then holds the passing text, and
 * otherwise the findings joined by "；".
 */
export interface ResultContractAudit {
  passed: boolean;
  findings: string[];
  summary: string;
}

const MISSING = '<缺失>';
/**
 * Matches an absolute path, a drive letter or a whole `..` segment; a name such as `..b` does not
 * match. The drive letter is lower case only, so the pattern expects a target already passed
 * through comparableTarget.
 */
const UNSCOPED_TARGET = /^\/|^[a-z]:|(?:^|\/)\.\.(?:\/|$)/;

const equals = (path: string, expected: string): ExecutionResultAssertion => ({ kind: 'json-equals', path, expected });

/** What the host expects of a call whether or not it was planned. Refuses a write that names no target. */
export function deriveHostExecutionResultAssertions(
  call: CallRequest,
  builtInTool: boolean,
): ExecutionResultAssertion[] {
  // Both fields have to hold. A missing `ok` can be derived from the call's success, but a missing
  // `isError` is reported as absent.
  if (!builtInTool) return [equals('ok', 'true'), equals('isError', 'false')];
  if (call.name === 'run_workspace_command') return [equals('code', '0')];
  if (call.name === 'run_statistical_analysis') return [equals('ok', 'true'), equals('status', 'completed')];
  if (classifyBuiltInTool(call.name) !== 'workspace-write') return [];
  const targets = declaredWorkspaceTargets(call);
  // Returning an empty list instead would let the later audit pass with no target checked.
  if (targets.length === 0) throw new Error(refusals.noWorkspaceTarget(call.name));
  return targets.map((target) => ({ kind: 'change-path', target }));
}

/**
 * Removes duplicates across the groups. The first assertion with a given key wins and keeps its
 * place, so the order of the arguments decides which spelling of a target survives.
 */
export function mergeExecutionResultAssertions(
  ...groups: (readonly ExecutionResultAssertion[] | undefined)[]
): ExecutionResultAssertion[] {
  const byKey = new Map<string, ExecutionResultAssertion>();
  for (const assertion of groups.flatMap((group) => group ?? [])) {
    // The blanks come first and the assertion's own fields overwrite them, which gives every kind
    // the same four-part key.
    const { kind, path, expected, target } = { path: '', expected: '', target: '', ...assertion };
    const key = JSON.stringify([kind, path, expected, comparableTarget(target)]);
    if (!byKey.has(key)) byKey.set(key, assertion);
  }
  return [...byKey.values()];
}

/**
 * Looks at the arguments alone, so it needs no result. Each planned target has to be among those
 * the call declares; further declared targets are accepted, and a call that declares none passes.
 */
export function auditPlannedCallContract(
  assertions: readonly ExecutionResultAssertion[],
  call: CallRequest,
): ResultContractAudit {
  const targets = assertions.flatMap((assertion) =>
    'target' in assertion ? [comparableTarget(assertion.target)] : [],
  );
  const candidates = declaredWorkspaceTargets(call).map(comparableTarget);
  const strays = candidates.length > 0 && targets.some((target) => !candidates.includes(target));
  return auditOf(
    strays ? [`调用参数目标 ${candidates.join('、')} 不在计划结果契约 ${targets.join('、')} 中`] : [],
    '调用参数与计划目标契约一致。',
  );
}

export function auditExecutionResultContract(
  assertions: readonly ExecutionResultAssertion[],
  result: ToolResult,
): ResultContractAudit {
  const root = parseJson(result.output);
  // findingOf gives undefined for an assertion that holds, and the empty array makes flatMap drop
  // it.
  const findings = assertions.flatMap((assertion) => findingOf(assertion, result, root) ?? []);
  // A failed call cannot pass, even when all its assertions hold or there are none.
  if (result.failed) findings.unshift('工具执行本身已标记失败');
  return auditOf(findings, `通过 ${assertions.length} 条机器结果断言。`);
}

/**
 * Walks one segment at a time: `rows.0.a` on {rows: [{a: 2.5}]} goes through the array and its
 * first entry to 2.5. Once a step yields undefined, the remaining steps do too. A null at the end
 * is returned as null, so `json-present` counts it as present.
 */
export function valueAtPath(root: unknown, path: string): unknown {
  return path.split('.').reduce((value: unknown, segment) => {
    if (isRecord(value)) return Object.hasOwn(value, segment) ? value[segment] : undefined;
    if (!Array.isArray(value)) return undefined;
    if (segment === 'length') return value.length;
    // Digits only, so `-1` or `1.5` finds nothing, and an index past the end gives undefined.
    return /^\d+$/.test(segment) ? value[Number(segment)] : undefined;
  }, root);
}

function findingOf(assertion: ExecutionResultAssertion, result: ToolResult, root: unknown): string | undefined {
  switch (assertion.kind) {
    case 'json-present':
      return valueAtPath(root, assertion.path) === undefined ? `JSON 字段 ${assertion.path} 不存在` : undefined;
    case 'json-equals': {
      const found = valueAtPath(root, assertion.path);
      // A value found in the output takes precedence, so an explicit `ok: false` stays false even
      // if the call did not fail.
      const actual = comparableText(found === undefined ? ownSuccess(assertion.path, result, root) : found);
      if (actual === assertion.expected) return undefined;
      return `JSON 字段 ${assertion.path} 实际为 ${actual ?? MISSING}，预期 ${assertion.expected}`;
    }
    case 'output-contains':
      // Searches the raw output text, so letter case and any JSON escaping count.
      return result.output.includes(assertion.expected) ? undefined : `工具输出不包含计划锚点“${assertion.expected}”`;
    case 'change-path': {
      const target = comparableTarget(assertion.target);
      return holdsPath(resultChanges(result), target) ? undefined : `真实变更路径未包含 ${target}`;
    }
    case 'artifact-path': {
      const target = comparableTarget(assertion.target);
      return holdsArtifact(result, target) ? undefined : `真实成果路径未包含 ${target}`;
    }
    case 'execution-kind':
      if (result.kind === assertion.expected) return undefined;
      return `工具结果类别实际为 ${result.kind}，预期 ${assertion.expected}`;
  }
}

/** Some tools return the bare record that they made: without an `ok` of its own, it is ok unless the call failed. */
function ownSuccess(path: string, { failed }: ToolResult, root: unknown): boolean | undefined {
  return path === 'ok' && isRecord(root) ? !failed : undefined;
}

/** A bundle's folder is made only when its tool runs, so a plan names targets relative to it. */
function holdsArtifact(result: ToolResult, target: string): boolean {
  const artifacts = resultArtifacts(result);
  if (holdsPath(artifacts, target)) return true;
  // Joining an absolute path to the root would make no sense, and a `..` segment could climb out
  // of it. Otherwise 'outputs/fig.png' under the root 'run' is looked up as 'run/outputs/fig.png'.
  if (!result.artifactRoot || UNSCOPED_TARGET.test(target)) return false;
  return holdsPath(artifacts, comparableTarget(`${result.artifactRoot}/${target}`));
}

/**
 * Normalises the entries only; the caller has to pass a target that is already comparable.
 */
function holdsPath(entries: { path: string }[], target: string): boolean {
  return entries.some(({ path }) => comparableTarget(path) === target);
}

/**
 * Strings stay bare and other values become JSON text, so 0 and "0" both equal an expected '0'.
 * For objects the order of keys and the spacing matter.
 */
function comparableText(value: unknown): string | undefined {
  return value === undefined || typeof value === 'string' ? value : JSON.stringify(value);
}

function auditOf(findings: string[], passingSummary: string): ResultContractAudit {
  return { passed: findings.length === 0, findings, summary: findings.join('；') || passingSummary };
}

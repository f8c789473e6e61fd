/*
 * Runs assertions through each stage of the result contract, then runs the plan freshness state
 * through its transitions, using hand-built calls and results. Raw assertions are validated, host
 * and planned ones are merged, a call's targets are compared with the plan, and a finished result
 * is audited. Messages are pinned in the host's Chinese wording, so a changed text shows up here
 * as a failing case. The last test chains the freshness functions, each taking the state that the
 * one before it returned.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import {
  assertExecutionPlanFresh,
  createExecutionPlanFreshness,
  executionPlanFreshnessInstruction,
  invalidateExecutionPlan,
  renewExecutionPlan,
} from './execution-plan-freshness.ts';
import {
  auditExecutionResultContract,
  auditPlannedCallContract,
  deriveHostExecutionResultAssertions,
  type ExecutionResultAssertion,
  mergeExecutionResultAssertions,
  validateExecutionResultAssertions,
  withWorkspaceRelativeTargets,
} from './execution-result-contract.ts';
import { callOf, changeOf, resultOf } from './testing/tool-fixtures.ts';

// A string given to toThrow matches as a substring, so each row pins only a telling part of its
// message. The numeric `expected: 0` is refused with the length message, because a value has to be
// given as text.
test.each([
  ['t', [], '1–8 条'],
  ['t', [[]], '第 1 条结果断言不是有效对象。'],
  ['t', [{ kind: 'json-present', path: '0.a' }], '第 1 条结果断言 JSON path 无效。'],
  ['t', [{ kind: 'json-equals', path: 'a', expected: 0 }], '第 1 条结果断言 expected必须为 1–1000 个字符。'],
  ['t', [{ kind: 'json-present', path: 'a' }], '不能只检查字段存在'],
  ['write_workspace_file', [{ kind: 'output-contains', expected: 'a' }], '固定预期目标'],
  ['run_workspace_command', [{ kind: 'json-equals', path: 'code', expected: '00' }], 'json-equals(code, 0)'],
])('refuses for %s the assertions %j', (tool, raw, message) => {
  expect(() => validateExecutionResultAssertions(tool, raw)).toThrow(message);
});

test('a valid assertion keeps only its own fields, trimmed', () => {
  // The padded ' 0 ' comes back as '0' and the foreign `target` has no value left. toEqual ignores
  // undefined properties, so it would not notice a leftover key holding undefined.
  expect(
    validateExecutionResultAssertions('run_workspace_command', [
      { kind: 'json-equals', path: 'code', expected: ' 0 ', target: 'x' },
    ]),
  ).toEqual([{ kind: 'json-equals', path: 'code', expected: '0' }]);
});

// A row without a second element has to pass; otherwise that element is the exact finding.
// `constructor` exists on every plain object by inheritance and still counts as absent.
test.each<[ExecutionResultAssertion, string?]>([
  [{ kind: 'json-equals', path: 'rows.0', expected: '{"a":2.5}' }],
  [{ kind: 'json-equals', path: 'rows.length', expected: '1' }],
  [{ kind: 'json-equals', path: 'rows.1', expected: '1' }, 'JSON 字段 rows.1 实际为 <缺失>，预期 1'],
  [{ kind: 'json-equals', path: 'ok', expected: 'true' }],
  [{ kind: 'json-equals', path: 'ok', expected: 'false' }, 'JSON 字段 ok 实际为 true，预期 false'],
  [{ kind: 'json-present', path: 'constructor' }, 'JSON 字段 constructor 不存在'],
  [{ kind: 'change-path', target: './Out\\Report.MD' }],
  [{ kind: 'artifact-path', target: 'outputs/fig.png' }],
  [{ kind: 'artifact-path', target: '/outputs/fig.png' }, '真实成果路径未包含 /outputs/fig.png'],
  [{ kind: 'execution-kind', expected: 'write' }, '工具结果类别实际为 read，预期 write'],
])('audits %j', (assertion, finding) => {
  // The output has no `ok` field, so the two `ok` rows read the success derived from the call not
  // having failed.
  const result = resultOf(
    { rows: [{ a: 2.5 }] },
    {
      change: changeOf('out/report.md'),
      artifactRoot: 'run',
      artifact: { name: '', path: 'run/outputs/fig.png', type: 'figure' },
    },
  );
  expect(auditExecutionResultContract([assertion], result).summary).toBe(finding ?? '通过 1 条机器结果断言。');
  // With `failed` set, the row expecting `ok` to be false holds, yet the audit still reports the
  // failure, ahead of any other finding.
  expect(auditExecutionResultContract([assertion], { ...result, failed: true }).findings[0]).toBe(
    '工具执行本身已标记失败',
  );
});

test('a write is held to its declared and its planned targets', () => {
  const patch = (...paths: string[]) =>
    callOf('apply_workspace_patch', { operations: paths.map((each) => ({ path: each })) });
  const planned: ExecutionResultAssertion[] = [{ kind: 'change-path', target: 'A.md' }];
  const host = deriveHostExecutionResultAssertions(patch('a.md', 'b.md'), true);
  // The planned 'A.md' and the host's 'a.md' share one comparable target, so merging adds nothing
  // and the earlier host copy stays.
  expect(mergeExecutionResultAssertions(host, undefined, planned)).toEqual(host);
  // A plan may name fewer targets than the call: a.md is among a.md and b.md. A call on b.md alone
  // leaves the planned a.md out.
  expect(auditPlannedCallContract(planned, patch('a.md', 'b.md')).passed).toBe(true);
  expect(auditPlannedCallContract(planned, patch('b.md')).summary).toBe('调用参数目标 b.md 不在计划结果契约 a.md 中');
  expect(() => deriveHostExecutionResultAssertions(patch(), true)).toThrow('已在副作用前拒绝执行');
});

test('output paths and planned targets become relative unless they leave the workspace', () => {
  const root = path.resolve('project');
  const rewritten = (name: string, args: object) =>
    JSON.parse(withWorkspaceRelativeTargets(callOf(name, args), root).arguments);
  // 'project-2' begins with the same letters as the root 'project', so a bare string prefix test
  // would wrongly take it for a path inside the workspace.
  const outside = path.resolve('project-2', 'a.md');
  expect(
    rewritten('buffer_geojson', {
      outputPath: path.join(root, 'a', 'b.json'),
      auditPath: 'x/../c.json',
      summaryPath: outside,
      path: '../d',
    }),
  ).toEqual({ outputPath: 'a/b.json', auditPath: 'c.json', summaryPath: outside, path: '../d' });
  // A plan holds its targets nested inside actions and assertions, not as top-level arguments.
  const planFor = (target: string) => ({ actions: [{ resultAssertions: [{ target }] }] });
  expect(rewritten('plan_execution', planFor(path.join(root, 'a.md')))).toEqual(planFor('a.md'));
});

test('a plan is stale from its first failed action until the next plan', () => {
  const failure = {
    actionId: 'a1',
    tool: 't',
    reason: 'tool-returned-failure',
    observation: ' ',
    isRepeatable: true,
  } as const;
  // Creation gives revision 0 and the first renewal 1, hence "v1" in the message below. The blank
  // observation falls back to the default sentence.
  const stale = invalidateExecutionPlan(renewExecutionPlan(createExecutionPlanFreshness()), failure);
  // toBe compares identity: the second failure returns the very same state, so a1 is not
  // overwritten by a2.
  expect(invalidateExecutionPlan(stale, { ...failure, actionId: 'a2' })).toBe(stale);
  expect(() => assertExecutionPlanFresh(stale, 'u')).toThrow(
    '计划 v1 的动作 a1 / t 未取得预期成功观察（计划动作没有取得成功观察。）。 在调用 u',
  );
  expect(executionPlanFreshnessInstruction(stale)).toContain('a1 / t');
  expect(renewExecutionPlan(stale)).toEqual({ revision: 2, status: 'fresh' });
});

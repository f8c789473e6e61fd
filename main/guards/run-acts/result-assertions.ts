// Reads the result assertions that a model plans for one action.

import {
  ASSERTABLE_EXECUTION_KINDS,
  type ExecutionResultAssertion,
  RESULT_ASSERTION_KINDS,
} from '../../../contracts/plans.ts';
import { classifyBuiltInTool } from '../../../contracts/tools.ts';
import { asList, isOneOf, isRecord, trimmedText } from '../../../contracts/values.ts';

const MAX_ASSERTIONS = 8;
const MAX_PATH_LENGTH = 160;
const MAX_VALUE_LENGTH = 1_000;
/**
 * Segments are joined by dots, and only those after the first may be bare numbers: "rows.0.name"
 * passes, "0.name" and "rows[0]" do not.
 */
const JSON_PATH = /^[a-z_$][\w$-]*(?:\.(?:[a-z_$][\w$-]*|\d+))*$/i;

/**
 * Returns the assertions in the order given or throws at the first broken rule. Entries are read
 * one by one before the rules on the whole set apply, so those rules can rely on well-formed
 * members.
 */
export function validateExecutionResultAssertions(toolName: string, raw: unknown): ExecutionResultAssertion[] {
  const entries = asList(raw);
  if (entries.length === 0 || entries.length > MAX_ASSERTIONS)
    throw new Error('每个执行动作必须包含 1–8 条机器可判定 resultAssertions。');
  const assertions = entries.map((entry, index) => readAssertion(entry, `第 ${index + 1} 条结果断言`));

  // One assertion of another kind is enough: json-present with execution-kind throws, json-present
  // with json-equals goes on.
  if (assertions.every(({ kind }) => kind === 'json-present' || kind === 'execution-kind'))
    throw new Error('结果契约不能只检查字段存在或工具类别；至少需要一条精确值、输出内容、变更路径或成果路径断言。');
  // Only change-path and artifact-path assertions are built with a target, so the member itself
  // tells them apart.
  if (classifyBuiltInTool(toolName) === 'workspace-write' && !assertions.some((assertion) => 'target' in assertion))
    throw new Error(`工作区写入动作 ${toolName} 必须用 change-path 或 artifact-path 固定预期目标。`);
  if (toolName === 'run_workspace_command' && !assertions.some(assertsCleanExit))
    throw new Error('终端命令动作必须包含 json-equals(code, 0)，不能把非零退出码当作成功。');
  return assertions;
}

/**
 * The expected value is held as text, so it is compared with '0' and not with the number.
 */
function assertsCleanExit(assertion: ExecutionResultAssertion): boolean {
  return assertion.kind === 'json-equals' && assertion.path === 'code' && assertion.expected === '0';
}

function readAssertion(entry: unknown, label: string): ExecutionResultAssertion {
  if (!isRecord(entry)) throw new Error(`${label}不是有效对象。`);
  const { kind } = entry;
  if (!isOneOf(RESULT_ASSERTION_KINDS, kind)) throw new Error(`${label} kind 无效。`);

  // The limit is inclusive and applies to the text after trimmedText, which is also what gets
  // stored.
  const field = (name: string, maximum = MAX_VALUE_LENGTH) => {
    const text = trimmedText(entry[name]);
    if (!text || text.length > maximum) throw new Error(`${label} ${name}必须为 1–${maximum} 个字符。`);
    return text;
  };
  const jsonPath = () => {
    const path = field('path', MAX_PATH_LENGTH);
    if (!JSON_PATH.test(path)) throw new Error(`${label} JSON path 无效。`);
    return path;
  };

  // Each case builds a new object with just the members of its kind, so extra members of the entry
  // are dropped.
  switch (kind) {
    case 'json-equals':
      return { kind, path: jsonPath(), expected: field('expected') };
    case 'json-present':
      return { kind, path: jsonPath() };
    case 'output-contains':
      return { kind, expected: field('expected') };
    case 'change-path':
    case 'artifact-path':
      return { kind, target: field('target') };
    case 'execution-kind': {
      const expected = field('expected');
      if (!isOneOf(ASSERTABLE_EXECUTION_KINDS, expected))
        throw new Error(`${label} execution-kind 仅允许 read/write/compute/verify。`);
      return { kind, expected };
    }
  }
}

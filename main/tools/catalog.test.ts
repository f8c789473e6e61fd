/*
 * Checks the definitions and the dispatcher as they are really assembled. Two tests walk
 * agentToolDefinitions for order, strict schemas and cards that cope with odd arguments; the
 * others call the card, dispatch and integer functions with chosen inputs. Many expectations hold
 * exact Chinese texts, so rewording a message means changing it here too.
 */
import { describe, expect, test } from 'vitest';
import { asList, asRecord, isRecord, type JsonObject } from '../../contracts/values.ts';
import { activityForToolCall, agentToolDefinitions, executeAgentTool } from './agent-tools.ts';
import { integerArgument } from './arguments.ts';
import { BUILT_IN_TOOL_NAMES } from './tool-names.ts';

const KEYWORDS = `type properties required additionalProperties enum minimum maximum exclusiveMinimum minItems maxItems
  maxLength items description`.split(/\s+/);

/**
 * Gives the schema itself and, by recursion, those under `properties` and `items`, so nested
 * objects are held to the same rules as the top level.
 */
function schemasWithin(schema: JsonObject): JsonObject[] {
  const inner = [...Object.values(asRecord(schema.properties)), schema.items].filter(isRecord);
  return [schema, ...inner.flatMap(schemasWithin)];
}

test('all 60 tools stand in the order of the list of names, whatever their family', () => {
  const names = agentToolDefinitions.map(({ name }) => name);
  expect(new Set(BUILT_IN_TOOL_NAMES).size).toBe(60);
  expect(names).toEqual(BUILT_IN_TOOL_NAMES);
});

test.each(agentToolDefinitions)('$name has a strict schema and a card that survives any arguments', (tool) => {
  for (const schema of schemasWithin(tool.parameters)) {
    // The expectation is turned round: KEYWORDS must contain each key of the schema, so a new
    // keyword fails until it is added to that list.
    expect(KEYWORDS).toEqual(expect.arrayContaining(Object.keys(schema)));
    if (schema.type !== 'object') continue;
    expect(schema.additionalProperties).toBe(false);
    expect(Object.keys(asRecord(schema.properties))).toEqual(expect.arrayContaining(asList(schema.required)));
  }
  const members = Object.keys(asRecord(tool.parameters.properties));
  // Three argument texts, in which all declared parameters are null, an empty object or a list
  // holding null.
  const odd = [null, {}, [null]].map((value) => JSON.stringify(Object.fromEntries(members.map((key) => [key, value]))));
  for (const raw of ['{', 'null', '', ...odd]) {
    expect(activityForToolCall(tool.name, raw).detail).not.toMatch(/undefined|null|\[object/);
  }
});

test.each([
  ['read_workspace_file', { path: 'x'.repeat(300) }, `文件：${'x'.repeat(180)}`],
  ['list_workspace_files', { path: '' }, '目录：.'],
  ['read_professional_document', { attachmentId: 'a1' }, '文档：任务附件 a1'],
  ['read_workspace_file_chunk', { offset: '4096' }, '文件：参数待核验 · 偏移 0'],
  ['update_task_plan', {}, '计划步骤：保持当前 项'],
  ['mcp_1a2b_query', {}, '正在校验工具名称与参数。'],
])('the card of %s shows its arguments', (name, args, detail) => {
  expect(activityForToolCall(name, JSON.stringify(args)).detail).toBe(detail);
});

describe('the dispatcher', () => {
  // Arguments are parsed before the name is looked up, so an unknown tool with `{` is refused for
  // its JSON. Blank text counts as no arguments, and `constructor` must not be found as an
  // inherited member.
  test.each([
    ['unknown', '{', '工具参数不是有效 JSON。'],
    ['unknown', '[]', '工具参数必须是 JSON 对象。'],
    ['unknown', 'null', '工具参数必须是 JSON 对象。'],
    ['constructor', ' ', '不支持的工具：constructor。'],
    ['read_workspace_file', '{"path":7}', '缺少工具参数：path。'],
    ['update_task_plan', '', '当前运行环境未启用任务目标与计划服务。'],
    ['request_user_input', '', '当前运行环境未启用结构化提问通道，或当前不在计划模式。'],
    ['read_skill_reference', '', '当前运行环境未启用 Skill 参考资料读取服务。'],
    ['delegate_parallel_tasks', '', '当前任务不能创建协作子任务。'],
  ])('refuses %s(%s) as a call that did nothing', async (name, text, message) => {
    const call = executeAgentTool('/', { id: '1', name, arguments: text });
    await expect(call).rejects.toMatchObject({ message, nothingDone: true });
  });

  test('looks at the signal before anything else', async () => {
    const call = executeAgentTool('/', { id: '1', name: 'unknown', arguments: '{' }, {}, AbortSignal.abort());
    await expect(call).rejects.toMatchObject({ name: 'AbortError' });
  });
});

test('integers are read leniently, but within their bounds', () => {
  const read = (value: unknown) => integerArgument({ n: value }, 'n', 1, 9);
  expect(['7', true, undefined].map(read)).toEqual([7, 1, undefined]);
  // Plain conversion turns null and '' into 0, below the minimum of 1, and throws a TypeError for
  // an object whose toString isn't a function. All must end in the same message.
  for (const value of [7.5, 0, null, '', 'x', { toString: 1 }])
    expect(() => read(value)).toThrow('n 必须是 1–9 之间的整数。');
});

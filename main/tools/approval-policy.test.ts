/*
 * Pins down what a user sees and is asked before a tool acts: which tools a read-only run may use,
 * how a write is described, and how a bare draft gets its kind, risk and source. One test walks
 * the real tool catalog, so a newly added tool is covered without a change here.
 */
import { expect, test } from 'vitest';
import { argumentLabel } from '../../contracts/tool-arguments.ts';
import { type ApprovalDraft, classifyBuiltInTool } from '../../contracts/tools.ts';
import { asRecord } from '../../contracts/values.ts';
import { agentToolDefinitions } from './agent-tools.ts';
import { confirmWriteRequest, normalizeApprovalMetadata, toolAllowedByAutonomy } from './approval-policy.ts';

/** They only read, but what is searched for leaves the machine. */
const SEARCHES = ['research_search', 'web_search', 'investigate_academic_person', 'agent_reach_query'];

/**
 * Fills in the least a draft needs; `given` overrides it. The path '.' resolves to the current
 * directory, which the table below expects as `process.cwd()`.
 */
const metadataOf = (toolName: string, given: Partial<ApprovalDraft> = {}) =>
  normalizeApprovalMetadata({ title: '', description: '', arguments: {}, toolName, ...given }, '.');

test('a read-only run may plan and ask, but neither write nor run commands', () => {
  const tools = ['update_task_plan', 'request_user_input', 'search_workspace', 'ocr_document', 'run_workspace_command'];
  // The order of `tools` carries the expectation: the first three are allowed, and everything from
  // index 3 on must be refused.
  expect(tools.filter((name) => !toolAllowedByAutonomy('read-only', name))).toEqual(tools.slice(3));
  expect(tools.every((name) => toolAllowedByAutonomy('confirm-writes', name))).toBe(true);
});

// The first row has a blank `summaryPath`, which must not show up among the targets. The last has
// no path at all, so just the step name before the colon is fixed.
test.each([
  [
    'derive_terrain_from_dem',
    { slopePath: '坡度.tif', aspectPath: '坡向.tif', summaryPath: ' ' },
    '坡度.tif、坡向.tif。',
  ],
  ['apply_workspace_patch', { operations: [{ path: 'a.md' }, { path: 'b.md' }] }, '创建或修改 a.md、b.md。'],
  ['write_workspace_file', {}, '写入文件：'],
])('the confirmation of %s names what is written', (tool, args, words) => {
  expect(confirmWriteRequest(tool, args).description).toContain(words);
});

test('every argument of a tool that may ask for approval has a name for the user', () => {
  // A label equal to the argument's own name counts as missing. `N` is exempt, since its label may
  // well be the same letter.
  const named = (name: string) => argumentLabel('', name) !== name || name === 'N';
  // Follows nested `properties` and array `items`, so the `path` inside a list of `operations` is
  // checked too. It returns the offending names, which a failure then prints.
  const nameless = (schema: unknown): string[] => {
    const { properties, items } = asRecord(schema);
    const inside = Object.values(asRecord(properties)).flatMap(nameless);
    return [
      ...Object.keys(asRecord(properties)).filter((name) => !named(name)),
      ...inside,
      ...(items ? nameless(items) : []),
    ];
  };
  // Searches are classed as read-only, so they are added by name. `request_user_input` is left out
  // although it is not read-only.
  const asking = agentToolDefinitions.filter(
    ({ name }) =>
      (classifyBuiltInTool(name) !== 'read-only' && name !== 'request_user_input') || SEARCHES.includes(name),
  );
  expect(asking.flatMap(({ parameters }) => nameless(parameters))).toEqual([]);
});

// `mcp_1a2b_automation` shows that kind and source are decided separately: the word automation
// sets the kind, the prefix still sets the label.
test.each([
  ['run_workspace_command', 'command', 'high', 'Quillfen 内置工具'],
  ['run_statistical_analysis', 'code-execution', 'high', 'Quillfen 内置工具'],
  ['mcp_1a2b_query', 'external-service', 'high', 'MCP 外部工具'],
  ['mcp_1a2b_automation', 'automation', 'high', 'MCP 外部工具'],
  ['buffer_geojson', 'workspace-write', 'medium', 'Quillfen 内置工具'],
  ['web_search', 'other', 'medium', 'Quillfen 内置工具'],
])('a bare draft of %s is completed as %s', (toolName, kind, riskLevel, sourceLabel) => {
  expect(metadataOf(toolName)).toMatchObject({ kind, riskLevel, sourceLabel, workspacePath: process.cwd() });
});

test("a draft's own metadata wins, cleaned and bounded", () => {
  // ' a' and 'a ' become one reason and the empty one goes, which leaves ten, a to j; the cap of
  // eight then keeps a to h.
  const riskReasons = [' a', 'a ', '', ...'bcdefghij'.split('')];
  expect(metadataOf('t', { kind: 'destructive', riskReasons, sourceLabel: 'x'.repeat(200) })).toMatchObject({
    riskLevel: 'critical',
    riskReasons: 'abcdefgh'.split(''),
    sourceLabel: 'x'.repeat(120),
  });
  // Reasons that are all blank count as none given, so the defaults of the derived kind `other`
  // step in.
  expect(metadataOf('t', { riskReasons: [' '] }).riskReasons).toEqual(['该工具需要用户确认后才能继续']);
});

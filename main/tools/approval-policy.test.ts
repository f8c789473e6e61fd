import { expect, test } from 'vitest';
import type { ApprovalDraft } from '../../contracts/tools.ts';
import { confirmWriteRequest, normalizeApprovalMetadata, toolAllowedByAutonomy } from './approval-policy.ts';

const metadataOf = (toolName: string, given: Partial<ApprovalDraft> = {}) =>
  normalizeApprovalMetadata({ title: '', description: '', arguments: {}, toolName, ...given }, '.');

test('a read-only run may plan and ask, but neither write nor run commands', () => {
  const tools = ['update_task_plan', 'request_user_input', 'search_workspace', 'ocr_document', 'run_workspace_command'];
  expect(tools.filter((name) => !toolAllowedByAutonomy('read-only', name))).toEqual(tools.slice(3));
  expect(tools.every((name) => toolAllowedByAutonomy('confirm-writes', name))).toBe(true);
});

test('a write confirmation names the first target that is not blank', () => {
  expect(confirmWriteRequest('t', { path: ' ', outputPath: 'report.json' }).description).toContain(
    '修改 report.json。',
  );
  expect(confirmWriteRequest('t', { operations: [] }).description).toContain('修改可审计文件。');
});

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
  const riskReasons = [' a', 'a ', '', ...'bcdefghij'.split('')];
  expect(metadataOf('t', { kind: 'destructive', riskReasons, sourceLabel: 'x'.repeat(200) })).toMatchObject({
    riskLevel: 'critical',
    riskReasons: 'abcdefgh'.split(''),
    sourceLabel: 'x'.repeat(120),
  });
  expect(metadataOf('t', { riskReasons: [' '] }).riskReasons).toEqual(['该工具需要用户确认后才能继续']);
});

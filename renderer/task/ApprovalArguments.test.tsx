/*
 * Renders the argument list for sample tool calls and compares the texts of its names, headings
 * and cells, in document order, with a flat list. Elements that hold a nested list or table are
 * left out, so their text is not counted twice.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { JsonObject } from '../../contracts/values.ts';
import { ApprovalArguments } from './ApprovalArguments.tsx';

afterEach(cleanup);

/** The name and the value of each row, and of each cell of a table. */
const rowsOf = (toolName: string, args: JsonObject) =>
  [...render(<ApprovalArguments toolName={toolName} args={args} />).container.querySelectorAll('dt, dd, th, td')]
    .filter((element) => !element.querySelector('dt, td'))
    .map(({ textContent }) => textContent);

const automation = {
  destination: 'existing-task',
  startsAt: '2026-12-28T08:00:00',
  rrule: 'FREQ=WEEKLY;BYDAY=MO;BYHOUR=8',
  notify: false,
};
/**
 * The new text has 18 characters, 20 with the quotes of its JSON, and so just misses the limit of
 * 18 for a cell.
 */
const edits = [{ oldText: 'a', newText: '一段比较长的、放不进表格一栏的新文字' }];

// The date 2026-06-15T08:00 comes to exactly 18 with its quotes and still fits a table. Rows that
// are lists have no such limit, and the 64-character hash is dropped before the cells are
// measured.
test.each<[string, JsonObject, string[]]>([
  [
    'create_or_update_automation',
    automation,
    ['结果去向', '回到当前任务', '开始时间', '2026-12-28 08:00', '重复', '每周 · 周一 · 08:00', '完成后通知', '否'],
  ],
  ['create_automation', { rrule: '每周一' }, ['重复', '每周一']],
  ['mcp_lab_send', { action: 'pause', target: null }, ['action', 'pause', 'target', '无']],
  ['create_scientific_figure', { points: [{ x: 1 }, { x: 2, y: 3 }] }, ['数据点', 'X', 'Y', '1', '', '2', '3']],
  [
    'create_data_workbook',
    {
      rows: [
        ['甲', null],
        ['采样时下过雨，表层偏湿，镉未检出', 5.2],
      ],
    },
    ['行', '甲', '无', '采样时下过雨，表层偏湿，镉未检出', '5.2'],
  ],
  ['apply_workspace_patch', { edits }, ['修改', '原文', 'a', '新文', edits[0]!.newText]],
  [
    'apply_workspace_patch',
    { edits: [{ oldText: '2026-06-15T08:00', newText: '' }] },
    ['修改', '原文', '新文', '2026-06-15T08:00', '（删除）'],
  ],
  ['create_data_workbook', { columns: [] }, ['列', '无']],
  ['set_automation_status', { id: 'fa641202-44fe', action: 'pause' }, ['操作', '暂停']],
  ['delete_automation', { id: 'fa641202-44fe' }, []],
  [
    'apply_workspace_patch',
    { operations: [{ type: 'delete', path: 'a.md', expectedSha256: '3484d231'.repeat(8) }] },
    ['文件操作', '操作', '文件', '删除', 'a.md'],
  ],
])('%s: %j', (toolName, args, rows) => {
  expect(rowsOf(toolName, args)).toEqual(rows);
});

/*
 * Checks that files named in an answer are matched with files that were written, whether the
 * answer gives a bare name, a folder, bold type or code marks.
 */
import { expect, test } from 'vitest';
import { calls, openEngine, write } from './testing/test-engine.ts';

test.each([
  ['已存成表格，Excel 能直接打开：锌含量_mgkg.csv。', '成果/锌含量_mgkg.csv'],
  ['已保存为 **各区SOC.csv**。', '成果/各区SOC.csv'],
  ['已保存到 成果2024/SOC.csv。', '成果2024/SOC.csv'],
  ['已保存为 `2024 各区SOC.csv`。', '2024 各区SOC.csv'],
])('the answer "%s" is right about %s', async (answer, path) => {
  const { run, model } = await openEngine();
  const first = await run('把结果存成表格', [calls(write(path, 'a,b\n')), answer]);
  expect.soft(first.answer).toBe(answer);
  expect.soft(model.requests.length).toBe(2);
  const later = await run('存在哪里了？', [answer]);
  expect.soft(later.answer).toBe(answer);
  // The count goes on across both runs: write, first answer, later answer. Three means that
  // neither answer was sent back, though the later run wrote nothing.
  expect.soft(model.requests.length).toBe(3);
});

test('a file that nobody made is told', async () => {
  const { run } = await openEngine();
  const { answer } = await run('存成表格和报告', [
    calls(write('各区SOC.csv', 'a')),
    '已保存各区SOC.csv 和 report.docx。',
  ]);
  expect(answer).toContain('项目中没有找到“report.docx”');
});

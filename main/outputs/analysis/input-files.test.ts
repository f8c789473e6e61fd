import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { locateInputs } from './input-files.ts';
import { readAnalysisRequest } from './run-input.ts';

/** Says from where an input is copied, in a project whose user has attached five files. */
async function sourceOf(path: string): Promise<string | undefined> {
  const root = temporaryFolder({ '数据/甲.csv': '1', '乙.csv': '2', '丙.csv': '3' });
  const desktop = temporaryFolder({ '乙.csv': '2', '丙.csv': '4', '丁.csv': '5' });
  const dropped = ['乙.csv', '丙.csv', '丁.csv', '已删.csv'].map((name) => ({ name, path: join(desktop, name) }));
  const attachments = [{ name: '甲.csv', path: '数据/甲.csv' }, ...dropped];
  const analysis = { language: 'r', analysisName: '产量', purpose: '比较', script: '1', inputPaths: [path] };
  const [input] = await locateInputs(root, readAnalysisRequest({ ...analysis, attachments }));
  return input?.source.replace(desktop, '桌面');
}

test.each([
  ['数据/甲.csv', '数据/甲.csv'],
  ['甲.csv', '数据/甲.csv'],
  ['丁.csv', join('桌面', '丁.csv')],
  // A copy in the project is the one that a rerun finds.
  ['乙.csv', '乙.csv'],
])('%s is read from %s', async (path, source) => {
  expect(await sourceOf(path)).toBe(source);
});

test.each([
  ['丙.csv', '有多个内容不同的文件都叫“丙.csv”'],
  ['已删.csv', '找不到输入文件“已删.csv”'],
  ['数据', '输入“数据”不是普通文件。'],
])('%s is refused', async (path, message) => {
  await expect(sourceOf(path)).rejects.toThrow(message);
});

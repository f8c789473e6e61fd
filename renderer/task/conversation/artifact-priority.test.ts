import { expect, test } from 'vitest';
import { rankArtifacts } from './artifact-priority.ts';

test.each([
  ['a chart before the log of its run', '产量.png', '产量方差分析 · 运行报告'],
  ['a paper, which is no script', 'manuscript.docx', '附表.xlsx'],
  ['a figure of temperatures', 'temperature.png', 'temp.png'],
  ['a table before the recognised text that it was made of', '扫描件.csv', 'ocr/扫描件.md', 'ocr/扫描件.audit.json'],
  ['a result before checksums and logs', '产量.csv', 'SHA256SUMS.txt', 'run_log.txt', 'scripts.zip'],
])('%s stands first', (_, first, ...others) => {
  const artifacts = [...others, first].map((name) => ({
    id: name,
    name,
    path: `成果/${name}`,
    type: 'document' as const,
    status: 'ready' as const,
    updatedAt: '',
  }));
  expect(rankArtifacts(artifacts)[0]?.name).toBe(first);
});

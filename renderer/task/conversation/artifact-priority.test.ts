/*
 * Pins down the order of a run's files and the split between leading and related ones. Both tests
 * build artifacts that differ by name and path alone, so the score from those two decides each
 * outcome.
 */
import { expect, test } from 'vitest';
import { rankArtifacts, splitArtifacts } from './artifact-priority.ts';

test.each([
  ['a chart before the log of its run', '产量.png', '产量方差分析 · 运行报告'],
  ['a paper, which is no script', 'manuscript.docx', '附表.xlsx'],
  ['an explanation for farmers', '施肥说明.docx', '用量.csv'],
  ['a figure of temperatures', 'temperature.png', 'temp.png'],
  ['a table before the recognised text that it was made of', '扫描件.csv', 'ocr/扫描件.md', 'ocr/扫描件.audit.json'],
  ['a result before checksums and logs', '产量.csv', 'SHA256SUMS.txt', 'run_log.txt', 'scripts.zip'],
])('%s stands first', (_, first, ...others) => {
  // The expected winner goes in last, so it can't come first merely by keeping its place in a
  // stable sort.
  expect(rankArtifacts(artifactsOf(...others, first))[0]?.name).toBe(first);
});

test('a figure and a report that were both asked for stand side by side, apart from what goes with them', () => {
  const named = (...names: string[]) => {
    const { leading, related } = splitArtifacts(artifactsOf(...names));
    return [leading, related].map((group) => group.map(({ name }) => name));
  };
  expect(named('run.log', '虫数图.svg', '小结.docx')).toEqual([['小结.docx', '虫数图.svg'], ['run.log']]);
  // Neither file scores above 0 (README.md gets 24 - 96 - 8 = -80), yet one must lead, so the
  // lower bound of 1 applies.
  expect(named('run.log', 'README.md')).toEqual([['README.md'], ['run.log']]);
  expect(named('锌超标点.cpg', '锌超标点.dbf', '锌超标点.prj', '锌超标点.shp', '锌超标点.shx')[0]).toEqual([
    '锌超标点.shp',
  ]);
  expect(named('缓冲汇总.json', '缓冲.geojson')).toEqual([['缓冲.geojson'], ['缓冲汇总.json']]);
  expect(named('换算 · 运行报告', '换算.json')[0]).toEqual(['换算.json']);
  // Each scores 24 - 4 = 20, but at most three may lead.
  expect(named('a.png', 'b.png', 'c.png', 'd.png').map((group) => group.length)).toEqual([3, 1]);
  expect(named()).toEqual([[], []]);
});

function artifactsOf(...names: string[]) {
  return names.map((name) => ({
    id: name,
    name,
    path: `成果/${name}`,
    type: 'document' as const,
    status: 'ready' as const,
    updatedAt: '',
  }));
}

import { expect, test } from 'vitest';
import { shouldRetrieveResearch } from './turn-decisions.ts';

test.each([
  '分析一下我的田间试验数据，看施氮量对产量的影响',
  '氮肥试验2024 文件夹里有小区产量和土壤检测结果，帮我看看施氮量对产量影响怎么样',
  '把土壤有机碳和产量的关系画出来，看看影响大不大',
  '随机区组，4 次重复，施肥影响显著吗',
  'Plot soil organic carbon from our GIS survey and see if there is an effect',
])('%s is answered from data', (prompt) => {
  expect(shouldRetrieveResearch(prompt)).toBe(false);
});

test.each([
  ['施肥对土壤酸化有什么影响？', [], true],
  ['施肥对土壤酸化有什么影响？', ['你好'], true],
  ['施肥对土壤酸化有什么影响？', ['把各处理的产量汇总一下'], false],
  ['施肥对土壤酸化有什么影响？', ['化验.xlsx'], false],
  ['施肥导致土壤酸化的机理是什么', ['化验.xlsx'], true],
  ['化验.xlsx 里有我们的结果，查几篇文献对照', [], true],
  ['秸秆还田能不能提高有机碳？帮我写一段引言，带参考文献', [], true],
  ['写一段土壤酸化的介绍，参考文献也要', [], true],
  ['检查一下 初稿.docx 的参考文献格式', [], false],
  ['我有论文要投稿，帮我写封投稿信', [], false],
  ['检查 初稿.docx，标出引用编号不对的地方', [], false],
  ['列出论文.pdf 里的所有图表标题', [], false],
])('%s after %j needs literature: %s', (prompt, earlier, expected) => {
  expect(shouldRetrieveResearch(prompt, false, earlier)).toBe(expected);
});

/*
 * Holds one sentence of an answer at a time against a ledger built from a single run's stdout, and
 * expects the audit to object or stay silent. Many rows come in pairs, a figure that passes beside
 * a near miss that must not, so loosening or tightening a tolerance breaks one of the two.
 */
import { expect, test } from 'vitest';
import { auditScientificClaims } from '../scientific-claim-audit.ts';
import { claimLedgerAfter } from '../testing/tool-fixtures.ts';

/**
 * No p stands beside these values; 0.5732, in row N2 under N1, is what p = 0.57 must match.
 */
const PAIRS =
  'Pairwise comparisons using t tests\n\n  N0 N1\nN1 0.0089 -\nN2 0.0041 0.5732\n\nP value adjustment method: holm';

// 8.87 / 6.03 = 1.471 gives 47%, but fails once P 7.12 offers another base that the sentence
// leaves unnamed.
test.each([
  ['mean 37.686', '产量为 37.7 t。', true],
  ['mean 37.686', '产量为 37.9 t。', false],
  ['mean 229', '产量为 230 kg。', false],
  ['mean 229', '产量约 230 kg。', true],
  ['plots 4.6', '共 5 t。', false],
  ['share 0.891', '占 89%。', true],
  ['r = 0.891', '占 89%。', false],
  ['grew 1.15 times as fast', '快 15%。', true],
  ['odds ratio 0.93', '风险升高 7%。', false],
  ['emissions rose by 110.7%', '排放增加约 1.1 倍。', true],
  ['emissions rose by 110.7%', '排放增加约 1.6 倍。', false],
  ['N180 yielded 8.9', '施氮 180 kg。', true],
  ['发生面积 312 万亩', '面积 312 万亩。', true],
  ['area 1514 ha', '面积约 2.3 万亩。', true],
  ['20 t/ha of lime', '每亩施 1.3 吨。', true],
  ['20 t/ha of lime', '每亩施 20 吨。', false],
  ['CK 6.03, N 8.87', '对照 6.03 t，施氮 8.87 t，高 47%。', true],
  ['CK 6.03, N 8.87', '对照 6.03 t，施氮 8.87 t，高 52%。', false],
  ['CK 6.03, P 7.12, N 8.87', '施氮高 47%。', false],
  ['CK 6.03, N 8.87', '施氮高 47%。', true],
  ['rose from 6.03 to 8.87', '施氮高 47%。', true],
  ['rose from 6.03 to 8.87', '施氮多收 2.84 t。', true],
  ['rose from 6.03 to 8.87', '施氮平均 2.84 t。', false],
  ['yield was 2.9 vs 2.4 t', '多收 0.5 吨。', true],
  ['vwc: mulch 0.236 bare 0.151', '相差 8.5 个百分点。', true],
  ['interval 24.06 65.94', '差值的 95% 置信区间是 24 到 66 条。', true],
  ['interval 24.06 65.94', '差值的 95% 置信区间是 24 到 86 条。', false],
  ['water 2018: 1284.6 ha\nwater 2025: 1037.2 ha', '水面少了 247 公顷。', true],
  ['F-statistic: 321.3 on 1 and 43 DF', '共 45 个样。', true],
  ['F-statistic: 321.3 on 1 and 43 DF', '共 52 个样。', false],
  ['optimum 219.28 kg N', '219 公斤氮合尿素 476 公斤（含氮 46%）。', true],
  ['optimum 219.28 kg N', '219 公斤氮合尿素 520 公斤（含氮 46%）。', false],
  ['2400 yuan for each mu', '共需 768 万元。', true],
  ['F = 3.1, p = 0.0202', '差异显著（p = 0.02）。', true],
  ['F = 3.1, p = 0.0202', '差异显著（p < 0.01）。', false],
  ['alpha: 0.05\nN0 8.2 a\nN1 9.1 b', '两者差异显著（*P* < 0.05）。', true],
  [PAIRS, 'N1 与 N2 没有显著差异（p = 0.57）。', true],
])('%j supports %s: %s', async (stdout, sentence, isSupported) => {
  const ledger = await claimLedgerAfter(['run_statistical_analysis', { analysisName: '施氮试验' }, { stdout }]);
  // The 768 万元 row needs this area: 2400 × 3200 = 7,680,000.
  const { findings } = await auditScientificClaims(sentence, ledger, {
    prompt: '我有 3200 亩',
    researchRequired: false,
  });
  // A finding of whatever kind counts as no support, so a true row must pass the audit's other
  // checks too.
  expect(findings.length === 0).toBe(isSupported);
});

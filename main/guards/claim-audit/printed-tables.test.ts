/*
 * Chains the table rewriting with the p-value reader, because the rewriting only adds text that
 * the reader must then recognise.
 */
import { expect, test } from 'vitest';
import { withTablePValues } from './printed-tables.ts';
import { pValueConstraints } from './text-figures.ts';

// Residuals has 2 figures against 4 in the first row, so it yields no p-value.
test.each([
  [
    'Df Sum Sq F value Pr(>F)\nN rate 3 12.4 18.4 0.000342 ***\nblock 3 0.5 0.75 0.54\nResiduals 9 0.22',
    '=0.000342 =0.54',
  ],
  ['Estimate t value Pr(>|t|)\nsom 0.18 7.6 < 2e-16 ***\n---\nSignif. codes:  0 ‘***’ 0.001', '<2e-16'],
  ['coef t P>|t| [0.025 0.975]\n-------\nsom 0.18 2.6 0.012 0.04 0.32', '=0.012'],
  ['group1 group2 meandiff p-adj lower upper reject\nN0 N1 0.9 0.03 0.1 0.7 True', '=0.03'],
  ['"term","F","p.value"\r\n"N",9.1,0.004\r\n\r\nmean 0.2 0.3', '=0.004'],
  ['| 因素 | P值 |\n|---|---|\n| 施氮 | 0.02 |', '=0.02'],
  ['id,N,P\n1,1.2,0.8', ''],
])('the p-values of %j', (table, expected) => {
  // Joined in order, so a missing or extra value fails too.
  const found = pValueConstraints(withTablePValues(table));
  expect(found.map(({ comparator, value }) => `${comparator}${value}`).join(' ')).toBe(expected);
});

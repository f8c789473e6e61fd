/*
 * Checks how the category orders of several series become one, and what decides where they leave
 * it open or disagree.
 */
import { expect, test } from 'vitest';
import { mergeOrders } from './category-order.ts';

test.each([
  ['a stage that the first series lacks', ['苗期 抽穗 成熟', '苗期 分蘖 抽穗 灌浆 成熟'], '苗期 分蘖 抽穗 灌浆 成熟'],
  ['a series that begins earlier', ['分蘖 抽穗', '苗期 分蘖'], '苗期 分蘖 抽穗'],
  ['dates of two sites', ['6/2 6/20', '5/30 6/10 6/20 7/1'], '5/30 6/2 6/10 6/20 7/1'],
  ['decimals', ['0.5m', '0.25m', '10m', '2m'], '0.25m 0.5m 2m 10m'],
  ['names that no series relates', ['CK N1', 'N3', 'N2 CK'], 'N3 N2 CK N1'],
  ['series that contradict each other', ['N2 N1 10 5', 'N1 N2'], 'N2 N1 10 5'],
  ['replicates', ['CK N1 CK N1', 'N2 N1'], 'CK N2 N1'],
])('the order of %s', (_case, orders, merged) => {
  // Each string is one series, with its labels parted by spaces, so no label may contain one.
  expect(mergeOrders(orders.map((order) => order.split(' '))).join(' ')).toBe(merged);
});

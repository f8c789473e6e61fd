/*
 * Checks how `wrapText` breaks lines: empty paragraphs, words kept whole or cut when too wide, and
 * punctuation that stays with its neighbour.
 */
import { expect, test } from 'vitest';
import { wrapText } from './line-breaking.ts';

test.each([
  ['', 5, ['']],
  ['甲\r\n\n乙', 5, ['甲', '', '乙']],
  ['soil organic carbon', 7, ['soil organic', 'carbon']],
  ['施氮 后冬小麦产量提高', 5, ['施氮 后冬', '小麦产量提', '高']],
  ['产量为7.95t/ha左右', 5, ['产量为', '7.95t/ha', '左右']],
  ['见 abcdefghijkl', 4, ['见 abcd', 'efghijk', 'l']],
  ['产量提高，氮（N）减少', 4, ['产量提', '高，氮', '（N）减', '少']],
])('%j in %d ems', (text, units, lines) => {
  expect(wrapText(text, units)).toEqual(lines);
});

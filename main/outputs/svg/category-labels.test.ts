/*
 * Checks that category labels stay within their width and are thinned out where many share an
 * axis.
 */
import { expect, test } from 'vitest';
import { textWidthUnits } from '../line-breaking.ts';
import { labelCategories } from './category-labels.ts';

const categories = (count: number, last: string) =>
  Array.from({ length: count }, (_, index) => (index < count - 1 ? `2023-05-${10 + index}` : last));

test('long names stay within their places, on three lines at most', () => {
  const labels = labelCategories(Array<string>(8).fill('化肥减量 20% 配施有机肥并添加生物炭。'.repeat(3)), 1030, 12);
  for (const lines of labels) {
    expect(lines).toEqual([expect.any(String), expect.any(String), expect.stringMatching(/…$/)]);
    for (const line of lines) expect(textWidthUnits(line) * 12).toBeLessThan(1030 / 8);
  }
});

// Fourteen labels on 1030 units have a stride of 2, which shows seven, up to index 12. The last,
// at 13, is the eighth if it fits beside its neighbour.
test.each([
  ['短', 8],
  ['2023-06-30 复测', 7],
])('the last of many labels is shown only where it has room: %s', (last, shown) => {
  expect(labelCategories(categories(14, last), 1030, 12).filter((lines) => lines.length > 0)).toHaveLength(shown);
});

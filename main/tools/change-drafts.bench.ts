/*
 * Times textChange on a text of about 64 MB, as a new file and with one changed line, beside the
 * bare cost of encoding that text.
 */
import { test } from 'vitest';
import { medianMs, reportFigure } from '../testing/bench.ts';
import { textChange } from './change-drafts.ts';

test('the diff of a 64 MB text, beside encoding it for the disk', async () => {
  const row = `${'12.345,'.repeat(9)}\n`;
  // A row has 9 × 7 + 1 = 64 characters, so 2 ** 25 / 64 gives 524,288 whole rows.
  const half = row.repeat(2 ** 25 / row.length);
  const before = `${half}old\n${half}`;
  const after = `${half}new\n${half}`;
  const bare = await medianMs(() => Buffer.from(after));
  for (const [name, content] of [
    ['new file', undefined],
    ['one changed line', before],
  ] as const) {
    const measured = await medianMs(() => textChange('a.csv', { exists: content !== undefined, content }, after));
    reportFigure({ name: `diff of 64 MB: ${name}`, measured, bare });
  }
});

import { expect, test } from 'vitest';
import { currentClock } from './shown-clock.ts';

test.each([
  ['stands for a quarter of an hour', '2026-03-01T10:00:00', '2026-03-01T10:14:59', true],
  ['then moves on', '2026-03-01T10:00:00', '2026-03-01T10:15:00', false],
  ['never shows yesterday', '2026-03-01T23:59:00', '2026-03-02T00:00:00', false],
  ['follows a clock that was set back', '2026-03-01T10:00:00', '2026-03-01T09:59:00', false],
])('the clock %s', (_rule, shownAt, now, stands) => {
  const shown = currentClock(undefined, new Date(shownAt));
  const next = currentClock(shown, new Date(now));
  expect(next === shown).toBe(stands);
  if (!stands) expect(next.text).toContain(new Date(now).toISOString());
});

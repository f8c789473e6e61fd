/*
 * Spreads a hundred kills over four drills and reports the figures of each.
 */
import { test } from 'vitest';
import { reportFigure } from '../../main/testing/bench.ts';
import { runKillDrill, type Victim } from './kill-drill.ts';

const TEN_KILLS: Victim[] = [
  'main',
  'browser',
  'main',
  'model service',
  'main, and again while it starts',
  'page',
  'main',
  'model service',
  'main',
  'browser',
];

test.for([1, 2, 3, 4])('a hundred kills, series %i of 4', async (series) => {
  const all = Array.from({ length: 10 }, () => TEN_KILLS).flat();
  // Ten rounds of the list are cut into slices of 25: series 2 takes indexes 25 to 49 and so
  // begins with 'page'.
  const { runs, ...counts } = await runKillDrill(all.slice((series - 1) * 25, series * 25));
  for (const [name, measured] of Object.entries({ ...counts, ...runs })) {
    reportFigure({ name: `kill drill ${series}: ${name}`, measured, unit: '' });
  }
});

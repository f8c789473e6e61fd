/*
 * Runs the drill once, one round per victim, with a fixed default seed.
 */
import { test } from 'vitest';
import { runKillDrill } from './kill-drill.ts';

const SEED = 1;

test('whatever is killed during runs, nothing confirmed is lost, done twice or left hanging', async () => {
  await runKillDrill(['main', 'browser', 'page', 'model service'], SEED);
});

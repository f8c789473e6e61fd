/*
 * Checks which files the deliverables block lists, and in what order, for an analysis run whose
 * script is known only as a change.
 */
import { expect, test } from 'vitest';
import { taskDeliverablesContext } from './task-deliverables.ts';

test('the script of an analysis is named before its report and results', () => {
  const run = 'analysis-runs/锌含量图/20260101';
  const files = ['analysis.py', 'analysis.ipynb', 'manifest.json', 'report.md', 'outputs/锌含量.png'];
  const context = taskDeliverablesContext({
    artifacts: ['说明.md', `${run}/report.md`, `${run}/outputs/锌含量.png`].map((path) => ({ path })),
    changes: files.map((file) => ({ path: `${run}/${file}` })),
  });
  // The pattern takes the bare path out of each list line. The notebook and the manifest, changed
  // but not delivered, must not appear.
  expect(context.match(/(?<=^- ").*(?="$)/gm)).toEqual([
    '说明.md',
    `${run}/analysis.py`,
    `${run}/report.md`,
    `${run}/outputs/锌含量.png`,
  ]);
});

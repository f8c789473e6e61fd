/*
 * Measures how long the output tools take and how long they hold the main loop, and reports each
 * figure with its aim. Where there is a plain counterpart, such as the bare script or
 * `JSON.stringify`, it is timed on the same input and reported beside the tool.
 */
import { join } from 'node:path';
import { test } from 'vitest';
import { longestHoldMs, medianMs, reportFigure } from '../testing/bench.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { toolWorkspace } from '../tools/testing.ts';
import { runStatisticalAnalysis } from './analysis-runtime.ts';
import { createScientificFigure } from './scientific-outputs.ts';
import { hasProgram, runProgram, trialFigure, trialPoster, trialReport, trialWorkbook } from './testing.ts';

const HOLD_AIM_MS = 50;
const times = <Item>(length: number, item: (index: number) => Item) =>
  Array.from({ length }, (_, index) => item(index));

/**
 * As many points as a chart accepts. The fractions in x and y make long numbers to write.
 */
const points = times(20_000, (index) => ({ x: index / 7, y: 6 + Math.sin(index / 50) }));
const largeFigure = { ...trialFigure, chartType: 'scatter', series: [{ name: '产量', points }] };

test.skipIf(!hasProgram('python3', '-V'))('a Python run beside its script started by hand', async () => {
  const { root, services } = toolWorkspace();
  // Both sides sleep the same second, so what the tool takes beyond the script is its own work.
  const input = { language: 'python', analysisName: '计时', purpose: '计时', script: 'import time; time.sleep(1)' };
  // Has to come first: it leaves the `rerun.sh` that is timed by hand, and names the interpreter
  // for the second setting.
  const { bundlePath, runtime } = await runStatisticalAnalysis(root, input, services);
  const bare = await medianMs(() => runProgram('sh', [join(root, bundlePath, 'rerun.sh')]), 3);
  const settings = { 'interpreter searched': {}, 'interpreter set': { pythonPath: runtime.command } };
  for (const [name, interpreters] of Object.entries(settings)) {
    const measured = await medianMs(() => runStatisticalAnalysis(root, input, services, interpreters), 3);
    reportFigure({ name: `Python run of a second, ${name}`, measured, bare, aim: 1.5 });
  }
  const hold = await longestHoldMs(() => runStatisticalAnalysis(root, input, services));
  reportFigure({ name: 'longest hold: Python run', measured: hold, aim: HOLD_AIM_MS });
});

test('a chart of 20,000 points beside JSON.stringify of its data', async () => {
  const root = temporaryFolder();
  const measured = await medianMs(() => createScientificFigure(root, largeFigure));
  const bare = await medianMs(() => JSON.stringify(largeFigure));
  reportFigure({ name: 'chart of 20,000 points', measured, bare, aim: 15 });
});

test('the longest hold of the main loop while tools write large files', async () => {
  const { run } = toolWorkspace();
  const content = times(100, () => trialFigure.caption).join('\n');
  // 100,000 cells, with texts in the even columns and numbers in the odd ones.
  const rows = times(10_000, (row) => times(10, (column) => (column % 2 ? row * column : `小区 ${row}`)));
  // Keyed by tool name, since the loop below passes each key to `run`.
  const large = {
    create_scientific_figure: largeFigure,
    create_academic_poster: trialPoster,
    create_professional_document: { ...trialReport, sections: times(80, () => ({ heading: '结果', content })) },
    create_data_workbook: { ...trialWorkbook, sheets: [{ name: '数据', rows }] },
  };
  for (const [tool, args] of Object.entries(large)) {
    reportFigure({
      name: `longest hold: ${tool}`,
      measured: await longestHoldMs(() => run(tool, args)),
      aim: HOLD_AIM_MS,
    });
  }
});

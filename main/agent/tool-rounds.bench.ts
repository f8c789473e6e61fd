import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { test, vi } from 'vitest';
import type { AgentEvent } from '../../contracts/run.ts';
import { medianMs, reportFigure } from '../testing/bench.ts';
import { calls, openEngine, read } from './testing/test-engine.ts';

const ROUNDS = 20;
const TASK_BYTES = 5_000_000;

class Stopwatch {
  totalMs = 0;
  count = 0;

  /** Gives the function that ends this lap. */
  start(): () => void {
    const startedAt = performance.now();
    return () => {
      this.totalMs += performance.now() - startedAt;
      this.count += 1;
    };
  }

  time(work: () => unknown): void {
    const stop = this.start();
    work();
    stop();
  }
}

test('what a round costs besides model and tool, with a task of 5 MB', { timeout: 300_000 }, async () => {
  const paths = Array.from({ length: ROUNDS }, (_, round) => `plot-${round}.md`);
  const files = Object.fromEntries(paths.map((path) => [path, '有机碳 12.5 g/kg']));
  const { store, taskId, journal, run, userDataPath } = await openEngine({ files });
  const detail = '已核对样点的有机碳与全氮记录。'.repeat(20);
  await store.updateTask(taskId, (task) => {
    for (let id = 0; id < TASK_BYTES / (Buffer.byteLength(detail) + 130); id++) {
      const row = { id: `row-${id}`, label: '读取', detail, createdAt: task.createdAt };
      task.activities.push({ ...row, status: 'completed', kind: 'read' });
    }
  });

  const [updates, entries, snapshots] = [new Stopwatch(), new Stopwatch(), new Stopwatch()];
  const updateTask = store.updateTask.bind(store);
  vi.spyOn(store, 'updateTask').mockImplementation((id, change) => {
    const stop = updates.start();
    return updateTask(id, change).finally(stop);
  });
  const onEvent = (event: AgentEvent) => {
    if (event.type === 'message-delta') return;
    entries.time(() => journal.appendEvent(event));
    snapshots.time(() => JSON.stringify(event));
  };
  const reads = paths.map((path) => calls(read(path)));
  const start = performance.now();
  const { task } = await run('处理项目', [...reads, '好。'], { onEvent });
  const runMs = performance.now() - start;

  const text = JSON.stringify(task);
  const serialiseMs = await medianMs(() => JSON.stringify(task));
  const writeMs = await medianMs(async () => {
    const file = await open(join(userDataPath, 'bare'), 'w');
    await file.writeFile(text);
    await file.sync();
    await file.close();
  });
  const each = ({ totalMs, count }: Stopwatch) => totalMs / count;
  const perRound = updates.count / ROUNDS;
  const rest = runMs - updates.totalMs - entries.totalMs - snapshots.totalMs;
  reportFigure({ name: 'engine: store updates in a round', measured: perRound, unit: 'updates' });
  reportFigure({
    name: 'engine: store update | serialise, write, sync',
    measured: each(updates),
    bare: serialiseMs + writeMs,
  });
  reportFigure({
    name: 'engine: journaled event | serialise, write, sync',
    measured: each(entries),
    bare: serialiseMs + writeMs,
  });
  reportFigure({ name: 'engine: snapshot for the windows | serialise', measured: each(snapshots), bare: serialiseMs });
  reportFigure({ name: 'engine: rest of a round (gates, spans, model, tool)', measured: rest / ROUNDS });
  reportFigure({ name: 'engine: whole round', measured: runMs / ROUNDS, bare: perRound * (serialiseMs + writeMs) });
});

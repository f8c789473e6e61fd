/*
 * Measures what ten tool rounds cost on a task with a 5 MB conversation, once in a store of that
 * size and once in one of 40 MB. The store is filled first, then the counters are started, the
 * scripted run is played and the counters are read, before the bare disk work is timed for
 * comparison. Figures are per round, except the longest hold.
 */
import { readFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { test, vi } from 'vitest';
import { diffJson } from '../../contracts/json-patch.ts';
import type { AgentEvent } from '../../contracts/run.ts';
import { writeSynced } from '../base/synced-write.ts';
import { loadHttpClient } from '../providers/provider-network.ts';
import { addConversation, summary } from '../store/testing/records.ts';
import { medianMs, reportFigure } from '../testing/bench.ts';
import { calls, openEngine, read } from './testing/test-engine.ts';

const ROUNDS = 10;
const MB = 1_000_000;

test.each([5, 40])('ten rounds on a task of 5 MB in a store of %i MB', async (megabytes) => {
  // A file of its own for each round, since identical calls are stopped at the fourth.
  const paths = Array.from({ length: ROUNDS }, (_, round) => `plot-${round}.md`);
  const files = Object.fromEntries(paths.map((path) => [path, '有机碳 12.5 g/kg']));
  // As at the start of the application.
  await loadHttpClient();
  const { store, taskId, journal, run, userDataPath } = await openEngine({ files });
  // Fills the rest of the store with tasks of 0.2 MB: for 40 MB that is (40 - 5) * 5 = 175 tasks,
  // for 5 MB none.
  const others = await Promise.all(Array.from({ length: (megabytes - 5) * 5 }, () => store.createTask()));
  await Promise.all(others.map(({ id }) => store.updateTask(id, (task) => addConversation(task, MB / 5))));
  await store.updateTask(taskId, (task) => {
    addConversation(task, 5 * MB);
    const messageIds = task.messages.map(({ id }) => id);
    task.contextSummary = summary('earlier', messageIds);
  });

  // As the run host does: the journal first, then the difference for the windows.
  let previous: AgentEvent | undefined;
  const onEvent = (event: AgentEvent) => {
    journal.appendEvent(event);
    if (event.type === 'message-delta') return;
    JSON.stringify(diffJson(previous, event));
    previous = event;
  };
  // The spy still calls the real method. It is set after the filling, so those writes are not
  // counted.
  const writes = vi.spyOn(store, 'persist');
  const delays = monitorEventLoopDelay({ resolution: 1 });
  const [start, cpuAtStart, loopAtStart] = [performance.now(), process.cpuUsage(), performance.eventLoopUtilization()];
  delays.enable();
  await run('处理项目', [...paths.map((path) => calls(read(path))), '好。'], { onEvent });
  delays.disable();
  const [wallMs, cpu] = [performance.now() - start, process.cpuUsage(cpuAtStart)];
  const loopMs = performance.eventLoopUtilization(loopAtStart).active;

  const bytes = readFileSync(store.filePath);
  const bareMs = await medianMs(async () => {
    await writeSynced(join(userDataPath, 'bare'), [bytes]);
    await copyFile(join(userDataPath, 'bare'), join(userDataPath, 'bare-copy'));
  });
  const name = `round in a store of ${megabytes} MB`;
  const writesInRound = writes.mock.calls.length / ROUNDS;
  reportFigure({ name: `${name}: store writes`, measured: writesInRound, unit: 'writes' });
  // The bare figure is the disk time alone for as many writes as a round made.
  reportFigure({ name: `${name} (bare: write, sync, copy)`, measured: wallMs / ROUNDS, bare: writesInRound * bareMs });
  // cpuUsage counts microseconds: 2,000,000 in all are 2,000 ms, or 200 ms a round.
  reportFigure({ name: `${name}: CPU of all threads`, measured: (cpu.user + cpu.system) / 1_000 / ROUNDS });
  reportFigure({ name: `${name}: loop busy`, measured: loopMs / ROUNDS });
  // The histogram holds nanoseconds. A maximum is not divided by the rounds.
  reportFigure({ name: `${name}: longest hold of the run`, measured: delays.max / 1e6, aim: 50 });
});

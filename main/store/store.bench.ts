/*
 * Measures how long store operations take and how long they hold the event loop, with stores of up
 * to 40 MB. Stores are filled with tasks of a known size, then each operation is timed over
 * several rounds and reported, in places beside a bare equivalent or with an aim. The last test
 * reports the outcome of a long kill drill instead of a time.
 */
import { readFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'vitest';
import { writeSynced } from '../base/synced-write.ts';
import { longestHoldMs, median, medianMs, reportFigure } from '../testing/bench.ts';
import { openTestStore } from '../testing/test-store.ts';
import { copyJson, type VeskStore } from './store.ts';
import { runKillDrill } from './testing/kill-drill.ts';
import { addConversation, unconfiguredVault } from './testing/records.ts';

const MB = 1_000_000;
const ROUNDS = 11;

async function addTask(store: VeskStore, bytes: number): Promise<string> {
  const { id } = await store.createTask();
  await store.updateTask(id, (task) => addConversation(task, bytes));
  return id;
}

/**
 * Five tasks of 200,000 bytes make up each megabyte, so a store of 10 MB gets 50 of them. They are
 * spread over many tasks so that no single one dominates.
 */
async function openStoreOf(megabytes: number) {
  const opened = await openTestStore();
  await Promise.all(Array.from({ length: megabytes * 5 }, () => addTask(opened.store, MB / 5)));
  return opened;
}

async function medianHoldMs(work: () => unknown): Promise<number> {
  const holds: number[] = [];
  // Rounds run one after another, since overlapping work would lengthen each other's holds. The
  // median keeps one slow round from setting the figure.
  for (let round = 0; round < ROUNDS; round++) holds.push(await longestHoldMs(work));
  return median(holds);
}

test.each([1, 10, 40])('a change of a small task in a store of %i MB', async (megabytes) => {
  const { store, folder } = await openStoreOf(megabytes);
  // The task that changes is empty, so differences between the three sizes come from the rest of
  // the store.
  const { id } = await store.createTask();
  const change = () => store.setTaskPinned(id, true);
  // Read once before timing, so that the bare figure covers only a synced write and a copy of as
  // many bytes as the document has.
  const bytes = readFileSync(store.filePath);
  async function writeAndCopy(): Promise<void> {
    await writeSynced(join(folder, 'bare'), [bytes]);
    await copyFile(join(folder, 'bare'), join(folder, 'bare-copy'));
  }

  const name = `store of ${megabytes} MB: small change`;
  reportFigure({ name: `${name}, loop held`, measured: await medianHoldMs(change), aim: 10 });
  // The second measurement starts after the first has ended, so the two do not compete for the
  // disk.
  const [measured, bare] = [await medianMs(change, ROUNDS), await medianMs(writeAndCopy, ROUNDS)];
  reportFigure({ name: `${name}, until on disk`, measured, bare, aim: 1.5 });
});

test('a task of 5 MB in a store of 40 MB', async () => {
  // 35 MB here and the task of 5 MB below add up to the 40 MB in the name.
  const { store, reopen } = await openStoreOf(35);
  const id = await addTask(store, 5 * MB);
  // Fetched once outside the timed work, so both copies below start from the same object.
  const task = store.getTask(id);
  const held = await medianHoldMs(() => store.setTaskPinned(id, true));
  reportFigure({ name: 'task of 5 MB: change, loop held', measured: held, aim: 50 });
  reportFigure({
    name: 'task of 5 MB: returned copy (bare: structuredClone)',
    measured: await medianMs(() => copyJson(task), ROUNDS),
    bare: await medianMs(() => structuredClone(task), ROUNDS),
  });

  reportFigure({
    name: 'store of 40 MB: text for a new window (bare: serialise)',
    measured: await medianMs(() => store.bootstrapText(unconfiguredVault)),
    bare: await medianMs(() => JSON.stringify(store.bootstrap()), 3),
  });
  reportFigure({ name: 'store of 40 MB: load, loop held', measured: await longestHoldMs(() => reopen()) });

  // Preparation and query are timed together. The first run includes preparing a store just
  // filled; the next figure repeats the same query after that.
  const search = () => store.prepareTaskSearch().then(() => store.searchTasks('soc 有机碳 不存在'));
  reportFigure({ name: 'store of 40 MB: first search, loop held', measured: await longestHoldMs(search), aim: 50 });
  reportFigure({ name: 'store of 40 MB: next search', measured: await medianMs(search), aim: 50 });
  reportFigure({
    name: 'store of 40 MB: load and first write (bare: read and parse)',
    measured: await medianMs(() => reopen(), 3),
    bare: await medianMs(() => JSON.parse(readFileSync(store.filePath, 'utf8')), 3),
  });
});

test('200 kills lose no confirmed change', async () => {
  reportFigure({ name: 'kill drill: 200 kills, all found again', measured: await runKillDrill(200), unit: 'changes' });
});

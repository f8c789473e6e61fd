/*
 * Tests that confirmed changes outlive a sudden end of the process. Each round starts a writer on
 * the same folder, kills it, reopens the store and looks for each id confirmed in this or an
 * earlier round.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect } from 'vitest';
import { openTestStore } from '../../testing/test-store.ts';
import restlessWriter from './restless-writer.ts?entry';

const MAX_LIFE_MS = 40;

/** Answers the ids of the changes that the process had confirmed. */
async function runUntilKilled(folder: string, isKilledWhileLoading: boolean): Promise<string[]> {
  const child = spawn(process.execPath, [restlessWriter, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Listens from the start, so that an early exit isn't missed.
  const closed = once(child, 'close');
  let output = '';
  const isUnderWay = new Promise<void>((resolve) => {
    child.stdout.on('data', (chunk: Buffer) => {
      output += chunk.toString();
      // The writer prints an empty line before it loads and ids afterwards. Any output will do for
      // a kill while loading; otherwise the first id is awaited.
      if (isKilledWhileLoading || output.trim()) resolve();
    });
  });
  // The race ends the wait if the writer exits by itself; the check for SIGKILL below then fails.
  await Promise.race([isUnderWay, closed]);
  await sleep(Math.random() * MAX_LIFE_MS);
  child.kill('SIGKILL');
  expect(await closed).toEqual([null, 'SIGKILL']);
  return output.split('\n').filter(Boolean);
}

/** Kills a writing process at random moments and restarts after each. Answers the number of confirmed changes. */
export async function runKillDrill(kills: number): Promise<number> {
  const { folder, reopen } = await openTestStore();
  const userDataPath = `${folder}/data`;
  const confirmed: string[] = [];
  for (let kill = 0; kill < kills; kill++) {
    // Each fifth round, starting with `kill` 4, aims at the loading phase.
    confirmed.push(...(await runUntilKilled(userDataPath, kill % 5 === 4)));
    const store = await reopen();
    const stored = new Set(store.liveTasks().flatMap(({ messages }) => messages.map(({ id }) => id)));
    expect(store.recoveryStatus().mode).toBe('normal');
    expect(confirmed.filter((id) => !stored.has(id))).toEqual([]);
    expect(readdirSync(userDataPath).filter((name) => name.endsWith('.tmp'))).toEqual([]);
  }
  return confirmed.length;
}

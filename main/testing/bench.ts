import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Figure {
  name: string;
  measured: number;
  /** The cost of the bare operation, measured in the same run. */
  bare?: number;
  /** With `bare` the highest ratio that is aimed at, without it the highest value. */
  aim?: number;
  unit?: string;
}

/** Prints one line: name, measured, bare, ratio, aim and whether the aim was met. */
export function reportFigure({ name, measured, bare, aim, unit = 'ms' }: Figure): void {
  const shown = (value: number) => (value >= 100 ? value.toFixed(0) : value.toFixed(2));
  const judged = bare === undefined ? measured : measured / bare;
  const cells = [name.padEnd(58), `${shown(measured)} ${unit}`];
  if (bare !== undefined) cells.push(`bare ${shown(bare)} ${unit}`, `ratio ${shown(judged)}`);
  if (aim !== undefined)
    cells.push(`aim ${aim}${bare === undefined ? ` ${unit}` : ''}`, judged <= aim ? 'ok' : 'short');
  process.stdout.write(`${cells.join('  ')}\n`);
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/** The median duration of `work` in milliseconds. */
export async function medianMs(work: () => unknown, rounds = 5): Promise<number> {
  const durations: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    durations.push(performance.now() - start);
  }
  return median(durations);
}

/** The longest time for which the event loop was held while `work` ran, in milliseconds. */
export async function longestHoldMs(work: () => unknown): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await sleep(5);
  await work();
  await sleep(5);
  delays.disable();
  return delays.max / 1e6;
}

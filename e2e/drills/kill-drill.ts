// Kills a process at a random moment of busy work, round after round, and holds the application to what it confirmed.

import { once } from 'node:events';
import { readFileSync, watch } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFailed, onTestFinished } from 'vitest';
import type { DesktopBridge } from '../../contracts/bridge.ts';
import type { Task } from '../../contracts/task.ts';
import { launchApp, type TestApp } from '../harness/app.ts';
import { browserPid, PATIENCE, rendererPids } from '../harness/attach.ts';
import { openErrands } from './errands.ts';
import { contentOf, createWorker, filesOf, jobOf, nextStep, promptOf, settledTasks } from './field-work.ts';

type Random = () => number;

/** A job's plan, command, outside call, two writes and two reads. */
const REQUESTS_PER_JOB = 7;
const LONGEST_START_MS = 800;
const LONGEST_OUTAGE_MS = 1_500;

function seededRandom(seed: number): Random {
  let state = seed;
  return () => (state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0) / 2 ** 32;
}

/** Each kills its victim and returns when the window works again. */
const KILLS = {
  main: (app: TestApp) => app.restart('SIGKILL'),
  async 'main, and again while it starts'(app: TestApp, random: Random) {
    await app.stop('SIGKILL');
    const starting = app.spawn();
    const exited = once(starting, 'exit');
    await sleep(random() * LONGEST_START_MS);
    starting.kill('SIGKILL');
    await exited;
    await app.start();
  },
  async browser(app: TestApp) {
    process.kill(await browserPid(app.browser), 'SIGKILL');
    await expect.poll(() => app.browser.isConnected(), PATIENCE).toBe(false);
    await app.attach();
  },
  async page(app: TestApp) {
    const crashed = app.page.waitForEvent('crash');
    for (const pid of await rendererPids(app.browser)) process.kill(pid, 'SIGKILL');
    await crashed;
    await app.browser.close();
    await app.attach();
  },
  async 'model service'({ model }: TestApp, random: Random) {
    await model.close();
    await sleep(random() * LONGEST_OUTAGE_MS);
    await model.listen();
  },
};

export type Victim = keyof typeof KILLS;

/** What the application has confirmed to the page during one round. */
interface Promises {
  /** The task of each accepted prompt. */
  jobs: Map<string, string>;
  notebook: { taskId: string; entries: number };
  /** By run: how it ended, and how many model requests had been made by then. */
  endings: Map<string, { type: string; requestCount: number }>;
}

export interface KillFigures {
  kills: number;
  killsDuringRuns: number;
  confirmedChanges: number;
  writtenFiles: number;
  commands: number;
  outsideCalls: number;
  runs: Record<string, number>;
  recoveredRuns: number;
}

/** Plays the user at the window, who approves everything, and reports the end of each run. */
function attendWindow(): void {
  const bridge: DesktopBridge = Reflect.get(window, 'quillfen');
  const stops = [
    bridge.onAgentEvent(({ type, runId }) => {
      if (type !== 'snapshot' && type !== 'message-delta') console.info('ended', runId, type);
    }),
    // The request fails when the kill comes between, and the run then asks again.
    bridge.onApprovalRequested(({ approvalId }) => {
      bridge.resolveApproval({ approvalId, approved: true }).catch(() => undefined);
    }),
  ];
  Reflect.get(window, 'stopAttending')?.();
  Object.assign(window, { stopAttending: () => stops.map((stop) => stop()) });
}

async function startRound(app: TestApp, round: number): Promise<Promises> {
  const promises: Promises = {
    jobs: new Map(),
    notebook: { taskId: (await app.call('createTask', '0')).id, entries: 0 },
    endings: new Map(),
  };
  app.page.removeAllListeners('console').on('console', (message) => {
    const [word, runId = '', type = ''] = message.text().split(' ');
    if (word === 'ended') promises.endings.set(runId, { type, requestCount: app.model.requests.length });
  });
  await app.page.evaluate(attendWindow);
  const workers = [await createWorker(app), await createWorker(app), await createWorker(app, 'confirm-writes')];
  for (const [index, taskId] of [...workers, ...workers.slice(0, 1)].entries()) {
    const job = `r${round}j${index}`;
    await app.call(index < workers.length ? 'startRun' : 'queueFollowUp', { taskId, prompt: promptOf(job) });
    promises.jobs.set(job, taskId);
  }
  return promises;
}

/** Renames a task without pause, so that every kill falls close behind a confirmed change. */
async function keepNotebook(app: TestApp, { notebook }: Promises, isOver: () => boolean): Promise<void> {
  while (!isOver()) {
    await app.call('renameTask', notebook.taskId, `${notebook.entries + 1}`);
    notebook.entries += 1;
  }
}

/** A follow-up that a kill caught between two runs stays in its queue, and the user sends it on. */
async function finishRound(app: TestApp): Promise<Task[]> {
  const tasks = await settledTasks(app);
  const waiting = tasks.find(({ pendingMessages }) => pendingMessages);
  if (!waiting) return tasks;
  // Refused when the application has just sent it itself.
  await app.call('startNextFollowUp', waiting.id).catch(() => undefined);
  return finishRound(app);
}

function checkJob(app: TestApp, task: Task | undefined, job: string, { endings }: Promises): string {
  const prompts = task?.messages.filter(({ role, content }) => role === 'user' && content === promptOf(job));
  expect(prompts, `${job} is sent once`).toHaveLength(1);
  const runId = prompts?.[0]?.runId ?? '';
  const answers = task?.messages.filter((message) => message.role === 'assistant' && message.runId === runId);
  const status = answers?.map((answer) => answer.status).join() ?? '';
  expect(status, `${job} has one ended answer`).toMatch(/^(completed|failed|interrupted)$/);

  const ending = endings.get(runId);
  if (ending) {
    expect(status, `${job} keeps its end`).toBe(ending.type);
    expect(app.model.requests.slice(ending.requestCount).map(jobOf), `${job} stays ended`).not.toContain(job);
  }
  const changed = task?.changes.filter((change) => change.runId === runId).map(({ path }) => path) ?? [];
  expect(changed, `${job} lists each change once`).toEqual(
    filesOf(job).slice(0, status === 'completed' ? undefined : changed.length),
  );
  for (const file of changed) expect(readFileSync(join(app.workspace, file), 'utf8')).toBe(contentOf(file));
  return status;
}

/** A file is put in place by one rename, which the system reports whoever dies afterwards. */
function countWrites(folder: string): Map<string, number> {
  const writes = new Map<string, number>();
  const watcher = watch(folder, (_, name) => {
    if (name?.endsWith('.txt')) writes.set(name, (writes.get(name) ?? 0) + 1);
  });
  onTestFinished(() => watcher.close());
  return writes;
}

/** `QUILLFEN_DRILL_SEED` repeats the moments of an earlier drill. */
export async function runKillDrill(victims: Victim[], defaultSeed = Date.now() % 1_000_000): Promise<KillFigures> {
  const seed = Number(process.env.QUILLFEN_DRILL_SEED ?? defaultSeed);
  let stage = 'the first start';
  // At once, because the runner's own report comes only after the last series.
  onTestFailed(({ task }) => {
    const reasons = task.result?.errors?.map(({ message }) => message).join('\n');
    process.stdout.write(`The kill drill with QUILLFEN_DRILL_SEED=${seed} failed at ${stage}:\n${reasons}\n`);
  });
  const random = seededRandom(seed);
  const app = await launchApp({ script: [], env: { QUILLFEN_EXECUTION_BACKEND: 'local-approved' } });
  const errands = await openErrands(app);
  app.model.answerWith((request) => nextStep(request, errands.of(jobOf(request))));
  const writes = countWrites(app.workspace);
  const figures: KillFigures = {
    kills: 0,
    killsDuringRuns: 0,
    confirmedChanges: 0,
    writtenFiles: 0,
    commands: 0,
    outsideCalls: 0,
    runs: {},
    recoveredRuns: 0,
  };

  for (const [round, victim] of victims.entries()) {
    stage = `round ${round} (${victim})`;
    const firstRequest = app.model.requests.length;
    const promises = await startRound(app, round);
    let isKilled = false;
    // Its last request dies with the victim.
    keepNotebook(app, promises, () => isKilled).catch(() => undefined);
    // Measured in the model's requests, the moment falls among the runs on a machine of any speed.
    await app.model.request(firstRequest + Math.floor(random() * promises.jobs.size * REQUESTS_PER_JOB));
    await sleep(random() * 60);
    figures.killsDuringRuns += Number(promises.endings.size < promises.jobs.size);
    const killed = KILLS[victim](app, random);
    isKilled = true;
    await killed;

    const { entries } = promises.notebook;
    const tasks = new Map((await finishRound(app)).map((task) => [task.id, task]));
    expect(Number(tasks.get(promises.notebook.taskId)?.title), `round ${round}`).toBeGreaterThanOrEqual(entries);
    for (const [job, taskId] of promises.jobs) {
      const status = checkJob(app, tasks.get(taskId), job, promises);
      if (victim === 'browser' || victim === 'page') expect(status, `${job} outlives the window`).toBe('completed');
      if (status === 'completed') for (const done of Object.values(errands.done())) expect(done).toContain(job);
      figures.runs[status] = (figures.runs[status] ?? 0) + 1;
      const starts = app.model.requests
        .slice(firstRequest)
        .filter((request) => jobOf(request) === job && request.toolResults.length === 0);
      figures.recoveredRuns += Number(starts.length > 1);
    }
    expect(
      [...writes].filter(([, count]) => count > 1),
      'files that were written twice',
    ).toEqual([]);
    for (const [kind, jobs] of Object.entries(errands.done())) {
      expect(
        jobs.filter((job, index) => jobs.indexOf(job) < index),
        `${kind} that were repeated`,
      ).toEqual([]);
    }
    figures.kills += 1;
    figures.confirmedChanges += entries + promises.jobs.size;
  }
  expect(writes.size).toBeGreaterThan(0);
  const { commands, outsideCalls } = errands.done();
  return { ...figures, writtenFiles: writes.size, commands: commands.length, outsideCalls: outsideCalls.length };
}

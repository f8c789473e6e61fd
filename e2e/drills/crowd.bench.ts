// Fifty long tasks: starting, working beside them, and quitting in the middle of it.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TaskMessage } from '../../contracts/task.ts';
import { STORE_FILE } from '../../main/store/store.ts';
import { median, medianMs, reportFigure } from '../../main/testing/bench.ts';
import { launchApp } from '../harness/app.ts';
import { sampleAnswer } from '../harness/long-conversation.ts';
import { storeTasks } from '../harness/many-tasks.ts';
import { conversation } from '../harness/user.ts';
import { createWorker, promptOf, settledTasks, workingModel } from './field-work.ts';

const TASKS = 50;
const MESSAGES = 200;

/**
 * Builds completed turns of a question and an answer that share a run id. Indexes 198 and 199 both
 * give turn 100, so 200 messages end with the hundredth turn, which the test waits for after the
 * start.
 */
function longConversation(task: number): TaskMessage[] {
  return Array.from({ length: MESSAGES }, (_, index) => {
    const turn = Math.floor(index / 2) + 1;
    const shared = { id: `${task}-${index}`, runId: `${task}-run-${turn}`, createdAt: new Date().toISOString() };
    return index % 2 === 0
      ? { ...shared, status: 'completed', role: 'user', content: `比较第 ${turn} 组处理的碳储量。` }
      : { ...shared, status: 'completed', role: 'assistant', content: sampleAnswer(turn) };
  });
}

test(`${TASKS} tasks of ${MESSAGES} messages`, async () => {
  const app = await launchApp({ script: workingModel });
  // Times a single pass, because work such as starting runs or quitting changes the application
  // and can't be repeated under the same conditions.
  const time = async (name: string, work: () => unknown, aim?: number) =>
    reportFigure({ name: `50 long tasks: ${name}`, measured: await medianMs(work, 1), aim });
  await app.stop();
  // Taken before the long tasks are stored, as the baseline for the start with the full store.
  const bare = await medianMs(() => app.start(), 1);
  const tasks = Array.from({ length: TASKS }, (_, at) => ({ title: `长期试验 ${at}`, messages: longConversation(at) }));
  await storeTasks(app, ['黑土'], tasks);
  await app.stop();
  reportFigure({
    name: '50 long tasks: store',
    measured: statSync(join(app.userData, STORE_FILE)).size / 1e6,
    unit: 'MB',
  });
  reportFigure({
    name: '50 long tasks: start, beside an empty store',
    measured: await medianMs(() => app.start(), 1),
    bare,
  });

  await conversation(app.page).getByText('第 100 轮').waitFor();
  await time('open another one', async () => {
    await app.page.getByText('长期试验 2', { exact: true }).first().click();
    await app.page.locator('.task > header', { hasText: '长期试验 2' }).waitFor();
  });
  await time('search all of them', () => app.call('searchTasks', '第 77 组'));

  const workers = ['task-0', 'task-1', 'task-2', 'task-3'];
  // Full access lets these runs write without waiting for an approval.
  for (const taskId of workers) {
    await app.call('updateTaskPreferences', { taskId, preferences: { autonomyMode: 'full-access' } });
  }
  const answerTimes: number[] = [];
  await time('four runs of six rounds at once', async () => {
    for (const taskId of workers) await app.call('startRun', { taskId, prompt: promptOf(taskId) });
    // Each run makes six requests: for the plan, two writes, two reads and the closing text. Until
    // all 24 have come in, a small request is timed over and over, to show how long the
    // application keeps others waiting meanwhile.
    while (app.model.requests.length < workers.length * 6)
      answerTimes.push(await medianMs(() => app.call('listAutomations'), 1));
    const ended = (await settledTasks(app)).filter(({ id }) => workers.includes(id));
    expect(ended.map(({ status }) => status)).toEqual(workers.map(() => 'completed'));
  });
  reportFigure({ name: '50 long tasks: a request meanwhile, median', measured: median(answerTimes) });
  reportFigure({ name: '50 long tasks: a request meanwhile, slowest', measured: Math.max(...answerTimes) });

  const asking = await createWorker(app, 'confirm-writes');
  await app.call('startRun', { taskId: asking, prompt: promptOf('asking') });
  await app.waitForTask(asking, ({ status }) => status === 'waiting_approval');
  // From here on the model never answers, so runs started below are still open at the quit.
  app.model.answerWith(() => new Promise(() => undefined));
  const requestCount = app.model.requests.length;
  for (const taskId of [...workers, 'task-4']) await app.call('startRun', { taskId, prompt: promptOf('held') });
  // Requests are counted from zero, so this waits for the fourth new one. Five runs were asked
  // for, which leaves one without a request of its own.
  await app.model.request(requestCount + 3);
  await time('quit during four runs, an approval and a queued start', () => app.stop(), 5_000);

  await app.start();
  const stored = (await app.call('bootstrap')).tasks;
  expect(stored.filter(({ status }) => status === 'interrupted')).toHaveLength(5);
  // The workers' conversations have grown beyond their 200 messages, so the check asks for at
  // least that many. The task that waited for approval stays far below and isn't counted.
  expect(stored.filter(({ messages }) => messages.length >= MESSAGES)).toHaveLength(TASKS);
});

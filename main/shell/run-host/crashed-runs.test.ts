import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { TaskStatus } from '../../../contracts/task.ts';
import { prepareQueuedAgentTurn, queueAgentTurn } from '../../agent/agent.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../../agent/run-journal.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { reconcileJournal } from './crashed-runs.ts';

test.each<[inJournal: TaskStatus | undefined, afterwards: TaskStatus]>([
  [undefined, 'queued'],
  ['running', 'queued'],
  ['interrupted', 'queued'],
  ['completed', 'interrupted'],
  ['failed', 'interrupted'],
])('a run that the store holds as started and the journal as %s becomes %s', async (inJournal, afterwards) => {
  const { store, folder, reopen } = await openTestStore();
  const journal = new RunJournal(join(folder, RUN_JOURNAL_FILE));
  await journal.initialize();
  onTestFinished(() => journal.close());
  const { id: taskId } = await store.createTask();
  const { runId } = await queueAgentTurn(store, taskId, '你好');
  await prepareQueuedAgentTurn(store, taskId);
  if (inJournal) journal.startRun(runId, taskId, inJournal);

  const restarted = await reopen();
  await reconcileJournal(restarted, journal);
  expect(restarted.getTask(taskId)?.status).toBe(afterwards);
});

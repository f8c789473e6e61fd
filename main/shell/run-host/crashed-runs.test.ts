/*
 * Checks how runs left open by a killed application are treated at the next start. Each test
 * builds a store and a journal on disk, brings a run to a certain point, reopens the store as a
 * restart would and reconciles the two. The first test looks at the task's status afterwards, the
 * second at whether a tool call counts as already done.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentEvent } from '../../../contracts/run.ts';
import type { TaskStatus } from '../../../contracts/task.ts';
import { prepareQueuedAgentTurn, queueAgentTurn } from '../../agent/agent.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../../agent/run-journal.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { Approvals } from './approvals.ts';
import { reconcileJournal } from './crashed-runs.ts';

// The journal decides. A run it holds as ended by itself is not repeated, while one that was
// running, interrupted or unknown to it goes back to the queue.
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
  // Preparing the turn makes the store hold the run as started, which is the state a crash leaves
  // behind.
  await prepareQueuedAgentTurn(store, taskId);
  // The undefined row leaves the journal without the run, so reconciling falls back on the number
  // of activities in the store. This run has done no work and may start again.
  if (inJournal) journal.startRun(runId, taskId, inJournal);

  const restarted = await reopen();
  await reconcileJournal(restarted, journal);
  expect(restarted.getTask(taskId)?.status).toBe(afterwards);
});

test.each([
  ['still waited for its user has done nothing', false, { reused: false }],
  ['had been approved is in doubt', true, { reused: true, status: 'uncertain' }],
])('a call that %s when the application was killed', async (_, isApproved, afterwards) => {
  const { store, folder, reopen } = await openTestStore();
  const journal = new RunJournal(join(folder, RUN_JOURNAL_FILE));
  await journal.initialize();
  onTestFinished(() => journal.close());
  const { id: taskId } = await store.createTask();
  const { runId } = await queueAgentTurn(store, taskId, '产量减 2');
  const turn = await prepareQueuedAgentTurn(store, taskId);
  const toolName = 'run_workspace_command';
  // Repeated calls differ only in toolCallId, as when a restarted run asks for the same action
  // again.
  const begin = (toolCallId: string) =>
    journal.beginEffect({ runId, taskId, stepIndex: 1, toolCallId, toolName, arguments: {}, sideEffect: true });
  // The effect is entered before the approval is requested, so the journal holds an open call in
  // both rows.
  begin('1');

  const onParked = vi.fn();
  const windows = { broadcast() {}, notifyAboutTask() {} };
  const approvals = new Approvals({ store, runJournal: journal, windows, onParked });
  const run = { turn, sink: (event: AgentEvent) => journal.appendEvent(event), signal: new AbortController().signal };
  // Not awaited: in the first row nobody answers, and the promise stays pending as it would in a
  // killed process.
  void approvals.requestApproval(run, { title: '运行命令', description: '', toolName, arguments: {} });
  // The approval id can be read and settled once the run is parked.
  await vi.waitFor(() => expect(onParked).toHaveBeenCalled());
  const approvalId = store.getTask(taskId)?.approvals[0]?.id ?? '';
  if (isApproved) await approvals.settleApproval(approvalId, 'approved', 'task-card');

  await reconcileJournal(await reopen(), journal);
  // The same call under a new id shows the verdict. Unapproved, it counts as fresh and may run;
  // approved, it may have taken effect, so the earlier entry returns as uncertain.
  expect(begin('2')).toMatchObject(afterwards);
});

// A page that loads while a run's request is being stored already shows it, so the answer can come before the write ends.

import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { prepareQueuedAgentTurn, queueAgentTurn } from '../../agent/agent.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../../agent/run-journal.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { Approvals } from './approvals.ts';
import { QuestionCards } from './question-cards.ts';

/**
 * Brings a run to the point where it may ask its user something: queued, entered in the journal as
 * running, and prepared. The windows and the sink do nothing, since the tests look only at the
 * answer and the stored task.
 */
async function startRun() {
  const { store, folder } = await openTestStore();
  const runJournal = new RunJournal(join(folder, RUN_JOURNAL_FILE));
  await runJournal.initialize();
  onTestFinished(() => runJournal.close());
  const { id: taskId } = await store.createTask();
  runJournal.startRun((await queueAgentTurn(store, taskId, '你好')).runId, taskId, 'running');
  const turn = await prepareQueuedAgentTurn(store, taskId);
  const windows = { broadcast() {}, notifyAboutTask() {} };
  return {
    run: { turn, sink() {}, signal: new AbortController().signal },
    parts: { store, runJournal, windows, onParked() {} },
    // Reads the store at each call, so a test sees the request as soon as the store shows it.
    shownTask: () => store.getTask(taskId),
  };
}

// The request is deliberately not awaited. The approval's id is read and settled straight away,
// while the first write may still be under way; the decision must nevertheless reach the waiting
// promise, and the task must return to 'running' instead of being left at 'waiting_approval' by
// the earlier write.
test('an approval counts that is given while it is being stored', async () => {
  const { run, parts, shownTask } = await startRun();
  const approvals = new Approvals(parts);
  const draft = { title: '运行命令', description: 'ls', toolName: 'run_command', arguments: {} };
  const decision = approvals.requestApproval(run, draft);
  const task = await approvals.settleApproval(shownTask()?.approvals[0]?.id ?? '', 'approved', 'task-card');
  expect([await decision, task.status, task.approvals[0]?.status]).toEqual([true, 'running', 'approved']);
});

// The same race for question cards, which have their own request and settle methods. The submitted
// answers must arrive whole, with dismissed false, and the task must be running again.
test('an answer counts that is given while its card is being stored', async () => {
  const { run, parts, shownTask } = await startRun();
  const cards = new QuestionCards(parts);
  const questions = [{ id: 'crop', header: '作物', question: '哪种作物？', options: [], allowCustom: true }];
  // Left pending on purpose: awaiting it here would block the test, because the answer is given
  // only further down.
  const response = cards.requestUserInput(run, { title: '范围', questions });
  const answers = { crop: '冬小麦' };
  const task = await cards.settleUserInput(
    shownTask()?.userInputRequests[0]?.id ?? '',
    'submitted',
    answers,
    'question-card',
  );
  expect([await response, task.status]).toEqual([{ answers, dismissed: false }, 'running']);
});

/*
 * Drives a RunJournal on a real SQLite file, through its public methods and a second, raw
 * connection that reads or alters the tables underneath. Each test gets its own folder from
 * openJournal. Closing and initialising the same journal stands for a restart, since the file
 * stays while the connection and the unwritten tasks go.
 */
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import type { TaskStatus } from '../../contracts/task.ts';
import { newTask } from '../store/tasks/new-task.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { RUN_JOURNAL_FILE, RunJournal } from './run-journal.ts';

const ids = { runId: 'run', taskId: 'task' };
const taskIn = (status: TaskStatus) => newTask({ title: '任务', workspacePath: '.', professionalProfile: '', status });
const result = { output: '完成', label: '写入', detail: '', kind: 'write' } as const;

async function openJournal() {
  // Each reading of the clock is one millisecond after the last (0, 1, 2), so no two readings tie.
  let ms = 0;
  const journal = new RunJournal(join(temporaryFolder(), 'nested', RUN_JOURNAL_FILE), () => ms++);
  await journal.initialize();
  // Opened only after initialize(), because better-sqlite3 doesn't create a missing folder such as
  // "nested".
  const file = new Sqlite(journal.filePath);
  onTestFinished(() => {
    file.close();
    journal.close();
  });
  return { journal, file, rows: (sql: string) => file.prepare(sql).raw().all() };
}

test('an older file is migrated, and a newer one is refused', async () => {
  const { journal, file, rows } = await openJournal();
  // Joining turns each inner row into "from,to", so the rows [0, 1] and [1, 2] read "0,1 1,2".
  const migrations = () => rows('SELECT from_version, version FROM schema_migrations').join(' ');
  expect(migrations()).toBe('0,1 1,2 2,3');
  journal.close();
  expect(() => journal.spans('run')).toThrow('运行日志尚未初始化。');

  // Takes the file back to version 1 through the raw connection, which outlives the journal's.
  // Only the steps 1 to 2 and 2 to 3 run again, so the row for 0 to 1 stays gone.
  file.exec('DROP TABLE trace_spans; DELETE FROM schema_migrations; PRAGMA user_version = 1');
  await journal.initialize();
  expect([migrations(), journal.spans('run')]).toEqual(['1,2 2,3', []]);
  // initialize() keeps a connection that is already open, so without this close the changed
  // version wouldn't be read.
  journal.close();
  file.exec('PRAGMA user_version = 4');
  await expect(journal.initialize()).rejects.toThrow('运行日志数据库版本 4 高于当前支持版本 3。');
});

test('events carry a run to its end, and only the latest copy of the task is kept', async () => {
  const { journal, rows } = await openJournal();
  journal.appendEvent({ ...ids, type: 'snapshot', task: taskIn('waiting_approval') });
  expect(journal.incompleteRuns()).toMatchObject([{ ...ids, status: 'waiting_approval', latestCheckpointSequence: 1 }]);
  journal.checkpoint('run', 'task', 'tool-result', { round: 1 });
  journal.appendEvent({ ...ids, type: 'message-delta', messageId: 'm', delta: '字' });
  // The event is called "failed", but the run ends with the status of the task it carries.
  const task = taskIn('budget_exhausted');
  journal.appendEvent({ ...ids, type: 'failed', message: '超出', retryable: true, task });

  // Run id, task id and type aren't in the payload, and the ending event holds the task's status
  // in place of the task. slice(1) skips the snapshot.
  expect(rows('SELECT payload_json FROM run_events').flat().slice(1)).toEqual([
    '{"messageId":"m","delta":"字"}',
    '{"message":"超出","retryable":true,"status":"budget_exhausted"}',
  ]);
  // Sequence 1 is the snapshot, whose task waited in memory and was dropped when the failed event
  // brought a newer copy. The text delta made no checkpoint.
  expect(rows('SELECT state_json FROM checkpoints ORDER BY sequence').flat()).toEqual([
    'null',
    '{"round":1}',
    JSON.stringify(task),
  ]);
  expect(journal.incompleteRuns()).toEqual([]);
  expect(journal.diagnostics('task')).toMatchObject({
    status: 'budget_exhausted',
    endedAt: expect.any(String),
    latestCheckpoint: { sequence: 3, phase: 'failed' },
    spans: [{ spanId: 'run:run', status: 'error', attributes: { 'quillfen.run.status': 'budget_exhausted' } }],
  });
  // Without a run id, diagnostics follow the task's latest run; with one, the run must also belong
  // to the given task.
  journal.startRun('later', 'task');
  expect(journal.diagnostics('task')?.runId).toBe('later');
  expect(journal.diagnostics('other', 'run')).toBeUndefined();
});

test('a run keeps its newest 200 checkpoints', async () => {
  const { journal } = await openJournal();
  // The 201st write pushes out the oldest checkpoint, while numbering goes on: 200 remain and the
  // newest is number 201.
  for (let round = 1; round <= 201; round++) journal.checkpoint('run', 'task', 'model-response', { round });
  expect(journal.diagnostics('task', 'run')?.checkpointCount).toBe(200);
  expect(journal.latestCheckpoint('run')).toMatchObject({ sequence: 201, state: { round: 201 } });
});

test('a receipt keeps a request from acting twice, also after a restart', async () => {
  const { journal } = await openJournal();
  const begin = (toolCallId: string, toolArguments: unknown, runId = 'run') =>
    journal.beginEffect({
      ...ids,
      runId,
      stepIndex: 1,
      toolCallId,
      toolName: 'write',
      arguments: toolArguments,
      sideEffect: true,
    });

  // The key is run id and call id. The next call has the same arguments with their keys in another
  // order, even inside the array, and still counts as the same request.
  expect(begin('a', { x: 1, y: [{ p: 1, q: 2 }] })).toMatchObject({ idempotencyKey: 'run:a', reused: false });
  expect(begin('a', { y: [{ q: 2, p: 1 }], x: 1 })).toMatchObject({ status: 'started', reused: true });
  expect(() => begin('a', {})).toThrow('工具调用 a 的幂等键已绑定到不同参数，已拒绝重复执行。');
  journal.completeEffect('run:a', result);
  // A completed receipt is final: this call and the drop after it change nothing and don't throw,
  // as the stored result below shows.
  journal.markEffectUncertain('run:a', 'late');
  journal.dropEffect('run:a');
  journal.close();
  await journal.initialize();
  // A new call id with the same arguments finds the receipt of call "a", read from the file after
  // the restart.
  expect(begin('b', { x: 1, y: [{ p: 1, q: 2 }] })).toMatchObject({ idempotencyKey: 'run:a', execution: result });

  // Dropping the started receipt of "c" frees its arguments for "d". The other run isn't held back
  // by the receipt of "d", as receipts count within one run.
  journal.dropEffect(begin('c', {}).idempotencyKey);
  expect([begin('d', {}).reused, begin('d', {}, 'another').reused]).toEqual([false, false]);
  journal.markEffectUncertain('run:d', new Error('断开'));
  expect(() => journal.completeEffect('run:d', result)).toThrow('工具副作用收据 run:d 不在可完成状态。');
  expect(journal.effectReceipts('run')).toMatchObject([
    { status: 'completed' },
    { status: 'uncertain', error: '断开' },
  ]);
});

test('a span ends once and holds no secrets', async () => {
  const { journal } = await openJournal();
  // The first three keys are left out whatever their value, as is contentType at the end. The long
  // text is cut to 2,000 characters, and the later round replaces the earlier one.
  const attributes = { apiKey: 'k', Authorization: 'k', user_prompt: 'k', long: 'x'.repeat(5_000), round: 1 };
  const spanId = journal.startSpan({ ...ids, name: 'tool.read', attributes });
  journal.endSpan(spanId, 'error', { round: 2, contentType: 'k' }, new Error('失败'));
  // Neither a second end nor an empty id throws, and the first outcome stands.
  journal.endSpan(spanId, 'ok');
  journal.endSpan('', 'ok');
  const spans = journal.spans('run');
  expect(spans).toMatchObject([{ parentSpanId: 'run:run', kind: 'internal', status: 'error', error: '失败' }]);
  expect(spans[0]?.attributes).toEqual({ long: 'x'.repeat(2_000), round: 2 });
});

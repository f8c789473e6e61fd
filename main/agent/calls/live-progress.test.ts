/*
 * Checks `LiveProgress` against the run of an opened attempt, whose `emit` is replaced to collect
 * the first activity row of each event that carries a task.
 */
import { expect, test } from 'vitest';
import type { RetrievalPhase, RetrievalProgress } from '../../../contracts/retrieval.ts';
import type { AgentEvent } from '../../../contracts/run.ts';
import { openAttempt } from '../testing/test-attempt.ts';
import { LiveProgress } from './live-progress.ts';

function report(phase: RetrievalPhase): RetrievalProgress {
  const counts = { completedSources: 0, totalSources: 1, discovered: 0, publisherVerified: 0 };
  const sources = [{ source: 'crossref', label: 'Crossref', status: 'running' as const, queryUrl: 'https://a.org' }];
  return { phase, query: '土壤', message: phase, sources, verificationCompleted: 0, verificationTotal: 0, ...counts };
}

test('while one report is stored only the newest waits, and none follows the end of the call', async () => {
  const { run } = (await openAttempt('你好')).attempt;
  const rows: unknown[] = [];
  const emit = (event: AgentEvent) => 'task' in event && rows.push(event.task.activities[0]);
  const progress = new LiveProgress({ ...run, emit }, run.prepared.activityId);

  // Queued without waiting in between: `searching` is taken up for storing at once, `reading`
  // waits and is replaced by `verifying`. Hence two rows for three reports.
  for (const phase of ['searching', 'reading', 'verifying'] as const)
    progress.queueRetrievalProgress(report(phase), 'literature');
  await progress.close();
  // Comes after `close`, so it is dropped; a third row would fail the match below, which also
  // compares the array's length.
  progress.queueRetrievalProgress(report('completed'), 'literature');
  await progress.close();

  expect(rows).toMatchObject([
    {
      label: '正在检索专业数据库',
      research: { mode: 'literature', sources: [{ id: 'crossref', url: 'https://a.org' }] },
    },
    { label: '正在回查期刊官网', detail: 'verifying' },
  ]);
});

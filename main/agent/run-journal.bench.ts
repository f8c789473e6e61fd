/*
 * Sets the cost of journal writes beside a bare baseline that serialises the same value and hands
 * it to writeSynced. One journal takes large snapshots first and small text deltas after them, all
 * under one run id, so the deltas are timed on a file that already holds the snapshots. The size
 * is read last, from the closed journal.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { writeSynced } from '../base/synced-write.ts';
import { newTask } from '../store/tasks/new-task.ts';
import { addConversation } from '../store/testing/records.ts';
import { medianMs, reportFigure } from '../testing/bench.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { RUN_JOURNAL_FILE, RunJournal } from './run-journal.ts';

/**
 * The last figure names this count too, so a change here alters the timings and the file size
 * together.
 */
const EVENTS = 41;

test('events of a run on a task of 5 MB', async () => {
  const folder = temporaryFolder();
  const journal = new RunJournal(join(folder, RUN_JOURNAL_FILE));
  await journal.initialize();
  const task = newTask({ title: '任务', workspacePath: folder, professionalProfile: '', status: 'running' });
  addConversation(task, 5_000_000);
  const ids = { runId: 'run', taskId: task.id };
  const bareMs = (value: unknown) => medianMs(() => writeSynced(join(folder, 'bare'), JSON.stringify(value)), EVENTS);

  reportFigure({
    name: 'journal: snapshot of 5 MB (bare: serialise and sync)',
    measured: await medianMs(() => journal.appendEvent({ ...ids, type: 'snapshot', task }), EVENTS),
    bare: await bareMs(task),
  });
  const delta = { ...ids, type: 'message-delta', messageId: 'm', delta: '有机碳' } as const;
  reportFigure({
    name: 'journal: text delta (bare: serialise and sync)',
    measured: await medianMs(() => journal.appendEvent(delta), EVENTS),
    bare: await bareMs(delta),
  });
  // Closing writes out the snapshot task still held in memory, so the measured size includes it.
  journal.close();
  reportFigure({
    name: `journal: file after ${EVENTS} snapshots`,
    measured: statSync(journal.filePath).size / 1e6,
    unit: 'MB',
  });
});

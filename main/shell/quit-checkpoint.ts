/*
 * Ends the application in order: it marks active runs as interrupted, closes the services one by
 * one and exits with code 0. The tasks are marked before the runs are aborted, and the store is
 * flushed late, so that the marks are kept. The function from createQuit remembers when quitting
 * began and uses that to judge any further request.
 */
import type { Task } from '../../contracts/task.ts';
import type { ActiveRun } from './run-host/run-queue.ts';
import type { Shell } from './shell.ts';

const INTERRUPTED_DETAIL = '应用退出前已安全建立中断点；为避免重复执行工具，请确认后重新运行。';
/** A terminal sends Ctrl+C to npm and to main, and npm passes its own on: that is one request, not two. */
const REPEAT_AFTER_MS = 500;

function interruptRun(task: Task, runId: string): void {
  // A run still waiting in the queue is left as it is, with its queuedRun intact. A task whose
  // active run is another one isn't touched either.
  const hasNotStarted = task.status === 'queued' && task.queuedRun !== undefined;
  if (task.activeRunId !== runId || hasNotStarted) return;
  task.status = 'interrupted';
  delete task.activeRunId;
  delete task.queuedRun;
  for (const message of task.messages) {
    if (message.runId === runId && message.status === 'streaming') message.status = 'interrupted';
  }
  for (const activity of task.activities) {
    if (activity.runId !== runId || activity.status !== 'running') continue;
    // The activity is left waiting, not ended, because its tool may already have had an effect;
    // the detail asks the user to confirm before running again.
    activity.status = 'waiting';
    activity.detail = INTERRUPTED_DETAIL;
  }
}

async function checkpointRun({ store, runJournal }: Shell, { taskId, runId }: ActiveRun): Promise<void> {
  await store.updateTask(taskId, (task) => interruptRun(task, runId));
  runJournal.finishRun(runId, 'interrupted');
}

/** No failing step keeps the later ones from running. */
async function attempt(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error('A step of quitting failed', error);
  }
}

async function passCheckpoint(shell: Shell): Promise<void> {
  shell.stopAutomationTimer?.();
  // The runs returned here are the ones to checkpoint below.
  const runs = shell.runs.close();
  shell.windows.beginQuit();
  for (const compaction of shell.contextCompactions.values()) compaction.abort();
  // Each run has its own attempt, so one failed checkpoint neither rejects the whole nor stops the
  // others.
  await Promise.all(runs.map((run) => attempt(() => checkpointRun(shell, run))));
  const closingSteps = [
    () => shell.mcpRegistry.dispose(),
    () => shell.terminalManager.dispose(),
    () => shell.runs.abortAll(),
    () => shell.researchBrowser.closeAll(),
    () => shell.webBrowser.close(),
    () => shell.runJournal.close(),
    () => shell.dictation.cancel(),
    () => shell.automationRegistry.flush(),
    () => shell.store.flush(),
    () => shell.windows.closeBrowser(),
  ];
  // The order of the list matters: runs are aborted before their journal closes, and the browser
  // that shows the windows goes last.
  for (const step of closingSteps) await attempt(step);
}

/** The first request passes the checkpoint; a further one ends the process at once. */
export function createQuit(currentShell: () => Shell): () => void {
  let beganAt: number | undefined;
  return () => {
    const shell = currentShell();
    // With the first request at 0 ms, one at 200 ms is ignored as an echo, while one at 800 ms
    // exits without waiting for the checkpoint.
    if (beganAt === undefined) {
      beganAt = performance.now();
      // attempt absorbs errors, so the exit is reached even when the checkpoint throws.
      void attempt(() => passCheckpoint(shell)).then(() => shell.options.exit(0));
    } else if (performance.now() - beganAt > REPEAT_AFTER_MS) {
      shell.runs.abortAll();
      shell.options.exit(0);
    }
  };
}

import { isActiveStatus, type Task, type TaskStatus } from '../../../contracts/task.ts';
import { finishEnvironmentChanges } from '../environments/environment-changes.ts';
import type { ActiveRun } from './run-queue.ts';
import type { Shell } from '../shell.ts';

const INTERRUPTED_DETAIL = '应用退出前已安全建立中断点；为避免重复执行工具，请确认后重新运行。';
/** A terminal sends Ctrl+C to npm and to main, and npm passes its own on: that is one request, not two. */
const REPEAT_AFTER_MS = 500;
const RUN_END_LIMIT_MS = 3_000;
const ENVIRONMENT_CHANGE_LIMIT_MS = 30_000;

/** Nothing when the run has reached an end of its own. */
function interruptRun(task: Task, runId: string): void {
  const wasStopped = task.status === 'cancelled' && task.lastRun?.runId === runId;
  if (!wasStopped && !(isActiveStatus(task.status) && task.activeRunId === runId)) return;
  task.status = 'interrupted';
  delete task.activeRunId;
  delete task.queuedRun;
  for (const message of task.messages) {
    if (message.runId !== runId) continue;
    if (message.status === 'streaming' || message.status === 'cancelled') message.status = 'interrupted';
  }
  for (const activity of task.activities) {
    if (activity.runId !== runId || (activity.status !== 'running' && activity.status !== 'waiting')) continue;
    activity.status = 'waiting';
    activity.detail = INTERRUPTED_DETAIL;
  }
}

/**
 * Stops a run and lets it end by itself, so that a file which it is writing gets its entry among the changes. One that
 * has not begun stays queued, and one that the user has stopped before stays cancelled.
 */
async function checkpointRun({ store, runs, runJournal }: Shell, run: ActiveRun): Promise<void> {
  const { taskId, runId, controller } = run;
  const task = store.getTask(taskId);
  const hasStarted = task?.activeRunId === runId && !(task.status === 'queued' && task.queuedRun);
  const wasStopped = controller.signal.aborted;
  let status: TaskStatus = 'interrupted';
  controller.abort();
  if (hasStarted) {
    await runs.waiters.waitForRun(taskId, runId, AbortSignal.timeout(RUN_END_LIMIT_MS)).catch(() => undefined);
    const ended = await store.updateTask(taskId, (live) => {
      if (!wasStopped || live.status !== 'cancelled') interruptRun(live, runId);
    });
    if (ended.lastRun?.runId === runId) status = ended.status;
  }
  runJournal.finishRun(runId, status);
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
  const runs = shell.runs.close();
  shell.windows.beginQuit();
  for (const compaction of shell.contextCompactions.values()) compaction.abort();
  await Promise.all([
    ...runs.map((run) => attempt(() => checkpointRun(shell, run))),
    attempt(() => finishEnvironmentChanges(shell, ENVIRONMENT_CHANGE_LIMIT_MS)),
  ]);
  const closingSteps = [
    () => shell.mcpRegistry.dispose(),
    () => shell.terminalManager.dispose(),
    () => shell.researchBrowser.closeAll(),
    () => shell.webBrowser.close(),
    () => shell.runJournal.close(),
    () => shell.dictation.cancel(),
    () => shell.automationRegistry.flush(),
    () => shell.store.flush(),
    () => shell.windows.closeBrowser(),
  ];
  for (const step of closingSteps) await attempt(step);
}

/** The first request passes the checkpoint; a further one ends the process at once. */
export function createQuit(currentShell: () => Shell): () => void {
  let beganAt: number | undefined;
  return () => {
    const shell = currentShell();
    if (beganAt === undefined) {
      beganAt = performance.now();
      void attempt(() => passCheckpoint(shell)).then(() => shell.options.exit(0));
    } else if (performance.now() - beganAt > REPEAT_AFTER_MS) {
      shell.runs.abortAll();
      shell.options.exit(0);
    }
  };
}

// Prompts that run unattended: their timer, and what the page and the agent may do with them.

import { type AutomationRecord, isFinishedRun } from '../../../contracts/automations.ts';
import { nothingDoneError } from '../../../contracts/errors.ts';
import { systemTimeZone } from '../../../contracts/schedule.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import { unwaited } from '../unwaited.ts';
import { canReceiveRuns, runAutomationJobs } from './automation-launch.ts';

const TICK_MS = 15_000;

/** Ticks at once and then at every interval, never twice at a time. Gives the function that stops it. */
export function startAutomationTimer(shell: Shell): () => void {
  let automationTickActive = false;
  async function tickAutomations(): Promise<void> {
    if (automationTickActive || shell.runs.isClosed) return;
    automationTickActive = true;
    try {
      await runAutomationJobs(shell, await shell.automationRegistry.claimDue());
    } finally {
      automationTickActive = false;
    }
  }
  const tick = () => unwaited('Quillfen automation tick failed', tickAutomations());
  const automationTimer = setInterval(tick, shell.options.automationClock?.tickMs ?? TICK_MS);
  tick();
  return () => clearInterval(automationTimer);
}

/** Works whatever the automation's status, and leaves its next run where it is. */
export async function runAutomationNow(shell: Shell, id: string): Promise<AutomationRecord[]> {
  const { automationRegistry: registry } = shell;
  await runAutomationJobs(shell, await registry.claimDue(registry.now(), registry.require(id).id, true));
  return registry.list();
}

/** Without its task, an automation that returns to one would only fail at its time. */
export async function setAutomationStatus(
  { automationRegistry, store }: Shell,
  id: string,
  status: 'active' | 'paused',
): Promise<AutomationRecord> {
  const { destination, taskId = '' } = automationRegistry.require(id);
  if (status === 'active' && destination === 'existing-task' && !canReceiveRuns(store.getTask(taskId))) {
    throw nothingDoneError('目标任务已归档或删除。请先恢复该任务，或编辑自动化并选择其他任务。');
  }
  return automationRegistry.setStatus(id, status);
}

export async function deleteAutomation({ automationRegistry }: Shell, id: string): Promise<void> {
  if (!automationRegistry.require(id).runs.every(isFinishedRun)) {
    throw nothingDoneError('自动化仍有运行中的任务，请先停止对应任务。');
  }
  await automationRegistry.remove(id);
}

export function automationToolServices(shell: Shell, taskId: string, workspacePath: string): AgentToolServices {
  const { automationRegistry, store } = shell;
  const { mode, sourceWorkspacePath } = requireTask(store, taskId).environment;
  // A task's worktree goes with its task, and the automation's reports would go with it.
  const projectFolder = mode === 'worktree' ? sourceWorkspacePath : workspacePath;
  return {
    automationContext: { taskId, workspacePath: projectFolder, timezone: systemTimeZone() },
    listAutomations: async () => automationRegistry.list(),
    saveAutomation: (input) => automationRegistry.save(input),
    setAutomationStatus: (id, status) => setAutomationStatus(shell, id, status),
    runAutomationNow: (id) => runAutomationNow(shell, id),
    deleteAutomation: (id) => deleteAutomation(shell, id),
  };
}

/*
 * Serves the terminal requests by checking the task in the store and then handing over to the
 * shared terminal manager. Starting, restarting and running a command go through one path: refuse
 * an archived task or one in handoff, prepare its environment, look up its folder, then act.
 * Writing applies the same refusal without the preparation. Inspecting, clearing, interrupting and
 * stopping skip that refusal, so they start no environment work either.
 */
import { asText } from '../../../contracts/values.ts';
import { runSingleCommand } from '../../environments/single-command.ts';
import { demand } from '../demand.ts';
import { assertNotInHandoff, ensureTaskEnvironmentReady } from '../environments/environment-guards.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace, requireTask, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function terminalRequests(shell: Shell) {
  const { store, terminalManager } = shell;

  function assertActive(taskId: string): void {
    demand(!requireTask(store, taskId).archivedAt, '该任务已归档，请先恢复后再启动终端。');
    assertNotInHandoff(shell, taskId);
  }

  // The refusal comes first so that a refused task costs no preparation. The folder is read after
  // the await, so it reflects the store as the preparation left it.
  async function readyWorkspace(taskId: string): Promise<string> {
    assertActive(taskId);
    await ensureTaskEnvironmentReady(shell, taskId);
    return taskWorkspace(store, taskId);
  }

  return {
    runCommand(_, command, taskId) {
      // A command may come without a task; then there is no handoff to check.
      if (taskId) assertNotInHandoff(shell, taskId);
      return runSingleCommand(optionalTaskWorkspace(store, taskId), command);
    },
    inspectTerminal: (_, taskId) => terminalManager.inspect(taskId, taskWorkspace(store, taskId)),
    clearTerminal: (_, taskId) => terminalManager.clear(taskId, taskWorkspace(store, taskId)),
    interruptTerminal: (_, taskId) => terminalManager.interrupt(taskId),
    stopTerminal: (_, taskId) => terminalManager.stop(taskId),

    startTerminal: async (_, { taskId, cols, rows }) =>
      terminalManager.ensure(taskId, await readyWorkspace(taskId), cols, rows),
    restartTerminal: async (_, { taskId, cols, rows }) =>
      terminalManager.restart(taskId, await readyWorkspace(taskId), cols, rows),
    runTerminalCommand: async (_, { taskId, command, timeoutMs }) =>
      terminalManager.execute(taskId, await readyWorkspace(taskId), command, timeoutMs),
    writeTerminal(_, { taskId, data }) {
      assertActive(taskId);
      terminalManager.write(taskId, asText(data));
      return true;
    },
    resizeTerminal(_, { taskId, cols, rows }) {
      // The id passes through requireTask first, so a resize for an unknown task stops before the
      // terminal manager.
      terminalManager.resize(requireTask(store, taskId).id, cols, rows);
      return true;
    },
  } satisfies SomeRequests;
}

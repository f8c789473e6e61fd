// Terminals, execution backends, worktrees and git review, as the shell builds them and hands them to runs.

import { join } from 'node:path';
import type { TerminalEvent } from '../../../contracts/terminal.ts';
import { ExecutionBackendRouter } from '../../environments/execution-backend.ts';
import { GitReviewService } from '../../environments/git-review.ts';
import { GitWorktreeService, ownsWorktree, taskEnvironmentWorkspacePath } from '../../environments/git-worktrees.ts';
import { TerminalSessionManager } from '../../environments/terminal.ts';
import type { VeskStore } from '../../store/store.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { HostedRun } from '../run-host/hosted-run.ts';

type EnvironmentServices = ReturnType<typeof buildEnvironmentServices>;

export function buildEnvironmentServices(userData: string, emitTerminalEvent: (event: TerminalEvent) => void) {
  return {
    terminalManager: new TerminalSessionManager(join(userData, 'terminal-sessions-v1'), emitTerminalEvent),
    executionBackends: new ExecutionBackendRouter(),
    gitWorktrees: new GitWorktreeService({
      managedRoot: join(userData, 'worktrees'),
      snapshotRoot: join(userData, 'worktree-snapshots'),
      noteRoot: join(userData, 'worktree-changes'),
    }),
    gitReview: new GitReviewService(),
    /** The hand-off mark: the tasks whose folder is being made, moved or removed. */
    environmentHandoffs: new Set<string>(),
    /** What is done under that mark, until it has ended. */
    environmentChanges: new Set<Promise<unknown>>(),
    /** What the user is to be told of hand-offs that the last quit or a crash has cut off. */
    handoffReports: new Array<string>(),
  };
}

/** The last process may have been cut off in a change, and worktrees changed or deleted since. */
export async function settleWorktrees(
  store: VeskStore,
  { gitWorktrees, handoffReports }: Pick<EnvironmentServices, 'gitWorktrees' | 'handoffReports'>,
): Promise<void> {
  handoffReports.push(...(await gitWorktrees.settleInterrupted((taskId) => store.getTask(taskId)?.environment)));
  const owners = store.liveTasks().filter((task) => !task.collaboration && ownsWorktree(task.environment));
  for (const { id, environment } of owners) {
    const found = await gitWorktrees.refresh(environment);
    const hasChanged = (['status', 'branch', 'headCommit'] as const).some((key) => found[key] !== environment[key]);
    if (hasChanged) await store.updateTaskEnvironment(id, found, taskEnvironmentWorkspacePath(found));
  }
}

export function codeReadingServices(
  { terminalManager, gitReview }: EnvironmentServices,
  taskId: string,
  workspacePath: string,
): AgentToolServices {
  return {
    readTerminal: () => terminalManager.inspect(taskId, workspacePath),
    inspectGitReview: (selection) => gitReview.inspect(workspacePath, selection),
    readGitDiff: (request) => gitReview.readDiff(workspacePath, request),
  };
}

export function commandServices(services: EnvironmentServices, run: HostedRun): AgentToolServices {
  const { taskId, workspacePath } = run.turn;
  return {
    runCommand: (command, timeoutMs, signal = run.signal) =>
      services.executionBackends.execute({
        workspacePath,
        command,
        timeoutMs,
        signal,
        localApproved: () => services.terminalManager.execute(taskId, workspacePath, command, timeoutMs, signal),
      }),
  };
}

import type { QueuedRun } from '../../../contracts/run.ts';
import type { Shell } from '../shell.ts';
import type { RunContext } from './run-queue.ts';

export async function projectContext(_shell: Shell, _workspacePath: string) {
  return { projectInstructions: '', projectInstructionSources: [] as string[] };
}

export async function gatherRunContext(shell: Shell, run: QueuedRun): Promise<RunContext> {
  return { skillContext: '', skillNames: [], ...(await projectContext(shell, run.workspacePath)) };
}

// What a run is told beside its prompt: the skills that match it, and the project's instruction files.

import type { ProjectInstructions } from '../../../contracts/extensions.ts';
import type { QueuedRun } from '../../../contracts/run.ts';
import type { TurnGuidance } from '../../agent/agent.ts';
import { loadProjectInstructions } from '../../extensions/project-instructions.ts';
import type { Shell } from '../shell.ts';

export function projectInstructionsOf({ options }: Shell, workspacePath: string): Promise<ProjectInstructions> {
  return loadProjectInstructions(workspacePath, undefined, options.folders.home);
}

/**
 * Shared by `gatherRunContext` and `compactBeforeRun`, so the size estimate made before a run is
 * queued counts instructions from the same source that the run reads later.
 */
export async function projectContext(shell: Shell, workspacePath: string) {
  const { content, sources } = await projectInstructionsOf(shell, workspacePath);
  return { projectInstructions: content, projectInstructionSources: sources.map(({ path }) => path) };
}

/**
 * The queue calls this when the run's turn comes, so skills and instructions are read at the start
 * and not when the prompt was queued. A `git-review` run skips the skill lookup but still gets the
 * project's instructions.
 */
export async function gatherRunContext(shell: Shell, run: QueuedRun): Promise<TurnGuidance> {
  const { text, names } =
    run.mode === 'git-review'
      ? { text: '', names: [] }
      : await shell.skillRegistry.contextForPrompt(run.prompt, run.professionalProfile, run.workspacePath);
  return { skillContext: text, skillNames: names, ...(await projectContext(shell, run.workspacePath)) };
}

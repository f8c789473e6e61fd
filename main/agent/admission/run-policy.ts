// What a run's mode fixes: its tools, and for unattended runs its permission.

import type { MessageRunPolicy, QueuedRun, QueueRunOptions } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import { distinct, trimmedText } from '../../../contracts/values.ts';
import { allowedToolNamesForTask, gitReviewReadOnlyTools, planModeTools, scheduledTools } from '../run-mode-tools.ts';

const MAX_ALLOWED_TOOLS = 100;
const MAX_RUN_INSTRUCTION_CHARS = 16_000;

export type RunPolicy = QueueRunOptions & Pick<QueuedRun, 'mode'>;

function modeRights({ mode = 'standard', allowedToolNames, ...options }: QueueRunOptions): RunPolicy {
  if (mode === 'git-review') return { mode, allowedToolNames: [...gitReviewReadOnlyTools] };
  if (mode === 'scheduled') {
    const { automationId, automationRunId } = options;
    const permission = options.permission === 'workspace-write' ? 'workspace-write' : 'read-only';
    return { mode, allowedToolNames: scheduledTools(permission), automationId, automationRunId, permission };
  }
  if (!allowedToolNames) return { mode };
  return {
    mode,
    allowedToolNames: distinct(allowedToolNames.filter((name) => name.trim())).slice(0, MAX_ALLOWED_TOOLS),
  };
}

export function queuedRunPolicy(options: QueueRunOptions): RunPolicy {
  const runInstructions = trimmedText(options.runInstructions, MAX_RUN_INSTRUCTION_CHARS);
  return { ...modeRights(options), ...(runInstructions && { runInstructions }) };
}

/** What the user message keeps of a git review or a scheduled run, so that a retry has no more rights than it had. */
export function messageRunPolicy(options: QueueRunOptions): MessageRunPolicy | undefined {
  const { mode, allowedToolNames = [], ...automation } = modeRights(options);
  const { runInstructions } = options;
  return mode !== 'standard' && runInstructions
    ? { mode, allowedToolNames, runInstructions, ...automation }
    : undefined;
}

/** Nothing when the tools are routed for each turn. */
export function confinedToolNames(
  run: QueueRunOptions & Pick<QueuedRun, 'interactionMode'>,
  task: Pick<Task, 'collaboration'>,
): string[] | undefined {
  if (run.mode === 'git-review' || run.mode === 'scheduled') return modeRights(run).allowedToolNames;
  if (run.interactionMode === 'plan') return [...planModeTools];
  return run.allowedToolNames ? [...run.allowedToolNames] : allowedToolNamesForTask(task);
}

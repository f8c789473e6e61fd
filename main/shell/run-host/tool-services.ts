// What a run can reach of the application, with its task and workspace closed over.

import { join } from 'node:path';
import { markNothingDone } from '../../../contracts/errors.ts';
import type { Task, TaskControl, TaskControlInput } from '../../../contracts/task.ts';
import { type AgentToolServices, type ChangeSetServices, KnownVersions } from '../../tools/agent-tools.ts';
import { codeReadingServices, commandServices } from '../environments/environment-services.ts';
import { baseExtensionMembers, runExtensionMembers } from '../extensions/run-members.ts';
import { automationToolServices } from '../automations/automations.ts';
import { webToolServices } from '../browser/web-tool-services.ts';
import { researchToolServices } from '../research/research-services.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import { analysisMembers } from './analysis-members.ts';
import { collaborationResult, delegateParallelTasks } from './delegation.ts';
import { emitSnapshot, type HostedRun } from './hosted-run.ts';
import { consumeSteering } from './steering-inbox.ts';

/**
 * Cloned, so a caller that edits the returned goal or plan can't reach into the live record that
 * `requireTask` hands out.
 */
const controlOf = ({ goal, plan }: Task): TaskControl => structuredClone({ goal, plan });

/** A failed update has replaced goal and plan whole or not at all, so it may safely be tried again. */
function updateControl({ store }: Shell, taskId: string, input: TaskControlInput): Promise<Task> {
  return store.updateTaskControl(taskId, input).catch((error: unknown) => Promise.reject(markNothingDone(error)));
}

/**
 * Keeps one `KnownVersions` per task in the shell's map, so the next turn of a task goes on with
 * the object the last one used. Only the first call for a task builds it, from the changes
 * recorded in the task, and only then does an unknown task id throw.
 */
function knownVersionsOf({ knownVersions, store }: Shell, taskId: string): KnownVersions {
  const known = knownVersions.get(taskId) ?? new KnownVersions(requireTask(store, taskId).changes);
  knownVersions.set(taskId, known);
  return known;
}

/** The services of every turn, also of a direct one. */
export function baseAgentToolServices(shell: Shell, workspacePath: string, taskId: string): AgentToolServices {
  const { store, runJournal, changeControl } = shell;
  // The workspace is bound at `begin`; the later steps work from the capture alone. The same
  // object goes to `analysisMembers` below, so both routes end in one `changeControl`.
  const changeSets: ChangeSetServices = {
    beginChangeSet: (paths) => changeControl.begin(workspacePath, paths),
    finalizeChangeSet: (capture) => changeControl.finalize(capture),
    rollbackChangeSet: (capture) => changeControl.rollback(capture),
    abortChangeSet: (capture) => changeControl.abort(capture),
  };
  return {
    runJournal,
    multimodalCacheRoot: join(shell.options.folders.userData, 'multimodal-cache-v1'),
    ...baseExtensionMembers(shell, workspacePath),
    ...researchToolServices(shell),
    ...webToolServices(shell, taskId),
    ...codeReadingServices(shell, taskId, workspacePath),
    ...changeSets,
    knownVersions: knownVersionsOf(shell, taskId),
    ...analysisMembers(shell, workspacePath, changeSets),
    // Looks the task up at each call, so it shows the current goal and plan. Being async, it turns
    // a missing task into a rejection instead of a synchronous throw.
    inspectTaskControl: async () => controlOf(requireTask(store, taskId)),
    updateTaskControl: async (input) => controlOf(await updateControl(shell, taskId, input)),
  };
}

function collaborationServices(shell: Shell, { turn, signal: runSignal }: HostedRun): AgentToolServices {
  return {
    inspectCollaborationTasks: async () => shell.store.childTasks(turn.taskId).map(collaborationResult),
    // The run's signal is only a default: a caller that passes its own signal replaces it, and the
    // two are not combined.
    delegateParallelTasks: (requests, signal = runSignal) => delegateParallelTasks(shell, turn, requests, signal),
  };
}

/** The services of a queued run, which can also wait for people. */
export function agentToolServices(shell: Shell, run: HostedRun): AgentToolServices {
  const { taskId, workspacePath, interactionMode } = run.turn;
  const task = requireTask(shell.store, taskId);
  // Decided once, while the services are built; a later change to the queued run doesn't alter
  // this set.
  const isUnattended = task.queuedRun?.mode === 'scheduled';
  // Later spreads win over earlier ones, so the base must come first. A task that has
  // `collaboration` gets no members for delegating: the condition gives false, and spreading false
  // adds nothing.
  const services: AgentToolServices = {
    ...baseAgentToolServices(shell, workspacePath, taskId),
    ...commandServices(shell, run),
    ...(!task.collaboration && collaborationServices(shell, run)),
    ...automationToolServices(shell, taskId, workspacePath),
    // Replaces the base version of the same name, and in addition passes the updated task through
    // `emitSnapshot` for this run.
    updateTaskControl: async (input) => controlOf(emitSnapshot(run, await updateControl(shell, taskId, input))),
    consumeSteering: () => consumeSteering(shell, run),
  };
  // A scheduled run has no `requestApproval` at all, so code that uses these services must cope
  // with its absence.
  if (!isUnattended) services.requestApproval = (draft, signal) => shell.approvals.requestApproval(run, draft, signal);
  if (interactionMode === 'plan')
    services.requestUserInput = (draft, signal) => shell.questionCards.requestUserInput(run, draft, signal);
  // Comes last because it needs the outcome of the choice above: for a scheduled run the third
  // argument is undefined. Its members also override any of the same name.
  return { ...services, ...runExtensionMembers(shell, run, services.requestApproval) };
}

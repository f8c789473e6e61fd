// Gathers what the engine needs to execute a run that has just been marked as running.

import type { HistoryMessage, PreparedTurn } from '../../../contracts/run.ts';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';
import { type AttachmentContextResult, attachmentContext } from '../context/attachment-context.ts';
import { taskAttachmentInventoryContext, taskAttachments } from '../context/task-attachments.ts';
import { taskDeliverablesContext } from '../context/task-deliverables.ts';
import { messageHistory, providerNativeInputHistory } from '../context/turn-history.ts';
import { unansweredWorkContext } from '../context/unanswered-work.ts';
import { attachmentDetail, withSkillNames } from './first-activity.ts';
import { confinedToolNames } from './run-policy.ts';
import type { TurnRequest } from './turn-request.ts';

/** What the run host found for this turn among the skills and the project's instruction files. */
export interface TurnGuidance
  extends Pick<PreparedTurn, 'skillNames' | 'projectInstructions' | 'projectInstructionSources'> {
  /**
   * Goes into the prompt as it is; an empty string means that no skill applies, and the activity
   * then names none.
   */
  skillContext: string;
}

/**
 * Its arrays are shared by every turn that uses it and pass into the prepared turn uncopied, so
 * they must not be changed in place.
 */
export const NO_GUIDANCE: TurnGuidance = {
  skillContext: '',
  skillNames: [],
  projectInstructions: '',
  projectInstructionSources: [],
};

/**
 * Holds the settings read at the start, so that one turn does not mix values from before and after
 * a change.
 */
export interface TurnStart extends Pick<PreparedTurn, 'startedAt' | 'startedAtMs'> {
  settings: PublicSettings;
}

/**
 * Takes two clocks: the date is for records, while `performance.now()` is unaffected by changes to
 * the system time and suits durations.
 */
export function turnStart(store: VeskStore): TurnStart {
  return { startedAt: new Date().toISOString(), startedAtMs: performance.now(), settings: store.publicSettings() };
}

/** Only the history carries these texts: the stored message keeps the prompt alone. */
function appendToPrompt(history: HistoryMessage[], texts: string[]): HistoryMessage[] {
  // Changes the latest user entry in place, so the entries must not be the stored messages
  // themselves. A history without a user entry comes back as it was.
  const prompt = history.findLast(({ role }) => role === 'user');
  if (prompt) prompt.content += texts.join('');
  return history;
}

/**
 * The texts are joined without a separator, so this one brings its own blank line, and an empty
 * string leaves no trace.
 */
function runModeInstructions({ runInstructions }: TurnRequest): string {
  return runInstructions ? `\n\n<run-mode-instructions>\n${runInstructions}\n</run-mode-instructions>` : '';
}

/** Lets the first activity say what was read and which skills apply. */
async function reportPreparation(
  store: VeskStore,
  task: Task,
  { runId, activityId, attachments }: TurnRequest,
  extracted: AttachmentContextResult,
  { skillContext, skillNames }: TurnGuidance,
): Promise<Task> {
  // With nothing to report, the store is not written and the task is returned unchanged.
  if (!attachments.length && !skillContext) return task;
  return store.updateTask(task.id, (live) => {
    const activity = live.activities.findLast(({ id }) => id === activityId);
    // Reading attachments takes time, and the task may have moved on to another run; its activity
    // must then stay untouched.
    if (live.activeRunId !== runId || !activity) return;
    if (attachments.length) activity.detail = attachmentDetail(attachments.length, extracted);
    // Comes after the attachments, since it adds the skill names to the detail just set.
    if (skillContext) activity.detail = withSkillNames(activity.detail, skillNames);
  });
}

/**
 * Reads the attachments, puts all added texts into the history, reports to the task, and only then
 * derives the provider's input. The history comes from the task as it started; the result carries
 * the task as updated by the report.
 */
export async function prepareTurn(
  store: VeskStore,
  startedTask: Task,
  request: TurnRequest,
  guidance: TurnGuidance,
  { settings, startedAt, startedAtMs }: TurnStart,
): Promise<PreparedTurn> {
  const { assistantMessageId, attachments, providerId, workspacePath, contextBudgetTokens } = request;
  // These cover the whole task, whereas `attachments` are those of this turn; only the latter are
  // read into the prompt.
  const authorizedAttachments = taskAttachments(startedTask, workspacePath);
  const extracted = await attachmentContext(attachments, workspacePath, settings.localVision.enableDocumentParsing);
  const history = appendToPrompt(messageHistory(startedTask, assistantMessageId), [
    runModeInstructions(request),
    extracted.text,
    guidance.skillContext,
    taskAttachmentInventoryContext(authorizedAttachments),
    taskDeliverablesContext(startedTask),
    await unansweredWorkContext(startedTask),
  ]);
  const task = await reportPreparation(store, startedTask, request, extracted, guidance);
  // Undefined if the settings hold no provider with the id chosen when the request was made.
  const provider = settings.providers.find(({ id }) => id === providerId);
  // Needs the finished history: called before the texts were added, it would be given a prompt
  // without them.
  const providerNativeInput = providerNativeInputHistory(
    store,
    task,
    assistantMessageId,
    history,
    provider,
    contextBudgetTokens,
  );
  // The vision settings are cloned, so a later change to the settings object cannot reach a turn
  // in progress.
  return {
    runId: request.runId,
    taskId: task.id,
    assistantMessageId,
    activityId: request.activityId,
    prompt: request.prompt,
    attachments,
    authorizedAttachments,
    skillNames: guidance.skillNames,
    projectInstructions: guidance.projectInstructions,
    projectInstructionSources: guidance.projectInstructionSources,
    providerId,
    professionalProfile: request.professionalProfile,
    workspacePath,
    allowedToolNames: confinedToolNames(request, task),
    history,
    providerNativeInput,
    reasoningEffort: request.reasoningEffort,
    verbosity: request.verbosity,
    speedMode: request.speedMode,
    contextBudgetTokens,
    autonomyMode: request.autonomyMode,
    interactionMode: request.interactionMode,
    localVision: structuredClone(settings.localVision),
    startedAt,
    startedAtMs,
    task,
  };
}

// The real store, journal, guards and tools around a scripted model, for the engine's tests.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { AgentEvent, QueueRunOptions } from '../../../contracts/run.ts';
import type { ProviderInput } from '../../../contracts/settings.ts';
import type { AttachmentRecord, AutonomyMode, Task } from '../../../contracts/task.ts';
import type { ApprovalDraft } from '../../../contracts/tools.ts';
import { asRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import {
  type ModelRequest,
  type Reply,
  type ScriptedToolCall,
  startModelService,
} from '../../testing/model-service.ts';
import { openTestStore } from '../../testing/test-store.ts';
import type { AgentToolServices, SteeringMessage } from '../../tools/agent-tools.ts';
import { ChangeControl } from '../../workspace/change-control.ts';
import { executeAgentTurn, prepareQueuedAgentTurn, queueAgentTurn } from '../agent.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../run-journal.ts';

interface EngineOptions {
  /**
   * Paths are relative to the workspace root. Only the root itself is created, so a path in a
   * subfolder makes the write fail.
   */
  files?: Record<string, string | Uint8Array>;
  provider?: Partial<ProviderInput>;
  autonomyMode?: AutonomyMode;
}

interface RunOptions {
  /**
   * Laid over the engine's own services, so a test names just those it wants to replace.
   */
  services?: AgentToolServices;
  attachments?: AttachmentRecord[];
  queue?: QueueRunOptions;
  /** Repeats the last prompt; the given one is ignored. */
  retry?: boolean;
  onEvent?: (event: AgentEvent) => void;
}

/**
 * Must be called inside a running test, because the clean-up is registered with onTestFinished.
 * Store, journal and task are shared by all calls of the returned run(), so a second call
 * continues the same conversation.
 */
export async function openEngine({ files = {}, provider, autonomyMode }: EngineOptions = {}) {
  const { store, folder, workspacePath: root, reopen } = await openTestStore();
  mkdirSync(root, { recursive: true });
  for (const [path, content] of Object.entries(files)) writeFileSync(join(root, path), content);
  const model = await scriptedModel();
  await store.saveProvider(model.providerInput(provider));
  const { id: taskId } = await store.createTask();
  if (autonomyMode) await store.updateTaskAgentPreferences(taskId, { autonomyMode });

  const userDataPath = join(folder, 'data');
  const journal = new RunJournal(join(userDataPath, RUN_JOURNAL_FILE));
  const changes = new ChangeControl(userDataPath);
  await Promise.all([journal.initialize(), changes.initialize()]);
  onTestFinished(() => journal.close());

  /** The user at the window: what they were asked, how they answer, and what they type into the running turn. */
  const user = { asked: [] as ApprovalDraft[], approves: true, steering: [] as SteeringMessage[] };
  // One controller serves every run of this engine: after an abort, later runs start with a signal
  // that is already aborted.
  const stop = new AbortController();
  const services: AgentToolServices = {
    runJournal: journal,
    beginChangeSet: (paths) => changes.begin(root, paths),
    finalizeChangeSet: (capture) => changes.finalize(capture),
    rollbackChangeSet: (capture) => changes.rollback(capture),
    abortChangeSet: (capture) => changes.abort(capture),
    updateTaskControl: (input) => store.updateTaskControl(taskId, input),
    // Hands over one message per call, oldest first, and undefined once the queue is empty.
    consumeSteering: async () => user.steering.shift(),
    async requestApproval(draft) {
      // The draft is recorded even when the answer is no. The answer is read at the time of
      // asking, so a test can change it in the middle of a run.
      user.asked.push(draft);
      return user.approves;
    },
  };

  /** The last reply is repeated for as long as audits send the model back. */
  async function run(prompt: string, replies: Reply[], options: RunOptions = {}) {
    model.enqueue(...replies);
    const last = replies.at(-1);
    // With an empty list of replies, the fallback set by an earlier run stays in place.
    if (last !== undefined) model.answerWith(() => last);
    const { attachments, retry, queue } = options;
    // The turn passes through the store: it is queued there first, then prepared from the task id
    // alone, and only then executed.
    const { runId } = await queueAgentTurn(store, taskId, prompt, attachments, retry, queue);
    const prepared = await prepareQueuedAgentTurn(store, taskId);
    const events: AgentEvent[] = [];
    // The event is recorded before the callback runs, so it is kept even if the callback throws.
    // Nothing here appends it to the journal; a test that needs that does it in onEvent.
    const emit = (event: AgentEvent) => {
      events.push(event);
      options.onEvent?.(event);
    };
    const task = await executeAgentTurn(store, prepared, stop.signal, emit, { ...services, ...options.services });
    // The answer is the text of the task's last message, or an empty string when there is none.
    return { runId, task, events, answer: task.messages.at(-1)?.content ?? '', labels: labelsOf(task) };
  }

  return {
    store,
    reopen,
    userDataPath,
    root,
    taskId,
    model,
    journal,
    services,
    user,
    stop,
    run,
    // Only queues the text; it has no effect until a run asks for steering. The prompt doubles as
    // the id, so steering twice with the same words gives two messages with one id.
    steer: (prompt: string) => user.steering.push({ id: prompt, prompt, receivedAt: new Date().toISOString() }),
    readFile: (path: string) => readFileSync(join(root, path), 'utf8'),
    /** Every tool result that the model has been shown. */
    toolResults: () => model.requests.at(-1)?.toolResults.map((output) => asRecord(parseJson(output))) ?? [],
  };
}

/**
 * Also usable without the engine, but still only inside a test, which closes the service when it
 * finishes.
 */
export async function scriptedModel(replies: Reply[] = []) {
  const model = await startModelService(replies);
  onTestFinished(() => model.close());
  return model;
}

function labelsOf(task: Task): string[] {
  return task.activities.map(({ label }) => label);
}

/**
 * All the given calls go into a single reply, so the model makes them in the same round.
 */
export const calls = (...toolCalls: ScriptedToolCall[]): Reply => ({ toolCalls });
export const call = (name: string, args: JsonObject = {}): ScriptedToolCall => ({ name, arguments: args });
export const read = (path: string) => call('read_workspace_file', { path });
export const write = (path: string, content: string) => call('write_workspace_file', { path, content });

/** A plan of the given actions: a path stands for writing that file, a pair for a tool and its assertion. */
export function planActions(...actions: (string | [tool: string, assertion: JsonObject])[]): ScriptedToolCall {
  return call('plan_execution', {
    objective: '完成任务',
    contextResolution: '无指代',
    constraints: ['只做要求的事'],
    successCriteria: ['结果已核对'],
    actions: actions.map((action, index) => {
      // A bare "a.md" becomes write_workspace_file with the assertion { kind: 'change-path',
      // target: 'a.md' }; a pair is taken as it stands.
      const [tool, assertion] =
        typeof action === 'string' ? ['write_workspace_file', { kind: 'change-path', target: action }] : action;
      const texts = { purpose: '推进任务', expectedOutcome: '动作生效', verification: '回读' };
      // Ids count from 1 in the order given, so the second action is step-2, and each action has
      // exactly one assertion.
      return { id: `step-${index + 1}`, tool, resultAssertions: [assertion], ...texts };
    }),
  });
}

/**
 * All queries of one plan share the channel; a mixed plan can't be built with this helper.
 */
export function planQueries(channel: 'research' | 'web', ...queries: string[]): ScriptedToolCall {
  return call('plan_retrieval', {
    objective: '查找资料',
    contextResolution: '无指代',
    mode: 'fact-check',
    queries: queries.map((query) => ({ query, channel, stance: 'neutral', purpose: '查找来源' })),
    deduplicateBy: ['url'],
    completionCriteria: ['取得原页'],
  });
}

/** The same calls from a model that has no native ones. */
export function textActions({ system }: ModelRequest, ...toolCalls: ScriptedToolCall[]): string {
  // The nonce is in the request's system prompt, so this text can be built only once the request
  // is there. If no opening tag is found, the result has just the closing one.
  const [openingTag = ''] = /<quillfen_actions nonce="[^"]+">/.exec(system) ?? [];
  return `${openingTag}${JSON.stringify(toolCalls)}</quillfen_actions>`;
}

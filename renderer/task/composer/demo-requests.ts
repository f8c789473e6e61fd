// The composer's requests for a page without a main process: each changes the page's own copy, or says that it takes
// the desktop application.

import type { GitWorkspaceInfo } from '../../../contracts/environments.ts';
import type { ContextMetrics } from '../../../contracts/run.ts';
import type { EnvironmentMode, Task, TaskMessage } from '../../../contracts/task.ts';
import { builtinSkillPresets, localEnvironment } from '../../kit/kit.ts';
import type { ComposerProps, ComposerRequests } from './composer-scope.ts';
import { inOrder } from './follow-up-order.ts';
import { createFollowUp, withFollowUp, withOptimisticTurn } from './optimistic-task.ts';
import { budgetInEffect } from './preferences.ts';

/**
 * How long startRun waits before it resolves with the canned answer.
 */
const ANSWER_DELAY_MS = 320;
const DEMO_ANSWER = '当前是界面演示，没有连接模型。在 Quillfen 桌面版中配置模型服务后，任务会真实运行。';
const SAMPLE_COMMIT = '4f2c9a1e7b3d8056c1a2e9f04b7d6c3a5e8f1029';
/**
 * A rough ratio for the estimate: a text of 100 characters gives 35.7, which tokensOf rounds up to
 * 36 tokens.
 */
const CHARACTERS_PER_TOKEN = 2.8;
const MESSAGE_FRAME_TOKENS = 6;
const INSTRUCTION_TOKENS = 12_000;
const MIN_COMPACTABLE_MESSAGES = 10;
/**
 * Must stay sorted from the highest floor down, because the first floor that the ratio reaches
 * decides. A ratio of 0.9 misses 0.96 and stops at 0.82, so it is critical; below 0.65 no row
 * matches and the status is ok.
 */
const contextStatusFloors = [
  [0.96, 'overflow'],
  [0.82, 'critical'],
  [0.65, 'warning'],
] as const;

/**
 * The error is created when the request is made, not when the table of requests is built, so an
 * unused request leaves no rejected promise behind.
 */
const needsDesktop = (notice: string) => () => Promise.reject(new Error(notice));

/**
 * Every answer is built from the task and settings passed in here. After a change the requests
 * must be made anew from the updated task, or the next answer would start from the old copy and
 * lose that change.
 */
export function demoRequests({ task, settings, activeProvider, onTask }: ComposerProps): ComposerRequests {
  // Without an argument it resolves to a plain copy of the task, for requests that have nothing to
  // change here.
  const changed = async (change: Partial<Task> = {}): Promise<Task> => ({ ...task, ...change });
  const { pendingMessages = [], environment } = task;
  // Local builds a new environment from the source path, so nothing of a former worktree remains.
  // The other modes keep the present fields and lay the new ones over them; details come last and
  // win.
  const movedTo = (mode: EnvironmentMode, details = {}) =>
    changed({
      environment:
        mode === 'local'
          ? localEnvironment(environment.sourceWorkspacePath)
          : { ...environment, mode, status: 'ready', managed: true, headCommit: SAMPLE_COMMIT, ...details },
    });
  return {
    startRun: async ({ prompt, attachments = [] }) => {
      await new Promise((resolve) => setTimeout(resolve, ANSWER_DELAY_MS));
      // The turn and its answer share this id, which lets answered find and drop the waiting
      // activity that withOptimisticTurn has just added.
      const runId = crypto.randomUUID();
      return { runId, task: answered(withOptimisticTurn(task, { prompt, attachments }, runId), runId) };
    },
    stopRun: async () => {
      // The request itself resolves to a boolean only, so the changed task has to reach the page
      // through onTask.
      onTask({ ...task, status: 'cancelled', activeRunId: undefined });
      return true;
    },
    retryRun: needsDesktop('桌面版支持重新运行任务'),
    queueFollowUp: async ({ prompt, attachments = [], manualOnly = false }) =>
      withFollowUp(task, createFollowUp({ prompt, attachments }), manualOnly),
    updateFollowUp: () => changed(),
    startNextFollowUp: () => changed(),
    steerRun: () => changed(),
    reorderFollowUps: ({ messageIds }) => changed({ pendingMessages: inOrder(pendingMessages, messageIds) }),
    // An unknown id removes nothing, and the task comes back with the same queue.
    deleteFollowUp: ({ messageId }) =>
      changed({ pendingMessages: pendingMessages.filter(({ id }) => id !== messageId) }),
    setFollowUpQueueEnabled: ({ enabled }) => changed({ followUpQueueEnabled: enabled }),
    updateTaskPreferences: ({ preferences }) =>
      changed({ agentPreferences: { ...task.agentPreferences, ...preferences } }),
    setTaskInteractionMode: ({ mode }) => changed({ interactionMode: mode }),
    setTaskProfessionalProfile: async ({ professionalProfile }) => ({
      task: { ...task, professionalProfile },
      settings: { ...settings, professionalProfile },
    }),
    // A goal change is merged field by field into a goal that the task already has. In every other
    // case both goal and plan are cleared.
    updateTaskControl: ({ goal }) =>
      changed(goal && task.goal ? { goal: { ...task.goal, ...goal } } : { goal: undefined, plan: undefined }),
    // A request without an id applies to the active provider. Of the submitted fields only id and
    // model are used, and the other providers stay as they are.
    saveProvider: async ({ id = settings.activeProviderId, model }) => ({
      ...settings,
      activeProviderId: id,
      providers: settings.providers.map((provider) => (provider.id === id ? { ...provider, model } : provider)),
    }),
    inspectTaskContext: async () => estimateContext(task, budgetInEffect(task, activeProvider)),
    compactTaskContext: needsDesktop('上下文压缩需要桌面版与已配置模型'),
    cancelContextCompaction: async () => false,
    // The messages are kept whole beside the summary, so dropping the summary is enough to return
    // to the full history.
    restoreFullTaskContext: () => changed({ contextSummary: undefined }),
    inspectGitWorkspace: async () => sampleGitFacts(task.workspacePath),
    configureTaskEnvironment: ({ mode, baseRef, includeLocalChanges }) =>
      movedTo(mode, { baseRef, includeLocalChanges }),
    handoffTaskEnvironment: ({ targetMode }) => movedTo(targetMode),
    createWorktreeBranch: needsDesktop('该功能需要桌面版。'),
    openTaskWorkspace: needsDesktop('桌面版可打开真实任务工作区'),
    listSkills: async () => builtinSkillPresets,
    initializeProjectInstructions: needsDesktop('桌面版可初始化 AGENTS.md'),
    chooseAttachments: needsDesktop('桌面版中可选择本地文件'),
    startDictation: needsDesktop('语音输入需要桌面版'),
    cancelDictation: async () => false,
  };
}

function answered(task: Task, runId: string): Task {
  const now = new Date().toISOString();
  const answer: TaskMessage = {
    id: crypto.randomUUID(),
    role: 'assistant',
    content: DEMO_ANSWER,
    createdAt: now,
    status: 'completed',
    runId,
  };
  return {
    ...task,
    status: 'completed',
    activeRunId: undefined,
    messages: [...task.messages, answer],
    activities: task.activities.filter((activity) => activity.runId !== runId),
  };
}

/**
 * Two messages of 100 characters count 36 + 6 tokens each, 84 in all, and 12,084 with the
 * instructions. Against a budget of 16,000 the ratio is about 0.755, which is a warning.
 */
function estimateContext({ messages, contextSummary }: Task, budgetTokens: number): ContextMetrics {
  // An empty text still counts as one token.
  const tokensOf = (text: string) => Math.max(1, Math.ceil(text.length / CHARACTERS_PER_TOKEN));
  const fullHistoryTokens = messages.reduce((sum, { content }) => sum + tokensOf(content) + MESSAGE_FRAME_TOKENS, 0);
  const estimatedTokens = fullHistoryTokens + INSTRUCTION_TOKENS;
  const ratio = estimatedTokens / budgetTokens;
  // With a summary of 8 out of 12 messages, 4 remain in full and the summary counts as one more,
  // so includedMessages is 12 - 8 + 1 = 5.
  const compactedMessages = contextSummary?.sourceMessageCount ?? 0;
  return {
    estimated: true,
    estimatedTokens,
    fullHistoryTokens,
    summaryTokens: contextSummary ? tokensOf(contextSummary.summary) : 0,
    budgetTokens,
    ratio,
    status: contextStatusFloors.find(([floor]) => ratio >= floor)?.[1] ?? 'ok',
    includedMessages: contextSummary ? messages.length - compactedMessages + 1 : messages.length,
    totalMessages: messages.length,
    compactedMessages,
    canCompact: messages.length >= MIN_COMPACTABLE_MESSAGES,
    hasSummary: Boolean(contextSummary),
  };
}

/**
 * Fixed sample facts; only the path comes from the task.
 */
function sampleGitFacts(sourcePath: string): GitWorkspaceInfo {
  return {
    gitAvailable: true,
    sourcePath,
    isRepository: true,
    branch: 'main',
    headCommit: SAMPLE_COMMIT,
    detached: false,
    dirty: true,
    changedFiles: 3,
    branches: ['main', 'research/soc'].map((name) => ({ name, commit: SAMPLE_COMMIT, current: name === 'main' })),
    worktrees: [],
  };
}

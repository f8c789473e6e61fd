// Has a model summarise the early part of a stored conversation. The messages stay, so the step can be taken back.

import { randomUUID } from 'node:crypto';
import type { ContextMetrics } from '../../contracts/run.ts';
import type { ProviderRuntime } from '../../contracts/settings.ts';
import { type CompactionRecord, isTaskBusy, type Task, type TaskActivity } from '../../contracts/task.ts';
import { withinLimits } from '../base/time-limit.ts';
import { deriveTaskExecutionContract, ensureContractSurvivesCompaction } from '../guards/task-contract.ts';
import { fetchProviderStream } from '../providers/providers.ts';
import type { VeskStore } from '../store/store.ts';
import {
  type CompactionSelection,
  compactionSourceText,
  selectContextCompaction,
} from './context/compaction-selection.ts';
import { groupedDigits, inspectContextMetrics } from './context/context-metrics.ts';

const SUMMARY_TIMEOUT = { ms: 90_000, message: '上下文压缩超时，请稍后重试。' };
/**
 * A backstop for a model that ignores the length asked for in the prompt. It limits the model's
 * text only; what the contract adds comes on top.
 */
const MAX_SUMMARY_CHARS = 32_000;
const SUMMARY_INSTRUCTIONS =
  '这是可逆的任务上下文压缩操作。原始消息仍保留在本地任务历史中；你的职责是形成忠实、可继续执行的摘要，不回答任务本身。';

function existingTask(store: VeskStore, taskId: string): Task {
  const task = store.getTask(taskId);
  if (!task) throw new Error('任务不存在。');
  return task;
}

/**
 * Measures the stored task as it is now. additionalText lets a caller count text that is not yet
 * part of the conversation.
 */
export function inspectTaskContext(store: VeskStore, taskId: string, additionalText = ''): ContextMetrics {
  const task = existingTask(store, taskId);
  const { providers, activeProviderId } = store.publicSettings();
  // Falls back to the first provider when the active id matches none. The task's own budget still
  // wins over either, and with no provider and no preference the budget stays undefined for
  // inspectContextMetrics to settle.
  const provider = providers.find(({ id }) => id === activeProviderId) ?? providers[0];
  const budgetTokens = task.agentPreferences.contextBudgetTokens ?? provider?.contextBudgetTokens;
  return inspectContextMetrics(task, budgetTokens, additionalText);
}

/**
 * The instructions come first and the conversation last, between tags, so that the model can tell
 * the text to be summarised from the request itself.
 */
function summaryPrompt(selection: CompactionSelection): string {
  return [
    '请把下面的长期任务上下文压缩为一份可继续执行的中文工作摘要。',
    '',
    '必须保留：',
    '1. 用户目标、硬约束、偏好和明确排除项；',
    '2. 已核验事实、数据、单位、术语、引用状态及不确定性；',
    '3. 已作出的决定及理由；',
    '4. 文件、目录、数据集、命令、工具、模型、Skills、工作区和分支等可追溯标识；',
    '5. 已完成工作、验证结果、失败尝试与不能重复的副作用；',
    '6. 尚未完成的事项、阻塞条件和下一步。',
    '',
    '不得补充原文中没有的事实，不得把计划写成已完成，不得省略农业科研方法与证据边界。使用紧凑标题和项目符号，控制在 6000 个中文字符以内。只输出摘要正文。',
    '',
    '<context-to-compact>',
    compactionSourceText(selection),
    '</context-to-compact>',
  ].join('\n');
}

/**
 * Sends the prompt as a single user message without the task's real history, which would otherwise
 * be paid for twice. The text is used only when complete, so the deltas are ignored.
 */
async function requestSummary(
  { provider, apiKey = '' }: ProviderRuntime,
  task: Task,
  selection: CompactionSelection,
  signal: AbortSignal,
): Promise<string> {
  // An 'auto' effort becomes 'medium' here; an explicit choice is passed on.
  const { reasoningEffort, speedMode } = task.agentPreferences;
  const { text } = await fetchProviderStream(
    provider,
    apiKey,
    {
      history: [{ role: 'user', content: summaryPrompt(selection) }],
      professionalProfile: task.professionalProfile,
      reasoningEffort: reasoningEffort === 'auto' ? 'medium' : reasoningEffort,
      verbosity: 'low',
      speedMode,
      additionalInstructions: SUMMARY_INSTRUCTIONS,
    },
    { signal, onDelta: () => undefined },
  );
  const summary = text.trim().slice(0, MAX_SUMMARY_CHARS);
  // A blank answer must fail here: stored as a summary, it would stand in for the early messages
  // and lose what they said.
  if (!summary) throw new Error('模型没有返回可用的上下文摘要。');
  // Done after the cut, so the length limit cannot remove the user's constraints. The contract is
  // derived only up to the last compacted message, as later ones stay in the context in full.
  return ensureContractSurvivesCompaction(summary, deriveTaskExecutionContract(task, '', selection.throughMessageId));
}

/**
 * Needs a record whose estimatedTokensAfter is already filled in, since both figures go into the
 * text.
 */
function compactionActivity(record: CompactionRecord, providerName: string): TaskActivity {
  const before = groupedDigits(record.estimatedTokensBefore);
  const after = groupedDigits(record.estimatedTokensAfter);
  return {
    id: randomUUID(),
    label: '压缩早期任务上下文',
    detail: `使用 ${providerName} / ${record.model} 将 ${record.sourceMessageCount} 条早期消息压缩为可逆摘要；估算上下文由 ${before} 降至 ${after} tokens，原始消息未删除。`,
    status: 'completed',
    kind: 'compute',
    createdAt: record.createdAt,
  };
}

/**
 * Checks everything that can be refused before the model is asked, and writes to the store only
 * after the summary has arrived. A refusal, time-out, cancellation or empty answer therefore
 * leaves the task without a new summary.
 */
export async function compactTaskContext(
  store: VeskStore,
  taskId: string,
  additionalText = '',
  signal?: AbortSignal,
  trigger: CompactionRecord['trigger'] = 'manual',
): Promise<{ task: Task; metrics: ContextMetrics }> {
  const task = existingTask(store, taskId);
  if (isTaskBusy(task)) throw new Error('请在当前轮次结束后压缩上下文。');
  const selection = selectContextCompaction(task);
  if (!selection) throw new Error('当前没有足够的早期对话可压缩；至少保留最近三轮原始消息。');
  const runtime = store.providerRuntime(store.publicSettings().activeProviderId);
  if (!runtime.usable) throw new Error('上下文压缩需要可用的模型 API；请先配置当前模型服务。');

  // The signal handed to the request covers both the caller's abort and the time limit, so either
  // one ends the request.
  const summary = await withinLimits({ signal, timeout: SUMMARY_TIMEOUT }, (ended) =>
    requestSummary(runtime, task, selection, ended),
  ).catch((cause: unknown) => {
    // Only the caller's own abort is reported as a cancellation, with the original error as its
    // cause. A time-out or a provider error keeps its own message.
    throw signal?.aborted ? new Error('上下文压缩已取消。', { cause }) : cause;
  });

  // Measured after the wait, not before, because the task may have changed while the model was
  // answering.
  const before = inspectTaskContext(store, taskId, additionalText);
  // The after figure starts at 0 because it can't be known yet: the record itself is part of what
  // has to be measured.
  const record: CompactionRecord = {
    id: randomUUID(),
    summary,
    trigger,
    throughMessageId: selection.throughMessageId,
    compactedMessageIds: selection.compactedMessageIds,
    sourceMessageCount: selection.compactedMessageIds.length,
    sourceCharacters: selection.sourceCharacters,
    estimatedTokensBefore: before.estimatedTokens,
    estimatedTokensAfter: 0,
    providerId: runtime.provider.id,
    model: runtime.provider.model,
    createdAt: new Date().toISOString(),
  };
  // A trial task with the current messages and the new summary. Measuring it against the same
  // budget and additional text makes the two figures comparable, and the result replaces the 0
  // before the record is stored.
  const compacted = { messages: existingTask(store, taskId).messages, contextSummary: record };
  record.estimatedTokensAfter = inspectContextMetrics(compacted, before.budgetTokens, additionalText).estimatedTokens;

  await store.setTaskContextSummary(taskId, record);
  // Pushes to the live task handed in by the store, not to the one read at the start, which may be
  // out of date by now.
  const updated = await store.updateTask(taskId, (live) => {
    live.activities.push(compactionActivity(record, runtime.provider.name));
  });
  return { task: updated, metrics: inspectTaskContext(store, taskId, additionalText) };
}

// What a run takes over from its task, and what therefore can't change while the task is busy.

import {
  type AgentPreferences,
  AUTONOMY_MODES,
  type CompactionRecord,
  INTERACTION_MODES,
  type InteractionMode,
  REASONING_EFFORTS,
  SPEED_MODES,
  type Task,
  VERBOSITIES,
} from '../../../contracts/task.ts';
import { isOneOf } from '../../../contracts/values.ts';
import { checkedContextBudget } from '../context-budget.ts';
import { copyJson } from '../copy-json.ts';
import { withoutAbsent } from '../stored-values.ts';

/**
 * Bounds `contextCompactionHistory`, with the newest records kept; a 41st record pushes out the
 * oldest one.
 */
export const MAX_COMPACTION_RECORDS = 40;

export function checkedChoice<const T>(values: readonly T[], value: unknown, refusal: string): T {
  if (!isOneOf(values, value)) throw new Error(refusal);
  return value;
}

/**
 * Each value is checked before the single assignment at the end, so a refused change leaves the
 * earlier preferences whole.
 */
export function updateAgentPreferences(task: Task, changes: Partial<AgentPreferences>, isBusy: boolean): void {
  if (isBusy) throw new Error('当前轮次运行期间不能修改推理与上下文设置。');
  // `??` falls back to the task's own value on undefined or null only, so an explicit `false` for
  // `autoCompact` still counts as a change.
  const wanted = <Key extends keyof AgentPreferences>(key: Key) => changes[key] ?? task.agentPreferences[key];
  const reasoningEffort = checkedChoice(REASONING_EFFORTS, wanted('reasoningEffort'), '推理强度无效。');
  const verbosity = checkedChoice(VERBOSITIES, wanted('verbosity'), '回答详略设置无效。');
  const autonomyMode = checkedChoice(AUTONOMY_MODES, wanted('autonomyMode'), '自主权策略无效。');
  const speedMode = checkedChoice(SPEED_MODES, wanted('speedMode'), '响应速度无效。');
  const budget = checkedContextBudget(wanted('contextBudgetTokens'), '任务上下文预算应为 8,000–2,000,000 tokens。');
  task.agentPreferences = withoutAbsent({
    reasoningEffort,
    verbosity,
    speedMode,
    autoCompact: Boolean(wanted('autoCompact')),
    autonomyMode,
    contextBudgetTokens: budget,
  });
}

/**
 * The checks come before the assignment, and an invalid mode is refused first, even for a sub-task
 * or a busy task.
 */
export function setInteractionMode(task: Task, mode: InteractionMode, isBusy: boolean): void {
  checkedChoice(INTERACTION_MODES, mode, '交互模式无效。');
  if (task.collaboration) throw new Error('协作子任务由主任务控制交互模式。');
  if (isBusy) throw new Error('当前轮次运行期间不能切换执行/计划模式。');
  task.interactionMode = mode;
}

/** Without a record the full context is in force again; the history stays. */
export function setContextSummary(task: Task, record: CompactionRecord | undefined, isBusy: boolean): void {
  if (isBusy) throw new Error('当前轮次运行期间不能更改上下文摘要检查点。');
  if (!record) {
    delete task.contextSummary;
    return;
  }
  // A record saved again under the same id replaces its earlier entry and moves to the end, so the
  // history holds that id once.
  const earlier = (task.contextCompactionHistory ?? []).filter(({ id }) => id !== record.id);
  task.contextSummary = copyJson(record);
  // `slice` with a negative start keeps the end of the list, which is where the newest record was
  // just put.
  task.contextCompactionHistory = [...earlier, copyJson(record)].slice(-MAX_COMPACTION_RECORDS);
}

// The rows by which the user follows the model's thinking, whose text stays off the screen.

import { randomUUID } from 'node:crypto';
import type { ToolCall } from '../../../contracts/tools.ts';
import { activityForToolCall } from '../../tools/agent-tools.ts';
import { addActivity, updateActivity } from '../run.ts';
import type { Attempt, Round } from './attempt.ts';
import { isPersonCovered } from './round-plan.ts';

const MAX_NAMED_CALLS = 3;

const STRATEGY_LABELS = {
  'plan-execute': '准备分步执行',
  'evaluator-optimizer': '确定检索与核验方式',
  'branch-and-verify': '准备多路径核验',
};

export async function announceStrategy({ run, cognitiveControl: { strategy, reasons } }: Attempt): Promise<void> {
  if (strategy === 'direct') return;
  await addActivity(run, {
    label: STRATEGY_LABELS[strategy],
    detail: `任务特征：${reasons.join('；')}。接下来会先取得可核验证据，再按完成度和不确定性边界作答。`,
  });
}

/** Gives the id of the row that will show the round's decision. */
export async function announceAnalysis(attempt: Attempt, round: Round): Promise<string> {
  if (!attempt.tools.supportsTools) return attempt.run.prepared.activityId;
  const id = randomUUID();
  await addActivity(attempt.run, { id, status: 'running', ...analysisRow(attempt, round) });
  return id;
}

function analysisRow(attempt: Attempt, round: Round) {
  if (round.number === 0) {
    return {
      label: '分析任务并准备第一步',
      detail: '正在判断需要直接回答、先制定计划，还是调用网页、文献库或本地工具。',
    };
  }
  return {
    label: '整理现有证据并决定下一步',
    detail: isPersonCovered(attempt)
      ? '人物身份原页和正式题录已经齐备，正在组织有来源、有边界的最终答复。'
      : '正在比较已取得结果、失败原因和剩余缺口，决定继续核验还是开始输出。',
  };
}

export function announceDecision(attempt: Attempt, activityId: string, calls: ToolCall[]): Promise<void> {
  const row = decisionRow(attempt, calls);
  return updateActivity(attempt.run, activityId, (activity) => Object.assign(activity, row, { status: 'completed' }));
}

function decisionRow({ tools }: Attempt, calls: ToolCall[]) {
  if (calls.length > 0) {
    const labels = calls.slice(0, MAX_NAMED_CALLS).map((call) => activityForToolCall(call.name, call.arguments).label);
    const more = calls.length > MAX_NAMED_CALLS ? `等 ${calls.length} 项` : '';
    return { label: '确定下一步执行动作', detail: `接下来：${labels.join('、')}${more}。` };
  }
  return tools.supportsTools
    ? {
        label: '完成本轮分析并开始整理答复',
        detail: '没有新增工具动作；正在按已取得证据、完成度和不确定性边界生成正文。',
      }
    : { label: '直接回答', detail: '当前问题目标单一且不需要外部证据、项目文件或执行工具，直接生成答复。' };
}

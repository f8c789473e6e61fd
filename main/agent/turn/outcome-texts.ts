// What the first row of a run's work process says once the run has ended.

import { taskModelRequirementLabel } from '../../providers/model-router.ts';
import { groupedDigits } from '../context/context-metrics.ts';
import type { RunBudgetExceededError } from '../run-budget.ts';
import type { Turn, TurnAnswer } from './turn.ts';

/**
 * A direct answer keeps its label even when the image was refused; the text mode label is for the
 * remaining turns.
 */
export function completionLabel({ selfIdentity, directConversation, visionFallback }: TurnAnswer): string {
  if (selfIdentity || directConversation) return '直接回答';
  return visionFallback ? '理解任务与边界（文本模式）' : '理解任务与研究边界';
}

/**
 * The optional parts bring their own leading space, so a missing one leaves no gap. With 2 hits
 * and 1 rebuild the last part reads ` 视觉缓存：2 个命中、1 个重建。`.
 */
export function completionDetail(turn: Turn, answer: TurnAnswer): string {
  const { route } = turn;
  const { visualCache } = answer;
  const routing = route?.hasBackups ? ` 模型能力契约：${taskModelRequirementLabel(route.requirements)}。` : '';
  const cache = visualCache ? ` 视觉缓存：${visualCache.hits} 个命中、${visualCache.misses} 个重建。` : '';
  return `${completionText(turn, answer)}${routing}${cache}`;
}

function completionText({ failedProviders, provider }: Turn, answer: TurnAnswer): string {
  if (answer.selfIdentity) return '当前问题对象明确，不需要调用模型、检索文献、搜索网页或展开执行步骤。';
  // Either `false` or a clause without a subject, so that both sentences below can take it in. Two
  // failed providers A and B with C answering give `从 A、B 自动切换至 C`.
  const switched = failedProviders.length > 0 && `从 ${failedProviders.join('、')} 自动切换至 ${provider?.name}`;
  // The refused image leads here and the switch follows as an earlier event; otherwise the switch
  // comes first.
  if (answer.visionFallback && !answer.directConversation) {
    const earlier = switched ? ` 此前还${switched}。` : '';
    return `当前模型/API 拒绝视觉输入，本轮已明确降级为文本与工具读取；没有把未看到的图表或版面当作已分析证据。${earlier}`;
  }
  const summary = answer.directConversation
    ? '当前问题目标单一且不需要外部证据、项目文件或执行工具，已直接回答。'
    : '任务目标、证据要求和不确定性边界已明确。';
  return switched ? `已${switched}；${summary}` : summary;
}

/**
 * Puts each count before its limit, for example `输出 70,000/64,000 tokens`. Estimated cost shows
 * four decimals, since a run may cost less than a cent.
 */
export function budgetDetail({ message, snapshot: used }: RunBudgetExceededError): string {
  const share = (count: number, limit: number) => `${groupedDigits(count)}/${groupedDigits(limit)}`;
  const cost = used.costBudgetActive
    ? `，估算费用 $${used.estimatedCostUsd.toFixed(4)}/$${used.maxCostUsd?.toFixed(2)}`
    : '，费用预算未启用（未配置模型单价）';
  const counts = [
    `模型请求 ${share(used.modelRequests, used.maxModelRequests)}`,
    `工具 ${share(used.toolCalls, used.maxToolCalls)}`,
    `输入 ${share(used.inputTokens, used.maxInputTokens)} tokens`,
    `输出 ${share(used.outputTokens, used.maxOutputTokens)} tokens`,
  ];
  return `${message} 已使用：${counts.join('，')}${cost}。`;
}

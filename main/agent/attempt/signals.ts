// What happens in a run tightens its strategy and the leash on the model; the user is told of each change.

import { type CognitiveSignal, evolveAdaptiveCognitiveState } from '../../guards/adaptive-cognitive-control.ts';
import { evolveModelBehaviorControl, type ModelBehaviorSignal } from '../../guards/model-behavior-control.ts';
import type { AgentReliabilityEvent } from '../../store/store.ts';
import { addActivity } from '../run.ts';
import type { Attempt } from './attempt.ts';

/** Applied in this order. */
const VISIBLE_WORDS = {
  不受信数据包含疑似越权指令: '外部来源含有疑似越权内容',
  不受信数据: '外部来源',
  read_web_page: '读取网页原页',
  web_search: '网页检索',
  research_search_batch: '文献检索',
  research_search: '文献检索',
  plan_retrieval: '检索计划',
  investigate_academic_person: '人物多通道调查',
};

const BEHAVIOR_SIGNALS: Partial<Record<CognitiveSignal['type'], ModelBehaviorSignal['type']>> = {
  'audit-rejected': 'audit-rejection',
  'repeated-action': 'repeated-action',
};

function visibleReason(reason: string): string {
  return Object.entries(VISIBLE_WORDS).reduce((text, [word, shown]) => text.replaceAll(word, shown), reason);
}

export async function applyModelBehaviorSignal(attempt: Attempt, signal: ModelBehaviorSignal): Promise<void> {
  const { state, changed, reason } = evolveModelBehaviorControl(attempt.modelBehaviorControl, signal);
  attempt.modelBehaviorControl = state;
  if (!changed) return;
  await addActivity(attempt.run, {
    label: '调整下一步执行方式',
    detail: `${visibleReason(reason)}。已根据本轮实际结果收紧工具调用和核验要求，下一步会重新绑定检索对象与计划，避免继续空转。`,
  });
}

export async function applyRuntimeCognitiveSignal(attempt: Attempt, signal: CognitiveSignal): Promise<void> {
  const behavior = BEHAVIOR_SIGNALS[signal.type];
  if (behavior) await applyModelBehaviorSignal(attempt, { type: behavior, source: signal.source });
  const { state, changed, reason } = evolveAdaptiveCognitiveState(attempt.adaptiveCognitiveControl, signal);
  attempt.adaptiveCognitiveControl = state;
  if (!changed) return;
  const shown = visibleReason(reason);
  await addActivity(
    attempt.run,
    state.forceConvergence
      ? {
          label: '停止重复尝试并整理结果',
          detail: `${shown}；已停止没有新增信息的重复动作，接下来只整理已核验结果和明确缺口。`,
        }
      : { label: '调整检索与验证策略', detail: `${shown}。下一步将按已取得的结果重新规划查询和验证，避免重复等待。` },
  );
}

export async function recordReliability({ run }: Attempt, event: AgentReliabilityEvent): Promise<void> {
  try {
    await run.store.recordAgentReliabilityEvent(event);
  } catch {
    // The counters are statistics: losing one must not cost the user a run.
  }
}

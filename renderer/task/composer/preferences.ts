// The wording of the agent preferences, and the choices that the model controls derive from them.

import {
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  type ProviderProtocol,
  type PublicProvider,
  type PublicSettings,
} from '../../../contracts/settings.ts';
import {
  type AutonomyMode,
  REASONING_EFFORTS,
  type ReasoningEffort,
  type SpeedMode,
  type Task,
  type Verbosity,
} from '../../../contracts/task.ts';
import { clamp } from '../../../contracts/values.ts';

export const effortLabels: Record<ReasoningEffort, string> = {
  auto: '自动',
  low: '轻度',
  medium: '中',
  high: '高',
  xhigh: '极高',
  max: '极限',
};
export const verbosityLabels: Record<Verbosity, string> = { low: '精简', medium: '适中', high: '详细' };
export const speedLabels: Record<SpeedMode, string> = { standard: '标准', fast: '快速' };
export const autonomyLabels: Record<AutonomyMode, string> = {
  standard: '帮我批准',
  'confirm-writes': '请求批准',
  'full-access': '完全访问',
  'read-only': '只读',
};

/**
 * The choices in the order listed here. Read-only has a label above but is not among them.
 */
export const autonomyOptions = [
  { mode: 'confirm-writes', title: '请求批准', description: '编辑外部文件和使用互联网时始终询问' },
  { mode: 'standard', title: '帮我批准', description: '仅对检测到的风险操作请求批准' },
  { mode: 'full-access', title: '完全访问权限', description: '可不受限制地访问互联网和您电脑上的文件' },
] as const;

/**
 * Levels are indexes into REASONING_EFFORTS, so a longer or shorter list moves this limit along
 * with it.
 */
export const MAX_SMARTNESS_LEVEL = REASONING_EFFORTS.length - 1;
export const FAST_SPEED_UNSUPPORTED = '当前模型接口不支持 1.5 倍速';
const FAST_PROTOCOLS: readonly ProviderProtocol[] = ['openai-responses', 'direct', 'openai-compatible'];

/**
 * Without a provider the answer is false.
 */
export function supportsFastSpeed(provider: PublicProvider | undefined): boolean {
  return provider !== undefined && FAST_PROTOCOLS.includes(provider.protocol);
}

/**
 * Turns gpt-5-sol into "5 Sol". The patterns are anchored to the start and the end, so the same
 * letters inside a name stay, and an undefined model gives an empty text.
 */
export function modelDisplayName(model: string | undefined): string {
  return (model ?? '')
    .replace(/^gpt-/i, '')
    .replace(/-sol$/i, ' Sol')
    .replace(/-terra$/i, ' Terra');
}

/**
 * A provider counts when it is configured and has its key or needs none. It yields one entry for
 * each selected model, hence none if no model is selected.
 */
export function configuredModels(settings: PublicSettings): { provider: PublicProvider; model: string }[] {
  return settings.providers
    .filter((provider) => provider.configured && (provider.hasApiKey || !provider.requiresApiKey))
    .flatMap((provider) => provider.selectedModels.map((model) => ({ provider, model })));
}

/** The lowest level takes the provider's light model where it has one, every other level its strong one. */
export function smartnessChoice(
  level: number,
  provider: Pick<PublicProvider, 'model' | 'selectedModels'> | undefined,
): { effort: ReasoningEffort; model: string | undefined } {
  // Accepts fractional and outlying levels: 1.6 becomes 2, and -3 becomes 0.
  const step = clamp(Math.round(level), 0, MAX_SMARTNESS_LEVEL);
  // Compares whole words between hyphens or spaces, ignoring case: "sol" is found in gpt-5-Sol but
  // not in gpt-5-solar.
  const named = (word: string) =>
    provider?.selectedModels.find((model) => model.toLowerCase().split(/[-\s]/).includes(word));
  // Level 0 tries terra, then sol, then the provider's current model; higher levels start at sol.
  // Without a provider the model is undefined, while the effort is still set.
  return {
    effort: REASONING_EFFORTS[step] ?? 'max',
    model: (step === 0 ? named('terra') : undefined) ?? named('sol') ?? provider?.model,
  };
}

/**
 * The task's own budget goes before the provider's, and the default comes last. Only a missing
 * value falls through, so a stored 0 would count as a budget.
 */
export function budgetInEffect(task: Task, provider: PublicProvider | undefined): number {
  return task.agentPreferences.contextBudgetTokens ?? provider?.contextBudgetTokens ?? DEFAULT_CONTEXT_BUDGET_TOKENS;
}

// How each API family, and each vendor within it, is asked for deeper reasoning.

import type { ProviderConfig, ProviderProtocol } from '../../../contracts/settings.ts';
import type { ReasoningEffort, Verbosity } from '../../../contracts/task.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { isVendor } from '../vendors.ts';

export interface NativeReasoningPlan {
  /** Also shown to the user when the plan is given up. */
  profile: string;
  /** Merged into the request body. */
  patch: JsonObject;
  /** Dot paths that leave the body when the service refuses the plan. */
  fallbackFields: string[];
  /** Words that tie a refusal to this plan. */
  rejectionTokens: string[];
  /** Only the groups whose words occur in the refusal lose their fields. */
  fallbackGroups?: { fields: string[]; rejectionTokens: string[] }[];
}

export type ReasoningProvider = Pick<ProviderConfig, 'id' | 'protocol' | 'baseUrl' | 'model'> &
  Partial<Pick<ProviderConfig, 'reasoningTransport'>>;

type Effort = Exclude<ReasoningEffort, 'auto'>;

/**
 * What a planner may base its choice on. A planner returns undefined when nothing should be added
 * to the request.
 */
interface Wish {
  provider: ReasoningProvider;
  /** In lower case. */
  model: string;
  /** Absent when the user left it to the model. */
  effort?: Effort;
  verbosity: Verbosity;
}
type Planner = (wish: Wish) => NativeReasoningPlan | undefined;

/**
 * Maps five efforts to four values: xhigh and max share the last. ANTHROPIC_BUDGET therefore gives
 * 14,336 for both.
 */
function scale<Value>(low: Value, medium: Value, high: Value, above: Value): Record<Effort, Value> {
  return { low, medium, high, xhigh: above, max: above };
}
const ANTHROPIC_BUDGET = scale(2_048, 6_144, 10_240, 14_336);
const BUDGET_32K = scale(2_048, 8_192, 16_384, 32_768);
const COHERE_BUDGET = scale(2_048, 8_192, 16_384, 31_000);
/**
 * The UP_TO scales are named after their top step, and efforts above it are lowered to it. Under
 * UP_TO_MAX, xhigh is raised to max instead.
 */
const UP_TO_HIGH = scale('low', 'medium', 'high', 'high');
const UP_TO_XHIGH = scale('low', 'medium', 'high', 'xhigh');
const UP_TO_MAX = scale('low', 'medium', 'high', 'max');
const HIGH_OR_MAX = scale('high', 'high', 'high', 'max');
/**
 * This scale raises high to xhigh, so high, xhigh and max ask for the same depth.
 */
const QWEN_EFFORT = scale('low', 'medium', 'xhigh', 'xhigh');
/**
 * Low switches reasoning off, and the other efforts all become high.
 */
const MISTRAL_EFFORT = scale('none', 'high', 'high', 'high');

const ANTHROPIC_ADAPTIVE = /claude-(?:(?:opus|sonnet)-(?:4-[6-9]|5)|fable|mythos)/;
/**
 * Also matches newer names such as claude-opus-4-6, so ANTHROPIC_ADAPTIVE has to be tested first.
 */
const ANTHROPIC_MANUAL = /claude-(?:opus|sonnet|haiku)-[34]/;
/**
 * Wider than the adaptive pattern by claude-opus-4-5, which takes an effort together with a manual
 * budget.
 */
const ANTHROPIC_TAKES_EFFORT = /claude-(?:(?:fable|mythos)-(?:5|preview)|opus-(?:5|4-[5-8])|sonnet-(?:5|4-6))/;
/**
 * Taking max does not imply taking xhigh: claude-opus-4-6 matches here but not in the next
 * pattern.
 */
const ANTHROPIC_TAKES_MAX = /(?:fable|mythos|opus|sonnet)-5|(?:fable|mythos|opus)-4-[678]/;
const ANTHROPIC_TAKES_XHIGH = /(?:fable|mythos|opus|sonnet)-5|(?:fable|mythos|opus)-4-[78]/;
const BEDROCK_ADAPTIVE = /anthropic\.claude-(?:(?:fable|mythos)[-.]|opus-(?:4-[678]|5)|sonnet-(?:4-6|5))/;
const BEDROCK_NOVA = /amazon\.nova-(?:2|lite-1-5|pro-1-5)/;
const DASHSCOPE_TAKES_EFFORT = /qwen3\.8|max-preview|deepseek-v4|glm-5|kimi/;
const XAI_TAKES_XHIGH = /grok-(?:4\.6|4\.20-multi-agent|[5-9])(?:-|$)/;
const MISTRAL_ADJUSTABLE = /mistral-(?:small-latest|small-2603|medium-3-5)(?:-|$)/;
/**
 * Accepts a plain name or one after a path, as in openai/gpt-5, but not gpt- in the middle of a
 * name.
 */
const OPENAI_REASONING = /(?:^|\/)(?:gpt-|o[134])/;

const EFFORT_TOKENS = ['reasoning_effort', 'reasoning effort'];

/** Makes the plans that are withdrawn by the same fields and words. */
function withdrawnBy(fallbackFields: string[], rejectionTokens = fallbackFields) {
  // The plans from one maker share these two arrays, so neither may be changed in place. Without a
  // second argument, the field names also serve as the rejection words.
  return (profile: string, patch: JsonObject): NativeReasoningPlan => ({
    profile,
    patch,
    fallbackFields,
    rejectionTokens,
  });
}
const responsesPlan = withdrawnBy(
  ['reasoning', 'text'],
  ['reasoning', 'reasoning.context', 'context', 'text.verbosity', 'verbosity'],
);
const anthropicPlan = withdrawnBy(
  ['thinking', 'output_config'],
  ['thinking', 'adaptive', 'budget_tokens', 'output_config', 'effort'],
);
/**
 * All extra fields leave together, whichever of these words the refusal holds.
 */
const bedrockPlan = withdrawnBy(
  ['additionalModelRequestFields'],
  ['thinking', 'output_config', 'reasoningconfig', 'reasoning_config', 'budget_tokens', 'maxreasoningeffort'],
);
const geminiLevelPlan = withdrawnBy(
  ['generationConfig.thinkingConfig'],
  ['thinkingconfig', 'thinkinglevel', 'thinking_level'],
);
const geminiBudgetPlan = withdrawnBy(
  ['generationConfig.thinkingConfig'],
  ['thinkingconfig', 'thinkingbudget', 'thinking_budget'],
);
const ollamaPlan = withdrawnBy(['think'], ['think', 'thinking']);
const coherePlan = withdrawnBy(['thinking'], ['thinking', 'token_budget', 'token budget']);
const effortPlan = withdrawnBy(['reasoning_effort'], EFFORT_TOKENS);
const openRouterPlan = withdrawnBy(['reasoning'], ['reasoning', 'effort']);
const deepSeekPlan = withdrawnBy(['thinking', 'reasoning_effort']);
const manualDashScopePlan = withdrawnBy(['enable_thinking', 'thinking_budget']);
const dashScopePlan = withdrawnBy(['enable_thinking', 'reasoning_effort', 'thinking_budget']);
const openAiChatPlan = withdrawnBy(['reasoning_effort', 'verbosity']);

/**
 * Max is settled first because neither scale below yields it. On claude-opus-4-6, max stays max
 * but xhigh becomes high; on claude-opus-4-7, xhigh stays; on claude-sonnet-4-6, both become high.
 */
function anthropicEffort(effort: Effort, model: string): string {
  if (effort === 'max' && ANTHROPIC_TAKES_MAX.test(model)) return 'max';
  return (ANTHROPIC_TAKES_XHIGH.test(model) ? UP_TO_XHIGH : UP_TO_HIGH)[effort];
}

/**
 * Without an effort this is undefined, and spreading undefined adds no field.
 */
const outputConfig = ({ effort, model }: Wish) =>
  effort && { output_config: { effort: anthropicEffort(effort, model) } };
const manualThinking = (effort: Effort) => ({ thinking: { type: 'enabled', budget_tokens: ANTHROPIC_BUDGET[effort] } });
const thinkingBudget = (effort?: Effort) => effort && { thinking_budget: BUDGET_32K[effort] };

/**
 * Returns a plan even without an effort, because the verbosity is sent either way.
 */
const planResponses: Planner = ({ model, effort, verbosity }) => {
  const text = { verbosity };
  // The ending of the pattern admits gpt-5.6 and gpt-5.6-mini but not gpt-5.60.
  if (/^gpt-5\.6(?:-|$)/.test(model)) {
    const reasoning = { ...(effort && { effort }), context: 'all_turns' };
    return responsesPlan('openai-responses-all-turns', { reasoning, text });
  }
  return responsesPlan('openai-responses', { ...(effort && { reasoning: { effort } }), text });
};

const planAnthropic: Planner = (wish) => {
  const { model, effort } = wish;
  const config = ANTHROPIC_TAKES_EFFORT.test(model) ? outputConfig(wish) : undefined;
  // Adaptive thinking is requested even without an effort, which leaves the depth to the model.
  if (ANTHROPIC_ADAPTIVE.test(model))
    return anthropicPlan('anthropic-adaptive-thinking', { thinking: { type: 'adaptive' }, ...config });
  const thinking = effort && ANTHROPIC_MANUAL.test(model) ? manualThinking(effort) : undefined;
  // Either part is enough for a plan. At high effort, claude-opus-4-5 gets a budget of 10,240 and
  // effort high, while claude-haiku-4-5 gets the budget alone. With neither part there is no plan.
  return (thinking || config) && anthropicPlan('anthropic-extended-thinking', { ...thinking, ...config });
};

const planGoogle: Planner = ({ model, effort }) => {
  if (!effort) return undefined;
  const patch = (thinkingConfig: JsonObject) => ({ generationConfig: { thinkingConfig } });
  // Generation 3 and later take a named level, so max is sent as high. Generation 2.5 takes a
  // token budget, where max is 32,768.
  if (/gemini-[3-9](?:[.-]|$)/.test(model))
    return geminiLevelPlan('gemini-thinking-level', patch({ thinkingLevel: UP_TO_HIGH[effort] }));
  if (!model.includes('gemini-2.5')) return undefined;
  return geminiBudgetPlan('gemini-thinking-budget', patch({ thinkingBudget: BUDGET_32K[effort] }));
};

const planOllama: Planner = ({ model, effort }) => {
  const levels = model.includes('gpt-oss') ? UP_TO_HIGH : UP_TO_MAX;
  // Without an effort, thinking is just switched on and no level is named.
  return ollamaPlan('ollama-native-thinking', { think: effort ? levels[effort] : true });
};

const planCohere: Planner = ({ effort }) =>
  effort &&
  coherePlan('cohere-thinking-budget', { thinking: { type: 'enabled', token_budget: COHERE_BUDGET[effort] } });

const planBedrock: Planner = (wish) => {
  const { model, effort } = wish;
  // The fields are nested under the key that sendWithDowngrades reads from the patch and
  // converseRequest passes on.
  const plan = (profile: string, fields: JsonObject) => bedrockPlan(profile, { additionalModelRequestFields: fields });
  // Has to come before the general Claude test below, which these models would also pass.
  if (BEDROCK_ADAPTIVE.test(model))
    return plan('bedrock-claude-adaptive-thinking', { thinking: { type: 'adaptive' }, ...outputConfig(wish) });
  // Manual thinking needs a number, so a missing effort counts as medium, a budget of 6,144.
  if (model.includes('anthropic.claude'))
    return plan('bedrock-claude-extended-thinking', manualThinking(effort ?? 'medium'));
  if (!BEDROCK_NOVA.test(model)) return undefined;
  // A missing effort counts as high here. That value also makes converseRequest leave out the
  // output limit.
  const reasoningConfig = { type: 'enabled', maxReasoningEffort: UP_TO_HIGH[effort ?? 'high'] };
  return plan('bedrock-nova-reasoning', { reasoningConfig });
};

/** The user has said in the provider's settings which fields it takes. */
const planChosenTransport: Planner = ({ provider: { reasoningTransport: transport }, effort }) => {
  // This transport works without an effort: thinking is switched on and the budget is left out.
  if (transport === 'dashscope-thinking')
    return manualDashScopePlan('manual-dashscope-thinking', { enable_thinking: true, ...thinkingBudget(effort) });
  if (!effort) return undefined;
  // The effort is sent unscaled, so max goes out as max.
  if (transport === 'reasoning-effort') return effortPlan('manual-reasoning-effort', { reasoning_effort: effort });
  if (transport !== 'openrouter-reasoning') return undefined;
  return openRouterPlan('manual-openrouter-reasoning', { reasoning: { effort, exclude: false } });
};

function dashScopeDepth({ model, effort }: Wish): JsonObject | undefined {
  // Depth is given as an effort or as a budget, not both. A model outside the pattern gets 16,384
  // tokens for high, qwen3.8 gets xhigh, and the others in the pattern get high.
  if (!effort || !DASHSCOPE_TAKES_EFFORT.test(model)) return thinkingBudget(effort);
  return { reasoning_effort: (model.includes('qwen3.8') ? QWEN_EFFORT : HIGH_OR_MAX)[effort] };
}

const planVendor: Planner = (wish) => {
  const { provider, model, effort, verbosity } = wish;
  // Returns here even without an effort, so an openai/gpt- model at this vendor does not reach the
  // OpenAI rule below.
  if (isVendor(provider, 'openrouter'))
    return effort && openRouterPlan('openrouter-normalized-reasoning', { reasoning: { effort, exclude: false } });
  if (isVendor(provider, 'deepseek')) {
    // Low and medium are raised to high, and xhigh to max. Without an effort, thinking is still
    // enabled below.
    const depth = effort && { reasoning_effort: HIGH_OR_MAX[effort] };
    return deepSeekPlan('deepseek-thinking-mode', { thinking: { type: 'enabled' }, ...depth });
  }
  if (isVendor(provider, 'qwen'))
    return dashScopePlan('dashscope-thinking', { enable_thinking: true, ...dashScopeDepth(wish) });
  // The vendors above may switch thinking on by themselves; from here on a plan needs an effort.
  if (!effort) return undefined;
  if (isVendor(provider, 'xai')) {
    const levels = XAI_TAKES_XHIGH.test(model) ? UP_TO_XHIGH : UP_TO_HIGH;
    return effortPlan('xai-reasoning-effort', { reasoning_effort: levels[effort] });
  }
  if (isVendor(provider, 'mistral') && MISTRAL_ADJUSTABLE.test(model))
    return effortPlan('mistral-adjustable-reasoning', { reasoning_effort: MISTRAL_EFFORT[effort] });
  if (!OPENAI_REASONING.test(model)) return undefined;
  // With the groups, a refusal that mentions only verbosity costs the verbosity and keeps the
  // reasoning effort.
  return {
    ...openAiChatPlan('openai-compatible-reasoning-effort', { reasoning_effort: effort, verbosity }),
    fallbackGroups: [
      { fields: ['reasoning_effort'], rejectionTokens: EFFORT_TOKENS },
      { fields: ['verbosity'], rejectionTokens: ['verbosity'] },
    ],
  };
};

/**
 * A chosen transport that yields no plan, for example because the effort is missing, falls through
 * to the vendor rules.
 */
const planChat: Planner = (wish) => planChosenTransport(wish) ?? planVendor(wish);

/**
 * The Record type makes the compiler demand a planner for each protocol.
 */
const PLANNERS: Record<ProviderProtocol, Planner> = {
  'openai-responses': planResponses,
  'openai-compatible': planChat,
  direct: planChat,
  anthropic: planAnthropic,
  google: planGoogle,
  ollama: planOllama,
  cohere: planCohere,
  bedrock: planBedrock,
};

export function chooseReasoningPlan(provider: ReasoningProvider, effort: ReasoningEffort, verbosity: Verbosity) {
  // This drops everything a plan would carry, including the verbosity of the Responses API.
  if (provider.reasoningTransport === 'none') return undefined;
  // The model patterns are written in lower case without a case flag, so they rely on this.
  const model = provider.model.toLowerCase();
  return PLANNERS[provider.protocol]({ provider, model, effort: effort === 'auto' ? undefined : effort, verbosity });
}

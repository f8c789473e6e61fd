/*
 * Table tests pin which request fields a provider, model and effort are turned into, and a second
 * test covers how a refused plan is recognised and removed. Small builders make the provider
 * objects and the expected patches, so each row shows just what sets it apart. The tests go
 * through the real plan chooser and the real refusal check, with no mocks. Nothing here records a
 * refusal, so the module's memory of refused profiles stays empty and the order of the rows
 * doesn't matter.
 */
import { expect, test } from 'vitest';
import type { ProviderProtocol } from '../../../contracts/settings.ts';
import type { ReasoningEffort } from '../../../contracts/task.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import type { ReasoningProvider } from './reasoning-plans.ts';
import { isNativeReasoningRejection, nativeReasoningFallbackBody, nativeReasoningPlan } from './reasoning-support.ts';

/**
 * The spread comes last, so a row can replace the placeholder id and address as well as add a
 * transport.
 */
const of = (protocol: ProviderProtocol, model: string, more?: Partial<ReasoningProvider>) => ({
  id: 'p',
  baseUrl: '',
  protocol,
  model,
  ...more,
});
/**
 * Providers that share the OpenAI-compatible protocol are told apart by id, address, model or
 * transport, so the id comes first here and the model has a default.
 */
const chat = (id: string, model = 'm', more?: Partial<ReasoningProvider>) =>
  of('openai-compatible', model, { id, ...more });
/**
 * The Responses rows expect this object nested under `text`, while the o3-mini row spreads it,
 * which puts `verbosity` at the top level of the body.
 */
const text = { verbosity: 'low' };
const adaptive = (effort: string) => ({ thinking: { type: 'adaptive' }, output_config: { effort } });
const manual = (budget: number) => ({ thinking: { type: 'enabled', budget_tokens: budget } });
const gemini = (thinkingConfig: JsonObject) => ({ generationConfig: { thinkingConfig } });

// Neighbouring rows mark where an effort is lowered to what the model takes: `xhigh` becomes
// `high` on claude-opus-4-6 but stays `xhigh` on claude-opus-4-7, and `max` becomes `xhigh` on
// grok-4.6 but `high` on grok-4.5. An `undefined` patch means that no plan is expected.
test.each<[ReasoningProvider, ReasoningEffort, JsonObject | undefined]>([
  [of('anthropic', 'claude-opus-5', { reasoningTransport: 'none' }), 'max', undefined],
  [of('openai-responses', 'gpt-5.60'), 'auto', { text }],
  [of('openai-responses', 'GPT-5.6-mini'), 'high', { reasoning: { effort: 'high', context: 'all_turns' }, text }],
  [of('anthropic', 'claude-opus-4-6'), 'max', adaptive('max')],
  [of('anthropic', 'claude-opus-4-6'), 'xhigh', adaptive('high')],
  [of('anthropic', 'claude-opus-4-7'), 'xhigh', adaptive('xhigh')],
  [of('anthropic', 'claude-opus-4-5'), 'max', { ...manual(14_336), output_config: { effort: 'high' } }],
  [of('anthropic', 'claude-sonnet-4-5'), 'auto', undefined],
  [of('anthropic', 'claude-sonnet-4-5'), 'high', manual(10_240)],
  [of('google', 'gemini-2.5-pro'), 'auto', undefined],
  [of('google', 'gemini-2.5-pro'), 'max', gemini({ thinkingBudget: 32_768 })],
  [of('google', 'gemini-3.5-flash'), 'xhigh', gemini({ thinkingLevel: 'high' })],
  [of('ollama', 'qwen3'), 'auto', { think: true }],
  [of('ollama', 'qwen3'), 'xhigh', { think: 'max' }],
  [of('ollama', 'gpt-oss:20b'), 'xhigh', { think: 'high' }],
  [of('cohere', 'command-a'), 'max', { thinking: { type: 'enabled', token_budget: 31_000 } }],
  [of('bedrock', 'us.anthropic.claude-haiku-4-5'), 'auto', { additionalModelRequestFields: manual(6_144) }],
  [of('bedrock', 'us.anthropic.claude-opus-4-8'), 'low', { additionalModelRequestFields: adaptive('low') }],
  [
    chat('p', 'm', { reasoningTransport: 'dashscope-thinking' }),
    'low',
    { enable_thinking: true, thinking_budget: 2_048 },
  ],
  [chat('deepseek', 'm', { reasoningTransport: 'reasoning-effort' }), 'low', { reasoning_effort: 'low' }],
  [chat('deepseek', 'm', { reasoningTransport: 'reasoning-effort' }), 'auto', { thinking: { type: 'enabled' } }],
  [chat('openrouter', 'm', { baseUrl: 'https://api.deepseek.com' }), 'auto', undefined],
  [chat('p', 'm', { baseUrl: 'https://OpenRouter.ai/api' }), 'max', { reasoning: { effort: 'max', exclude: false } }],
  [chat('qwen', 'qwen3.8-max'), 'high', { enable_thinking: true, reasoning_effort: 'xhigh' }],
  [chat('qwen', 'qwen3.7-plus'), 'high', { enable_thinking: true, thinking_budget: 16_384 }],
  [chat('xai', 'grok-4.6'), 'max', { reasoning_effort: 'xhigh' }],
  [chat('xai', 'grok-4.5'), 'max', { reasoning_effort: 'high' }],
  [chat('mistral', 'mistral-small-2603'), 'low', { reasoning_effort: 'none' }],
  [chat('p', 'openai/o3-mini'), 'low', { reasoning_effort: 'low', ...text }],
  [chat('p', 'llama'), 'low', undefined],
])('%j with %s', (provider, effort, patch) => {
  // The verbosity is fixed at `low`, which is why the rows that carry one expect that value.
  expect(nativeReasoningPlan(provider, effort, 'low')?.patch).toEqual(patch);
});

test('a refusal needs its status, its wording and a word of the plan, and withdraws only the plan', () => {
  const plan = nativeReasoningPlan(of('google', 'gemini-3'), 'low', 'low');
  if (!plan) throw new Error('no plan');
  // The first case meets all three conditions; each later one breaks a single condition: the
  // status, the plan's word, then the wording of a refusal.
  const cases = [
    [400, 'Unknown thinkingLevel'],
    [500, 'Unknown thinkingLevel'],
    [400, 'Unknown model'],
    [400, 'thinkingLevel'],
  ] as const;
  expect(cases.map(([status, detail]) => isNativeReasoningRejection(status, detail, plan))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // `topK` stands beside the plan's field to show that removing a nested field leaves its siblings
  // in place.
  const body = { generationConfig: { topK: 1, thinkingConfig: {} } };
  expect(nativeReasoningFallbackBody(body, plan)).toEqual({ generationConfig: { topK: 1 } });
  // The fallback has to work on a copy, so the body passed in must still hold its field.
  expect(body.generationConfig).toHaveProperty('thinkingConfig');
});

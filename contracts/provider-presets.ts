/*
 * Builds the starting list of model providers, one full configuration for each row of a table. A
 * row holds only what differs between providers; the blank entry supplies the rest and also serves
 * for providers that the user adds. Each call makes new objects, so changing a returned list
 * alters neither the table nor a later result.
 */
import {
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  type ProviderConfig,
  type ProviderProtocol,
  type ProviderRegion,
} from './settings.ts';

/**
 * Has to stay the id of a row in PRESETS, or the default names a provider that providerDefaults
 * doesn't return.
 */
export const DEFAULT_PROVIDER_ID = 'deepseek';
export const OLLAMA_BASE_URL = 'http://127.0.0.1:11434';

/**
 * Rows are read by position. Several neighbours are plain strings, so the type checker won't
 * notice if, say, the address and the model change places.
 */
type Preset = [
  id: string,
  name: string,
  protocol: ProviderProtocol,
  baseUrl: string,
  model: string,
  region: ProviderRegion,
  contextBudgetTokens: number,
];

// biome-ignore format: a table
const PRESETS: Preset[] = [
  ['openai', 'OpenAI', 'openai-responses', 'https://api.openai.com/v1', 'gpt-6-sol', 'international', 1_050_000],
  ['deepseek', 'DeepSeek', 'openai-compatible', 'https://api.deepseek.com', 'deepseek-v4-flash', 'domestic', 1_000_000],
  ['qwen', '通义千问', 'openai-compatible', 'https://dashscope.aliyuncs.com/compatible-mode/v1', 'qwen3.7-plus', 'domestic', 1_000_000],
  ['openrouter', 'OpenRouter', 'openai-compatible', 'https://openrouter.ai/api/v1', 'openai/gpt-5.6-terra', 'international', 128_000],
  ['anthropic', 'Anthropic', 'anthropic', 'https://api.anthropic.com', 'claude-sonnet-5', 'international', 1_000_000],
  ['google', 'Google Gemini', 'google', 'https://generativelanguage.googleapis.com/v1beta', 'gemini-3.6-flash', 'international', 1_048_576],
  ['moonshot', 'Kimi / Moonshot', 'openai-compatible', 'https://api.moonshot.cn/v1', 'kimi-k2.5', 'domestic', 128_000],
  ['zhipu', '智谱 GLM', 'openai-compatible', 'https://open.bigmodel.cn/api/paas/v4', 'glm-5.2', 'domestic', 1_000_000],
  ['doubao', '豆包 / 火山方舟', 'openai-compatible', 'https://ark.cn-beijing.volces.com/api/v3', '请填写推理接入点 ID', 'domestic', 128_000],
  ['siliconflow', 'SiliconFlow', 'openai-compatible', 'https://api.siliconflow.cn/v1', 'deepseek-ai/DeepSeek-V3', 'domestic', 128_000],
  ['hunyuan', '腾讯混元', 'openai-compatible', 'https://tokenhub.tencentmaas.com/v1', 'hunyuan-turbos-latest', 'domestic', 128_000],
  ['xiaomimimo', '小米 MiMo', 'openai-compatible', 'https://api.xiaomimimo.com/v1', 'mimo-v2.5-pro', 'domestic', 1_048_576],
  ['minimax', 'MiniMax', 'openai-compatible', 'https://api.minimaxi.com/v1', 'MiniMax-M2.7', 'domestic', 204_800],
  ['stepfun', '阶跃星辰', 'openai-compatible', 'https://api.stepfun.com/v1', 'step-3.5-flash', 'domestic', 256_000],
  ['xai', 'xAI', 'openai-compatible', 'https://api.x.ai/v1', 'grok-4.6', 'international', 1_000_000],
  ['mistral', 'Mistral AI', 'openai-compatible', 'https://api.mistral.ai/v1', 'mistral-medium-3-5', 'international', 256_000],
  ['groq', 'Groq', 'openai-compatible', 'https://api.groq.com/openai/v1', 'openai/gpt-oss-120b', 'international', 128_000],
  ['ollama', 'Ollama（本地）', 'ollama', OLLAMA_BASE_URL, 'qwen3:8b', 'local', 128_000],
  ['cohere', 'Cohere', 'cohere', 'https://api.cohere.com', 'command-a-plus-05-2026', 'international', 128_000],
  ['bedrock', 'AWS Bedrock', 'bedrock', 'https://bedrock-runtime.us-east-1.amazonaws.com', 'us.amazon.nova-2-lite-v1:0', 'international', 1_000_000],
  ['lmstudio', 'LM Studio（本地）', 'openai-compatible', 'http://127.0.0.1:1234/v1', 'local-model', 'local', 128_000],
];

/** An entry of the user's own, before anything is filled in. */
export function blankProvider(id: string): ProviderConfig {
  // The id doubles as the name, so an entry has one from the start. `selectedModels` is a new
  // array in each call, which keeps two entries from sharing a list.
  return {
    id,
    name: id,
    protocol: 'openai-compatible',
    baseUrl: '',
    model: '',
    selectedModels: [],
    draftModel: '',
    configured: false,
    custom: true,
    requiresApiKey: true,
    region: 'international',
    contextBudgetTokens: DEFAULT_CONTEXT_BUDGET_TOKENS,
    reasoningTransport: 'auto',
    toolTransport: 'auto',
    visionTransport: 'auto',
    authMode: 'auto',
  };
}

/**
 * Keeps the order of the table. The row's model fills `model` alone: `selectedModels` and
 * `draftModel` stay empty and `configured` stays false.
 */
export function providerDefaults(): ProviderConfig[] {
  // The blank entry is spread first so that the row's values replace its own; spread last, it
  // would empty the address and turn `custom` back to true. The region decides about the key:
  // "deepseek" is domestic and requires one, "ollama" is local and doesn't.
  return PRESETS.map(([id, name, protocol, baseUrl, model, region, contextBudgetTokens]) => ({
    ...blankProvider(id),
    name,
    protocol,
    baseUrl,
    model,
    custom: false,
    requiresApiKey: region !== 'local',
    region,
    contextBudgetTokens,
  }));
}

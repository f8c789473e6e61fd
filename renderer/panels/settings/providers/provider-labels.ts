/*
 * Supplies the words that the provider form shows for a provider's settings. The two functions
 * choose the text of the key field from the provider itself, and the placeholder builds on the
 * label. The exported tables are typed as a `Record` over the contract's unions, so a value added
 * to such a union fails type checking until it has a label here.
 */
import type {
  AuthMode,
  ProviderProtocol,
  ProviderRegion,
  PublicProvider,
  ReasoningTransport,
  ToolTransport,
  VisionTransport,
} from '../../../../contracts/settings.ts';

/**
 * Keyed by provider id as a plain string, so the type checker does not notice a missing one;
 * `keyLabel` covers that with its general label.
 */
const providerKeyLabels: Record<string, string> = {
  openai: 'OpenAI API Key',
  deepseek: 'DeepSeek API Key',
  qwen: 'DashScope API Key',
  openrouter: 'OpenRouter API Key',
  anthropic: 'Anthropic API Key',
  google: 'Gemini API Key',
  moonshot: 'Moonshot API Key',
  zhipu: '智谱 API Key',
  doubao: '火山方舟 API Key',
  siliconflow: 'SiliconFlow API Key',
  xai: 'xAI API Key',
  mistral: 'Mistral API Key',
  hunyuan: '腾讯混元 API Key',
  xiaomimimo: '小米 MiMo API Key',
  minimax: 'MiniMax API Key',
  stepfun: '阶跃星辰 API Key',
  groq: 'Groq API Key',
  cohere: 'Cohere API Key',
  bedrock: 'AWS 凭证 JSON',
};

export function keyLabel({ id, custom }: PublicProvider): string {
  // A custom provider skips the table, so it gets the general label whatever its id is.
  return (custom ? undefined : providerKeyLabels[id]) ?? 'API Key / 访问令牌';
}

export function keyPlaceholder(provider: PublicProvider): string {
  // A stored key is checked first, so a Bedrock provider that has one shows the replacement hint,
  // not the list of credential fields.
  if (provider.hasApiKey) return '密钥已安全保存；输入新值可替换';
  return provider.protocol === 'bedrock' ? 'accessKeyId / secretAccessKey / region' : `输入 ${keyLabel(provider)}`;
}

export const regionLabels: Record<ProviderRegion, string> = { international: '国际', domestic: '国内', local: '本地' };

export const protocolLabels: Record<ProviderProtocol, string> = {
  direct: '直连（推荐 · 自动适配）',
  'openai-responses': 'OpenAI Responses',
  'openai-compatible': 'OpenAI Chat Completions 兼容',
  anthropic: 'Anthropic Messages',
  google: 'Google GenerateContent / Vertex',
  ollama: 'Ollama 原生 Chat',
  cohere: 'Cohere Chat v2',
  bedrock: 'AWS Bedrock Converse',
};

export const reasoningTransportLabels: Record<ReasoningTransport, string> = {
  auto: '自动识别',
  none: '不发送推理参数',
  'reasoning-effort': 'reasoning_effort',
  'openrouter-reasoning': 'reasoning.effort',
  'dashscope-thinking': 'enable_thinking',
};

export const toolTransportLabels: Record<ToolTransport, string> = {
  auto: '自动',
  native: '原生 function calling',
  text: '宿主文本动作协议',
};

export const visionTransportLabels: Record<VisionTransport, string> = {
  auto: '自动',
  native: '支持图像 / PDF',
  none: '仅文本 / OCR',
};

export const authModeLabels: Record<AuthMode, string> = {
  auto: '自动',
  bearer: 'Authorization: Bearer',
  'api-key': 'api-key',
  'x-api-key': 'x-api-key',
  'x-goog-api-key': 'x-goog-api-key',
  none: '无认证头',
};

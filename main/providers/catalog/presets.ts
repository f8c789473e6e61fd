/**
 * A static table maps provider ids to addresses and, for some, to suggested models with their
 * context sizes. Entries are positional tuples, so the order inside each one matters as much as
 * its values. The addresses go to different depths: those of Anthropic and Cohere stop at the
 * host, while those of xAI and Mistral include `/v1`. Request builders append their paths
 * accordingly; `modelListUrl`, for example, adds `/v1/models` for Cohere but just `/models` for
 * xAI, so a version segment can't be added or dropped here without checking them. The `Record`
 * type accepts any string as a key, so a caller has to allow for an id that has no entry.
 */
interface CatalogPreset {
  /** The first is the provider's default address. */
  endpoints: [baseUrl: string, label: string][];
  /**
   * Left out where no models are suggested, as for OpenRouter, Groq, Ollama and LM Studio, so
   * readers must handle its absence. The id keeps the service's own spelling, including capitals
   * as in `MiniMax-M2.7` and the region prefix and version suffix of the Bedrock ids; the label is
   * free text for display and may change without touching the id. The last number is a plain token
   * count, and the underscores just group digits: 1_048_576 is 1,024 × 1,024, while 1_000_000 is a
   * round million, so the two are not interchangeable.
   */
  models?: [id: string, label: string, contextBudgetTokens: number][];
}

/** The recommended endpoints and models of the preset providers, by provider id. */
export const presets: Record<string, CatalogPreset> = {
  openai: {
    endpoints: [['https://api.openai.com/v1', 'OpenAI Responses API']],
    models: [
      ['gpt-6-astra', 'GPT-6 Astra · 复杂任务', 1_050_000],
      ['gpt-6-sol', 'GPT-6 Sol · 编程与智能体', 1_050_000],
      ['gpt-6-luna', 'GPT-6 Luna · 高吞吐', 1_050_000],
      ['gpt-5.6-sol', 'GPT-5.6 Sol · 旗舰', 1_050_000],
      ['gpt-5.6-terra', 'GPT-5.6 Terra · 平衡', 1_050_000],
      ['gpt-5.6-luna', 'GPT-5.6 Luna · 高吞吐', 1_050_000],
      ['gpt-5.6', 'GPT-5.6 · Sol 别名', 1_050_000],
    ],
  },
  anthropic: {
    endpoints: [['https://api.anthropic.com', 'Claude Messages API']],
    models: [
      ['claude-fable-5', 'Claude Fable 5 · 最高能力', 1_000_000],
      ['claude-opus-4-8', 'Claude Opus 4.8 · 深度推理', 1_000_000],
      ['claude-sonnet-5', 'Claude Sonnet 5 · 平衡', 1_000_000],
      ['claude-haiku-4-5', 'Claude Haiku 4.5 · 低延迟', 200_000],
    ],
  },
  google: {
    endpoints: [['https://generativelanguage.googleapis.com/v1beta', 'Gemini API v1beta']],
    models: [
      ['gemini-3.6-flash', 'Gemini 3.6 Flash · 最新稳定', 1_048_576],
      ['gemini-3.5-flash', 'Gemini 3.5 Flash · 智能', 1_048_576],
      ['gemini-3.5-flash-lite', 'Gemini 3.5 Flash-Lite · 高吞吐', 1_048_576],
      ['gemini-2.5-pro', 'Gemini 2.5 Pro · 稳定', 1_048_576],
    ],
  },
  deepseek: {
    endpoints: [
      ['https://api.deepseek.com', 'DeepSeek OpenAI 兼容 API'],
      ['https://api.deepseek.com/v1', 'DeepSeek v1 兼容地址'],
    ],
    models: [
      ['deepseek-v4-pro', 'DeepSeek V4 Pro', 1_000_000],
      ['deepseek-v4-flash', 'DeepSeek V4 Flash', 1_000_000],
    ],
  },
  qwen: {
    endpoints: [
      ['https://dashscope.aliyuncs.com/compatible-mode/v1', '百炼 · 中国大陆'],
      ['https://dashscope-intl.aliyuncs.com/compatible-mode/v1', 'Model Studio · 国际'],
    ],
    models: [
      ['qwen3.7-max', 'Qwen3.7 Max · 旗舰', 1_000_000],
      ['qwen3.7-plus', 'Qwen3.7 Plus · 推荐', 1_000_000],
      ['qwen3.6-flash', 'Qwen3.6 Flash · 高性价比', 1_000_000],
    ],
  },
  zhipu: {
    endpoints: [['https://open.bigmodel.cn/api/paas/v4', '智谱开放平台 v4']],
    models: [
      ['glm-5.2', 'GLM-5.2 · 旗舰', 1_000_000],
      ['glm-5.1', 'GLM-5.1 · 长程任务', 1_000_000],
      ['glm-4.7-flash', 'GLM-4.7 Flash · 高性价比', 200_000],
    ],
  },
  xai: {
    endpoints: [['https://api.x.ai/v1', 'xAI Inference API']],
    models: [
      ['grok-4.6', 'Grok 4.6 · 深度推理', 1_000_000],
      ['grok-4.5', 'Grok 4.5 · 旗舰', 1_000_000],
      ['grok-4.3', 'Grok 4.3 · 通用', 1_000_000],
      ['grok-build-0.1', 'Grok Build 0.1 · 编程', 256_000],
    ],
  },
  openrouter: {
    endpoints: [['https://openrouter.ai/api/v1', 'OpenRouter API']],
  },
  moonshot: {
    endpoints: [['https://api.moonshot.cn/v1', 'Moonshot AI · 中国']],
  },
  doubao: {
    endpoints: [['https://ark.cn-beijing.volces.com/api/v3', '火山方舟 · 北京']],
  },
  siliconflow: {
    endpoints: [['https://api.siliconflow.cn/v1', 'SiliconFlow · 中国']],
  },
  hunyuan: {
    endpoints: [['https://tokenhub.tencentmaas.com/v1', '腾讯混元 OpenAI 兼容 API']],
    models: [['hunyuan-turbos-latest', '混元 TurboS · 最新', 128_000]],
  },
  xiaomimimo: {
    endpoints: [
      ['https://api.xiaomimimo.com/v1', '小米 MiMo · 按量付费 API'],
      ['https://token-plan-cn.xiaomimimo.com/v1', '小米 MiMo · Token Plan（中国）'],
    ],
    models: [
      ['mimo-v2.5-pro', 'MiMo V2.5 Pro · 旗舰推理', 1_048_576],
      ['mimo-v2.5', 'MiMo V2.5 · 多模态', 1_048_576],
    ],
  },
  minimax: {
    endpoints: [['https://api.minimaxi.com/v1', 'MiniMax 开放平台']],
    models: [
      ['MiniMax-M2.7', 'MiniMax M2.7 · 旗舰', 204_800],
      ['MiniMax-M2.7-highspeed', 'MiniMax M2.7 Highspeed · 低延迟', 204_800],
    ],
  },
  stepfun: {
    endpoints: [['https://api.stepfun.com/v1', '阶跃星辰开放平台']],
    models: [
      ['step-3.5-flash', 'Step 3.5 Flash · 推理', 256_000],
      ['step-3', 'Step 3 · 通用', 64_000],
    ],
  },
  mistral: {
    endpoints: [['https://api.mistral.ai/v1', 'Mistral AI API']],
    models: [
      ['mistral-medium-3-5', 'Mistral Medium 3.5 · Agent', 256_000],
      ['mistral-small-2603', 'Mistral Small 4 · 混合推理', 256_000],
      ['mistral-small-latest', 'Mistral Small · 最新别名', 256_000],
    ],
  },
  groq: {
    endpoints: [['https://api.groq.com/openai/v1', 'Groq OpenAI 兼容 API']],
  },
  ollama: {
    endpoints: [['http://127.0.0.1:11434', 'Ollama 原生 API · 本机']],
  },
  cohere: {
    endpoints: [['https://api.cohere.com', 'Cohere Chat v2']],
    models: [
      ['command-a-plus-05-2026', 'Command A+ · Agent / 推理 / 视觉', 128_000],
      ['command-a-reasoning-08-2025', 'Command A Reasoning · 深度推理', 256_000],
      ['command-a-vision-07-2025', 'Command A Vision · 视觉', 128_000],
    ],
  },
  bedrock: {
    endpoints: [
      ['https://bedrock-runtime.us-east-1.amazonaws.com', 'AWS Bedrock · us-east-1'],
      ['https://bedrock-runtime.us-west-2.amazonaws.com', 'AWS Bedrock · us-west-2'],
      ['https://bedrock-runtime.ap-southeast-1.amazonaws.com', 'AWS Bedrock · ap-southeast-1'],
    ],
    models: [
      ['us.amazon.nova-2-lite-v1:0', 'Amazon Nova 2 Lite · 推理 / Agent', 1_000_000],
      ['us.anthropic.claude-opus-4-6-v1', 'Claude Opus 4.6 on Bedrock', 1_000_000],
    ],
  },
  lmstudio: {
    endpoints: [['http://127.0.0.1:1234/v1', 'LM Studio · 本机']],
  },
};

import type { ProviderConfig } from '../../contracts/settings.ts';

/** The vendors that need more than plain chat completions, by preset id, with what marks their base address. */
const ADDRESS_MARKS = {
  openrouter: 'openrouter.ai',
  deepseek: 'api.deepseek.com',
  qwen: 'dashscope',
  xai: 'api.x.ai',
  mistral: 'api.mistral.ai',
  moonshot: 'api.moonshot.',
  groq: 'api.groq.com',
};

export function isVendor({ id, baseUrl }: Pick<ProviderConfig, 'id' | 'baseUrl'>, vendor: keyof typeof ADDRESS_MARKS) {
  return id === vendor || baseUrl.toLowerCase().includes(ADDRESS_MARKS[vendor]);
}

/*
 * Maps each protocol to the family that implements it and builds the header that carries the API
 * key, by the family's default unless the configuration names a mode.
 */
import type { AuthMode, ProviderConfig, ProviderProtocol } from '../../contracts/settings.ts';
import { anthropicFamily } from './families/anthropic.ts';
import { bedrockFamily } from './families/bedrock.ts';
import { chatFamily } from './families/chat.ts';
import { cohereFamily } from './families/cohere.ts';
import type { ProviderFamily } from './families/family.ts';
import { googleFamily } from './families/google.ts';
import { ollamaFamily } from './families/ollama.ts';
import { responsesFamily } from './families/responses.ts';

/**
 * The `Record` type makes the compiler ask for an entry when a protocol is added.
 */
export const FAMILIES: Record<ProviderProtocol, ProviderFamily> = {
  'openai-responses': responsesFamily,
  'openai-compatible': chatFamily,
  direct: chatFamily,
  anthropic: anthropicFamily,
  google: googleFamily,
  ollama: ollamaFamily,
  cohere: cohereFamily,
  bedrock: bedrockFamily,
};

export function providerAuthenticationHeaders(
  { protocol, authMode = 'auto' }: Pick<ProviderConfig, 'protocol'> & { authMode?: AuthMode },
  apiKey: string,
): Record<string, string> {
  // Under `auto`, a family without `wire` has no mode and so gets no header.
  const mode = authMode === 'auto' ? FAMILIES[protocol].wire?.keyMode : authMode;
  if (!apiKey || !mode || mode === 'none') return {};
  // Any mode besides `bearer` is itself the name of the header, which then carries the bare key.
  return mode === 'bearer' ? { authorization: `Bearer ${apiKey}` } : { [mode]: apiKey };
}

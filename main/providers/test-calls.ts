// What the tests of this room share.

import { onTestFinished } from 'vitest';
import type { ProviderConfig } from '../../contracts/settings.ts';
import type { AgentToolDefinition } from '../../contracts/tools.ts';
import { type Reply, startModelService } from '../testing/model-service.ts';
import { fetchProviderStream } from './provider-stream.ts';
import type { ProviderStreamCallbacks, ProviderStreamInput } from './stream-types.ts';

/**
 * The path may be null, and no other argument is allowed by the schema.
 */
export const TOOLS: AgentToolDefinition[] = ['read_file', 'list_files'].map((name) => ({
  name,
  description: '读取项目',
  parameters: { type: 'object', properties: { path: { type: ['string', 'null'] } }, additionalProperties: false },
}));

/**
 * Registers the shutdown with the running test, so the service closes even when an assertion
 * fails. Call it from inside a test.
 */
export async function serviceFor(...replies: Reply[]) {
  const service = await startModelService(replies);
  onTestFinished(() => service.close());
  return service;
}

/**
 * Sends one request with defaults for whatever a test leaves out. Input and callbacks are spread
 * last, so a test's own values win; without its own signal, the call is never aborted.
 */
export function ask(
  provider: ProviderConfig,
  input: Partial<ProviderStreamInput> = {},
  callbacks: Partial<ProviderStreamCallbacks> = {},
) {
  // Bedrock gets its credentials as JSON in the place where the other protocols get a plain key.
  const credentials = { accessKeyId: 'id', secretAccessKey: 'secret', region: 'us-east-1' };
  return fetchProviderStream(
    provider,
    provider.protocol === 'bedrock' ? JSON.stringify(credentials) : 'key',
    {
      history: [{ role: 'user', content: '你好' }],
      professionalProfile: '农业综合',
      reasoningEffort: 'auto',
      verbosity: 'medium',
      speedMode: 'standard',
      ...input,
    },
    { signal: new AbortController().signal, onDelta: () => {}, ...callbacks },
  );
}

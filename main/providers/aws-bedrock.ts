// The two calls of the AWS client. Its packages are large, so they load on first use.

import type { ConverseStreamCommandInput } from '@aws-sdk/client-bedrock-runtime';
import { type BedrockConnection, parseBedrockConnection } from './bedrock/connection.ts';
import { type ConverseRequestParts, converseRequest } from './bedrock/request.ts';
import { type BedrockConverseResult, collectBedrockConverseStream } from './bedrock/stream.ts';
import type { ProviderStreamCallbacks } from './stream-types.ts';

const MAX_LISTED_MODELS = 200;

export interface BedrockConverseInput extends ConverseRequestParts, ProviderStreamCallbacks {
  baseUrl: string;
  secret: string;
}

/**
 * A connection without credentials leaves the client to look for them in its usual places, and one
 * without an endpoint leaves it the region's default address.
 */
async function clientConfig({ region, credentials }: BedrockConnection, endpoint?: string) {
  const { NodeHttpHandler } = await import('@smithy/node-http-handler');
  // The client's default, HTTP/2, fails on plain gateways. Trying again is the run's decision, not the client's.
  return { region, credentials, endpoint, requestHandler: new NodeHttpHandler(), maxAttempts: 1 };
}

export async function listBedrockModels(
  baseUrl: string,
  secret: string,
  signal: AbortSignal,
): Promise<{ id: string; label?: string }[]> {
  // Parsed before the import, so a bad address or secret is refused without loading the packages.
  const connection = parseBedrockConnection(baseUrl, secret);
  const { BedrockClient, ListFoundationModelsCommand } = await import('@aws-sdk/client-bedrock');
  const client = new BedrockClient(await clientConfig(connection, connection.controlEndpoint));
  try {
    const command = new ListFoundationModelsCommand({ byOutputModality: 'TEXT' });
    const { modelSummaries = [] } = await client.send(command, { abortSignal: signal });
    // The cut comes last, so legacy models and blank ids use up none of the 200 places. A model
    // without a lifecycle stays in the list.
    return modelSummaries
      .filter(({ modelLifecycle }) => modelLifecycle?.status !== 'LEGACY')
      .map(({ modelId = '', modelName }) => ({ id: modelId.trim(), ...(modelName && { label: modelName }) }))
      .filter(({ id }) => id)
      .slice(0, MAX_LISTED_MODELS);
  } finally {
    // Runs after success, failure and abort alike, so that no connections of this client stay
    // open.
    client.destroy();
  }
}

/**
 * Sends one conversation to the runtime endpoint and reads the answer to its end. Text reaches the
 * caller through `onDelta` on the way; the promise gives the collected result.
 */
export async function streamBedrockConverse(input: BedrockConverseInput): Promise<BedrockConverseResult> {
  const connection = parseBedrockConnection(input.baseUrl, input.secret);
  const { BedrockRuntimeClient, ConverseStreamCommand } = await import('@aws-sdk/client-bedrock-runtime');
  const client = new BedrockRuntimeClient(await clientConfig(connection, connection.runtimeEndpoint));
  try {
    // Stored conversations are plain JSON; the service is the judge of their shape.
    const command = new ConverseStreamCommand(converseRequest(input) as ConverseStreamCommandInput);
    const { stream } = await client.send(command, { abortSignal: input.signal });
    // The client's type allows an answer without a stream, which would leave nothing to collect.
    if (!stream) throw new Error('AWS Bedrock 没有返回 ConverseStream 数据。');
    // The `await` matters: without it, `finally` would destroy the client while the stream was
    // still being read.
    return await collectBedrockConverseStream(stream, input.onDelta);
  } finally {
    client.destroy();
  }
}

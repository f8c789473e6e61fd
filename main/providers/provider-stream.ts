/*
 * Runs one model call over HTTP or Bedrock and returns its result, with the API key removed from
 * answers and errors alike. `fetchProviderStream` prepares the call and chooses the way by
 * protocol: a family with a `wire` goes through `runHttpCall`, one without goes to
 * `runBedrockCall`. Over HTTP, a reply that shows the input to be too long can lead to another
 * round with an enlarged body.
 */
import type { ProviderConfig } from '../../contracts/settings.ts';
import { estimateTextTokens } from '../../contracts/token-estimate.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { errorWithoutSecrets, withoutSecrets } from '../base/secret-quotes.ts';
import { operationAborted } from '../base/time-limit.ts';
import { runBedrockCall } from './bedrock/call.ts';
import type { HttpWire } from './families/family.ts';
import { requestText } from './families/request-text.ts';
import { readHttpReply } from './http/reply.ts';
import { requestBody, sendHttpRequest } from './http/request.ts';
import { beginModelCall, type ModelCall, rememberRefusals } from './model-call.ts';
import { BrokenReplyError, InputTooLongError } from './provider-errors.ts';
import { FAMILIES } from './provider-families.ts';
import type { ProviderStreamCallbacks, ProviderStreamInput, ProviderStreamResult, TokenUsage } from './stream-types.ts';

/** Some gateways report a bad key as an ordinary answer, and quote it. */
function resultWithoutKey(result: ProviderStreamResult, apiKey: string): ProviderStreamResult {
  const { text, capabilityDowngrade } = result;
  return {
    ...result,
    text: withoutSecrets(text, [apiKey]),
    ...(capabilityDowngrade && { capabilityDowngrade: withoutSecrets(capabilityDowngrade, [apiKey]) }),
  };
}

async function runHttpCall(
  call: ModelCall,
  wire: HttpWire,
  wanted = requestBody(call, wire),
): Promise<ProviderStreamResult> {
  const { body, response } = await sendHttpRequest(call, wire, wanted);
  try {
    const result = await readHttpReply(call, wire, response);
    // Reached only after the reply was read to its end, and given the body that was really sent,
    // which need not be `wanted`.
    wire.context?.keep(body, call.provider);
    return { ...result, usage: result.usage ?? estimatedUsage(body, result) };
  } catch (error) {
    if (error instanceof BrokenReplyError) throw error.of(call.provider.name);
    // A wire without `context` gives undefined, and then the error goes on. Otherwise the call
    // repeats itself until a reply succeeds or `enlarge` offers nothing more.
    const enlarged = error instanceof InputTooLongError ? wire.context?.enlarge(body, call.provider) : undefined;
    if (!enlarged) throw error;
    return runHttpCall(call, wire, enlarged);
  }
}

function estimatedUsage(
  body: JsonObject,
  { text, textToolAssistantText, toolCalls }: ProviderStreamResult,
): TokenUsage {
  const received = [textToolAssistantText ?? text, ...toolCalls.map((call) => call.arguments)];
  const inputTokens = estimateTextTokens(requestText(body));
  return { estimate: { inputTokens, outputTokens: estimateTextTokens(received.join('\n')) } };
}

/** One request to one model. It has no time-out of its own: only the caller's signal ends a silent call. */
export async function fetchProviderStream(
  provider: ProviderConfig,
  apiKey: string,
  input: ProviderStreamInput,
  callbacks: ProviderStreamCallbacks,
): Promise<ProviderStreamResult> {
  const call = beginModelCall(provider, apiKey, input, callbacks);
  const { wire } = FAMILIES[provider.protocol];
  try {
    const result = await (wire ? runHttpCall(call, wire) : runBedrockCall(call));
    // Must stand before `rememberRefusals`: a stopped call neither returns a result nor leaves
    // anything remembered.
    call.signal.throwIfAborted();
    rememberRefusals(call);
    return resultWithoutKey(result, apiKey);
  } catch (error) {
    // After a stop, whatever error the connection raised is replaced by the same abort error.
    throw call.signal.aborted ? operationAborted() : errorWithoutSecrets(error, [apiKey]);
  }
}

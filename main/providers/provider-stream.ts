import type { ProviderConfig } from '../../contracts/settings.ts';
import { errorWithoutSecrets, withoutSecrets } from '../base/secret-quotes.ts';
import { operationAborted } from '../base/time-limit.ts';
import { runBedrockCall } from './bedrock-call.ts';
import { readHttpReply } from './http-reply.ts';
import { sendHttpRequest } from './http-request.ts';
import { beginModelCall, rememberRefusals } from './model-call.ts';
import { FAMILIES } from './provider-families.ts';
import type { ProviderStreamCallbacks, ProviderStreamInput, ProviderStreamResult } from './stream-types.ts';

/** Some gateways report a bad key as an ordinary answer, and quote it. */
function resultWithoutKey(result: ProviderStreamResult, apiKey: string): ProviderStreamResult {
  const { text, capabilityDowngrade } = result;
  return {
    ...result,
    text: withoutSecrets(text, [apiKey]),
    ...(capabilityDowngrade && { capabilityDowngrade: withoutSecrets(capabilityDowngrade, [apiKey]) }),
  };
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
    const result = await (wire ? readHttpReply(call, wire, await sendHttpRequest(call, wire)) : runBedrockCall(call));
    call.signal.throwIfAborted();
    rememberRefusals(call);
    return resultWithoutKey(result, apiKey);
  } catch (error) {
    throw call.signal.aborted ? operationAborted() : errorWithoutSecrets(error, [apiKey]);
  }
}

import type { Dispatcher, RequestInit as UndiciRequestInit } from 'undici';
import { errorMessage } from '../../contracts/errors.ts';
import { asRecord, asText } from '../../contracts/values.ts';
import { systemProxyFor } from './system-proxy.ts';

export type HttpSender = (url: string, init: RequestInit) => Promise<Response>;

/** A local model may think for longer than any default allows; only the caller's signal ends a silent call. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };
const MAX_LABEL_LENGTH = 120;

let directAgent: Dispatcher | undefined;

async function fetchThrough(dispatcher: Dispatcher, url: string, init: RequestInit): Promise<Response> {
  const { fetch } = await import('undici');
  // Node's own types for these records are an older copy of undici's.
  return (await fetch(url, { ...(init as UndiciRequestInit), dispatcher })) as Response;
}

const directFetch: HttpSender = async (url, init) => {
  const { Agent } = await import('undici');
  directAgent ??= new Agent(NO_TIMEOUTS);
  return fetchThrough(directAgent, url, init);
};

/** Takes the operating system's route: the proxy is looked up for each call, because a VPN comes and goes. */
export const systemNetworkFetch: HttpSender = async (url, init) => {
  const uri = await systemProxyFor(new URL(url));
  if (!uri) return directFetch(url, init);
  const { ProxyAgent } = await import('undici');
  const agent = new ProxyAgent({ uri, ...NO_TIMEOUTS });
  try {
    return await fetchThrough(agent, url, init);
  } finally {
    // Closing waits for the body, which the caller has yet to read.
    agent.close().catch((error: unknown) => console.error('proxy connection did not close', error));
  }
};

/** The system's code of a network failure where there is one, else its message without API keys. */
export function networkErrorLabel(error: unknown): string {
  const code = asText(asRecord(asRecord(error).cause).code);
  if (/^[A-Z0-9_]+$/.test(code)) return code;
  return errorMessage(error)
    .replace(/sk-[\w-]{12,}/g, 'sk-[redacted]')
    .slice(0, MAX_LABEL_LENGTH);
}

/** Any response counts, whatever its status; only a server that can't be reached is tried by the second route. */
export async function fetchWithSystemNetworkFallback(
  url: string,
  init: RequestInit & { body?: string },
  primary = directFetch,
  fallback = systemNetworkFetch,
): Promise<Response> {
  try {
    return await primary(url, init);
  } catch (primaryError) {
    if (init.signal?.aborted) throw primaryError;
    try {
      return await fallback(url, init);
    } catch (cause) {
      if (init.signal?.aborted) throw cause;
      throw new Error(`常规通道 ${networkErrorLabel(primaryError)}；系统通道 ${networkErrorLabel(cause)}`, { cause });
    }
  }
}

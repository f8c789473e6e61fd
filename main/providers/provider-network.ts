import type { Dispatcher, RequestInit as UndiciRequestInit } from 'undici';
import { errorMessage } from '../../contracts/errors.ts';
import { asRecord, asText } from '../../contracts/values.ts';
import { systemProxyFor } from './system-proxy.ts';

/** `hasNext` says that another route is tried when this one can't reach the server. */
export type HttpSender = (url: string, init: RequestInit, hasNext?: boolean) => Promise<Response>;

/** A local model may think for longer than any default allows; only the caller's signal ends a silent call. */
const NO_TIMEOUTS = { headersTimeout: 0, bodyTimeout: 0 };
const HURRIED_CONNECT_MS = 4_000;
const ROUTE_MEMORY_MS = 600_000;
const MAX_LABEL_LENGTH = 120;

/** Loading it holds the event loop for some 50 ms, so the application does that before its window opens. */
export const loadHttpClient = () => import('undici');

let patientAgent: Dispatcher | undefined;
let hurriedAgent: Dispatcher | undefined;

/** Until when requests to a host begin with the system's route, because only that reached it. */
const systemFirstUntilMs = new Map<string, number>();

/** Failures of requests that had gone out: their server may have taken them, and a model service charges for that. */
const failedAfterSending = new WeakSet<object>();

async function fetchThrough(route: Dispatcher, url: string, init: RequestInit): Promise<Response> {
  const { fetch } = await loadHttpClient();
  let isSent = false;
  const dispatcher = route.compose((dispatch) => (options, handler) => {
    const start = handler.onRequestStart?.bind(handler);
    handler.onRequestStart = (...details) => {
      isSent = true;
      start?.(...details);
    };
    return dispatch(options, handler);
  });
  try {
    // Node's own types for these records are an older copy of undici's.
    return (await fetch(url, { ...(init as UndiciRequestInit), dispatcher })) as Response;
  } catch (error) {
    if (isSent && error instanceof Error) failedAfterSending.add(error);
    throw error;
  }
}

const directFetch: HttpSender = async (url, init, hasNext) => {
  const { Agent } = await loadHttpClient();
  patientAgent ??= new Agent(NO_TIMEOUTS);
  hurriedAgent ??= new Agent({ ...NO_TIMEOUTS, connect: { timeout: HURRIED_CONNECT_MS } });
  return fetchThrough(hasNext ? hurriedAgent : patientAgent, url, init);
};

/** Takes the operating system's route: the proxy is looked up for each call, because a VPN comes and goes. */
export const systemNetworkFetch: HttpSender = async (url, init, hasNext) => {
  const uri = await systemProxyFor(new URL(url));
  if (!uri) return directFetch(url, init, hasNext);
  const { ProxyAgent } = await loadHttpClient();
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

/**
 * Any response counts, whatever its status; only a server that can't be reached is tried by the second route. Reading
 * twice does no harm, so a request without a body always gets its second try.
 */
export async function fetchWithSystemNetworkFallback(
  url: string,
  init: RequestInit & { body?: string },
  direct = directFetch,
  system = systemNetworkFetch,
  nowMs = () => performance.now(),
): Promise<Response> {
  const host = URL.parse(url)?.host ?? '';
  const beginsWithSystem = nowMs() < (systemFirstUntilMs.get(host) ?? 0);
  const [first, second] = beginsWithSystem ? [system, direct] : [direct, system];
  try {
    return await first(url, init, true);
  } catch (firstError) {
    if (init.signal?.aborted) throw firstError;
    if (init.body !== undefined && failedAfterSending.has(Object(firstError))) {
      throw new Error(`服务没有回答就断开了连接（${networkErrorLabel(firstError)}）`, { cause: firstError });
    }
    const response = await second(url, init, false).catch((cause: unknown) => {
      if (init.signal?.aborted) throw cause;
      const [ofDirect, ofSystem] = beginsWithSystem ? [cause, firstError] : [firstError, cause];
      const labels = `常规通道 ${networkErrorLabel(ofDirect)}；系统通道 ${networkErrorLabel(ofSystem)}`;
      throw new Error(labels, { cause });
    });
    if (beginsWithSystem) systemFirstUntilMs.delete(host);
    else systemFirstUntilMs.set(host, nowMs() + ROUTE_MEMORY_MS);
    return response;
  }
}

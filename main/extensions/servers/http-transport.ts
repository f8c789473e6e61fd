import { setTimeout as sleep } from 'node:timers/promises';
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { systemNetworkFetch } from '../../providers/provider-network.ts';
import { MAX_MESSAGE_BYTES, MESSAGE_TOO_LARGE } from './pacing.ts';
import type { McpServerConfig } from './server-config.ts';

const RECONNECTION = {
  initialReconnectionDelay: 500,
  reconnectionDelayGrowFactor: 1.8,
  maxReconnectionDelay: 10_000,
  maxRetries: 2,
};
/** How much of a body the client may work through before the event loop gets a turn. */
const SLICE_BYTES = 32 * 1024;

function requestHeaders({ headers, bearerTokenEnvVar }: McpServerConfig): Headers {
  const token = bearerTokenEnvVar && process.env[bearerTokenEnvVar];
  if (bearerTokenEnvVar && !token) throw new Error(`环境变量 ${bearerTokenEnvVar} 未设置，无法连接 MCP 服务。`);
  try {
    const all = new Headers(headers);
    if (token) all.set('Authorization', `Bearer ${token}`);
    return all;
  } catch {
    // The original message quotes the secret value.
    throw new Error('MCP 请求头或 Bearer Token 含有不能发送的字符。');
  }
}

/** Bounds one message, and spreads a large or endless body over many turns of the event loop. */
function pacedBody(isEventStream: boolean): TransformStream<Uint8Array, Uint8Array> {
  let messageBytes = 0;
  let unrestedBytes = 0;
  return new TransformStream({
    async transform(chunk, body) {
      for (let start = 0; start < chunk.length; start += SLICE_BYTES) {
        const slice = Buffer.from(chunk.subarray(start, start + SLICE_BYTES));
        const endsEvent = isEventStream && (slice.includes('\n\n') || slice.includes('\r\n\r\n'));
        messageBytes = endsEvent ? 0 : messageBytes + slice.length;
        if (messageBytes > MAX_MESSAGE_BYTES) throw new Error(MESSAGE_TOO_LARGE);
        body.enqueue(slice);
        unrestedBytes += slice.length;
        if (unrestedBytes < SLICE_BYTES) continue;
        unrestedBytes = 0;
        await sleep(1);
      }
    },
  });
}

/** One route only: a second try by another route could send a write twice. */
async function pacedFetch(url: string | URL, init: RequestInit = {}): Promise<Response> {
  const response = await systemNetworkFetch(url.toString(), init);
  if (!response.body) return response;
  const { status, statusText, headers } = response;
  const isEventStream = response.ok && (headers.get('content-type')?.includes('text/event-stream') ?? false);
  return new Response(response.body.pipeThrough(pacedBody(isEventStream)), { status, statusText, headers });
}

export function createHttpTransport(config: McpServerConfig): Transport {
  return new StreamableHTTPClientTransport(new URL(config.url ?? ''), {
    requestInit: { headers: requestHeaders(config) },
    reconnectionOptions: RECONNECTION,
    fetch: pacedFetch,
  });
}

/** A server that was restarted no longer knows the session. */
export function isSessionLost(transport: Transport, error: unknown): boolean {
  if (!transport.sessionId || !(error instanceof StreamableHTTPError)) return false;
  return error.code === 404 || error.code === 400;
}

import { errorMessage } from '../../../contracts/errors.ts';
import { headersForOtherOrigin, redirectTarget } from '../../base/redirects.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { finishInSlices, type SlicedWork } from '../../guards/sliced-work.ts';
import { decodeBody } from './charset.ts';
import { assertPublicUrl, type NetworkOptions } from './public-network.ts';

export type RequestFunction = (url: string, init?: RequestInit) => Promise<Response>;

export interface GuardedFetchOptions extends NetworkOptions {
  fetch?: RequestFunction;
  /** Awaited before an attempt, so that the primary client's own start isn't charged to its time-out. Never rejects. */
  startClient?: (signal?: AbortSignal) => Promise<void>;
  /** Takes over when the primary client gives a redirect up. */
  redirectFallbackFetch?: RequestFunction;
  /** Of one attempt, up to its response. */
  timeoutMs?: number;
  maximumPageBytes?: number;
}

export interface RequestSettings {
  method?: string;
  headers: Record<string, string>;
  body?: string;
}

export interface GuardedResponse {
  response: Response;
  /** The address of the last hop. */
  url: string;
}

const MEBIBYTE = 1_024 * 1_024;
const DEFAULT_TIMEOUT_MS = 15_000;
const DEFAULT_MAX_PAGE_BYTES = 5 * MEBIBYTE;
/** A body may take this many times as long as its response. */
const BODY_TIME_FACTOR = 2;
const COPIED_AT_ONCE_BYTES = 65_536;
const MAX_REDIRECTS = 5;
const CANCELLED_REDIRECT = /(redirect|重定向).*(cancel|abort|取消)|ERR_ABORTED/i;

/** Frees the connection of a response that nobody will read. */
export function discardBody({ body }: Response): void {
  body?.cancel().catch(() => undefined);
}

/** Copying megabytes at once holds the loop of a busy machine. Shared memory reaches a worker without a second copy. */
function* joinInSharedMemory(chunks: Uint8Array[], size: number): SlicedWork<Buffer> {
  const joined = Buffer.from(new SharedArrayBuffer(size));
  let offset = 0;
  for (const chunk of chunks) {
    for (let start = 0; start < chunk.length; start += COPIED_AT_ONCE_BYTES) {
      joined.set(chunk.subarray(start, start + COPIED_AT_ONCE_BYTES), offset + start);
      yield;
    }
    offset += chunk.length;
  }
  return joined;
}

/** Requests in which every hop passes the public-network guard and everything is bounded. */
export class GuardedFetch {
  private readonly primary: RequestFunction;
  readonly fallback?: RequestFunction;
  private readonly timeoutMs: number;
  private readonly maximumPageBytes: number;

  constructor(private readonly options: GuardedFetchOptions = {}) {
    this.primary = options.fetch ?? ((url, init) => fetch(url, init));
    this.fallback = options.redirectFallbackFetch;
    this.timeoutMs = options.timeoutMs ?? DEFAULT_TIMEOUT_MS;
    this.maximumPageBytes = options.maximumPageBytes ?? DEFAULT_MAX_PAGE_BYTES;
  }

  /** Gives the final response, whatever its status. */
  async fetchResponse(
    address: string,
    settings: RequestSettings,
    signal?: AbortSignal,
    redirects = 0,
    client = this.primary,
  ): Promise<GuardedResponse> {
    const url = await withinLimits({ signal }, () => assertPublicUrl(address, this.options));
    if (client === this.primary) await this.options.startClient?.(signal);
    let response: Response;
    try {
      const timeout = { ms: this.timeoutMs, message: '网页请求超时（timeout）。' };
      response = await withinLimits({ signal, timeout }, (ended) =>
        client(url.href, { ...settings, redirect: 'manual', signal: ended }),
      );
    } catch (error) {
      const canRepeat = client !== this.fallback && !signal?.aborted && CANCELLED_REDIRECT.test(errorMessage(error));
      if (!canRepeat || !this.fallback) throw error;
      return this.fetchResponse(address, settings, signal, redirects, this.fallback);
    }
    const target = redirectTarget(response, url.href);
    if (!target) return { response, url: url.href };
    discardBody(response);
    if (redirects >= MAX_REDIRECTS) throw new Error(`网页重定向超过 ${MAX_REDIRECTS} 次。`);
    const passedOn =
      target.origin === url.origin ? settings : { headers: headersForOtherOrigin(Object.entries(settings.headers)) };
    return this.fetchResponse(target.href, passedOn, signal, redirects + 1, client);
  }

  async bodyText(response: Response, signal?: AbortSignal): Promise<string> {
    return decodeBody(await this.bodyBytes(response, signal), response.headers.get('content-type') ?? '');
  }

  async bodyBytes(response: Response, signal?: AbortSignal): Promise<Buffer> {
    const tooLarge = () => new Error(`页面超过 ${Math.round(this.maximumPageBytes / MEBIBYTE)} MB 读取上限。`);
    const reader = response.body?.getReader();
    const readAll = async () => {
      if (Number(response.headers.get('content-length')) > this.maximumPageBytes) throw tooLarge();
      const chunks: Uint8Array[] = [];
      let size = 0;
      for (let read = await reader?.read(); read && !read.done; read = await reader?.read()) {
        size += read.value.length;
        if (size > this.maximumPageBytes) throw tooLarge();
        chunks.push(read.value);
      }
      return finishInSlices(joinInSharedMemory(chunks, size));
    };
    try {
      const timeout = { ms: this.timeoutMs * BODY_TIME_FACTOR, message: '网页正文读取超时（timeout）。' };
      return await withinLimits({ signal, timeout }, readAll);
    } finally {
      reader?.cancel().catch(() => undefined);
    }
  }
}

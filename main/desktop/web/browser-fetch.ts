/*
 * Follows redirects on top of a `send` that makes one request at a time. `fetchWith` lets
 * `Request` normalise the input, then sends, looks for a redirect target and builds the next
 * request, until a response has no target.
 */
import { headersForOtherOrigin, redirectTarget } from '../../base/redirects.ts';
import type { SingleRequest } from './request-page.ts';

const MAX_REDIRECTS = 20;

function redirected(request: SingleRequest, status: number, target: URL): SingleRequest {
  const { url, headers, signal } = request;
  const asGet = { url: target.href, method: 'GET', signal };
  if (target.origin !== new URL(url).origin) return { ...asGet, headers: new Headers(headersForOtherOrigin(headers)) };
  // Within one origin, 307 and 308 repeat the method and body; other redirects become a GET
  // without a body.
  return status === 307 || status === 308 ? { ...request, url: target.href } : { ...asGet, headers };
}

/** Behaves as `fetch` does, over a client that makes single requests. */
export async function fetchWith(
  send: (request: SingleRequest) => Promise<Response>,
  address: string | URL,
  { signal, ...init }: RequestInit = {},
): Promise<Response> {
  const first = new Request(address, init);
  // Held in memory because a body stream can be read only once, while a 307 sends it again.
  const body = first.body ? Buffer.from(await first.arrayBuffer()) : undefined;
  let request: SingleRequest = { url: first.url, method: first.method, headers: first.headers, body, signal };
  // Allows 21 requests: the first and 20 redirects.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!/^https?:/.test(request.url)) throw new Error('仅允许读取 HTTP/HTTPS 网址。');
    const response = await send(request);
    const target = first.redirect === 'manual' ? undefined : redirectTarget(response, request.url);
    // `url` and `redirected` are read-only getters on a Response, so own properties have to cover
    // them.
    if (!target)
      return Object.defineProperties(response, { url: { value: request.url }, redirected: { value: redirects > 0 } });
    if (first.redirect === 'error') throw new Error('该请求不允许重定向。');
    request = redirected(request, response.status, target);
  }
  throw new Error(`网页重定向超过 ${MAX_REDIRECTS} 次。`);
}

/*
 * Fetches one address and returns its content together with where and when it was read. Status and
 * content type are checked before the body is read, so a refused response isn't downloaded for
 * nothing. The same `pageContent` then runs inline for a small body or in a worker for a large
 * one.
 */
import { workerCaller } from '../../base/worker-call.ts';
import { domainOf, normalizedUrl } from './addresses.ts';
import { discardBody, type GuardedFetch } from './guarded-fetch.ts';
import { type PageBody, pageContent } from './page-content.ts';
import type { PageContentFunctions } from './page-content.worker.ts';
import workerFile from './page-content.worker.ts?entry';
import type { WebPage } from './records.ts';

const HEADERS = {
  accept: 'text/html, text/plain;q=0.9, application/xhtml+xml;q=0.8, application/json;q=0.8',
  'user-agent': 'Quillfen/0.37 evidence-reader',
};
/** A longer body would hold the event loop, and is worth the start of a thread. */
const MAX_INLINE_BODY_BYTES = 100_000;

const callWorker = workerCaller<PageContentFunctions>(workerFile);

/**
 * Expects a lower-case type, since the patterns are case-sensitive. The optional prefix lets
 * `application/ld+json` count as JSON.
 */
function formatOf(contentType: string): PageBody['format'] | undefined {
  if (/^(application|text)\/([a-z0-9.-]+\+)?json(;|$)/.test(contentType)) return 'json';
  if (/text\/html|application\/xhtml\+xml/.test(contentType)) return 'html';
  return contentType.includes('text/plain') ? 'text' : undefined;
}

export async function readPage(web: GuardedFetch, address: string, signal?: AbortSignal): Promise<WebPage> {
  const url = normalizedUrl(address);
  if (!url) throw new Error('网址无效或不是 HTTP/HTTPS 地址。');
  const { response, url: finalUrl } = await web.fetchResponse(url, { headers: HEADERS }, signal);
  const contentType = response.headers.get('content-type')?.toLowerCase() ?? '';
  const format = formatOf(contentType);
  if (!response.ok || !format) {
    // Nothing will read this body any more, so it is let go before the error leaves.
    discardBody(response);
    throw new Error(
      response.ok ? `暂不支持直接读取 ${contentType || '未知类型'}。` : `网页读取失败（HTTP ${response.status}）。`,
    );
  }
  const body = { format, contentType, bytes: await web.bodyBytes(response, signal) };
  // A body of exactly 100,000 bytes still runs inline.
  const content =
    body.bytes.length > MAX_INLINE_BODY_BYTES ? await callWorker('pageContent', body, signal) : pageContent(body);
  return { url, finalUrl, domain: domainOf(finalUrl), fetchedAt: new Date().toISOString(), contentType, ...content };
}

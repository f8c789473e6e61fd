// The only way from a pack to the network: one bounded GET to one of four public interfaces.

import { z } from 'zod';
import { asRecord, asText, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { boundedText, countUpTo, type PackContext } from './pack-tool.ts';

/**
 * Bare origins without a trailing slash or path: apiUrl glues the path straight on, and
 * fetchOfficialData compares url.origin with them exactly.
 */
const API_ORIGINS = {
  github: 'https://api.github.com',
  crossref: 'https://api.crossref.org',
  europepmc: 'https://www.ebi.ac.uk',
  datacite: 'https://api.datacite.org',
};
const TIMEOUT_MS = 12_000;
const MAX_RESPONSE_BYTES = 1_000_000;
const HEADERS = { Accept: 'application/json', 'User-Agent': 'Quillfen/0.39 (read-only public metadata)' };

export const resultLimit = countUpTo(5, 5);
export const searchInput = { query: boundedText(2, 300), limit: resultLimit };
export const doiInput = { doi: boundedText(6, 300) };
export const checkedAtField = { checkedAt: z.string() };

export class HttpStatusError extends Error {
  constructor(readonly status: number) {
    super(`公开接口返回 HTTP ${status}。`);
  }
}

/**
 * Only the query is escaped here (a space becomes "+"), so a caller has to encode variable path
 * segments first.
 */
export function apiUrl(api: keyof typeof API_ORIGINS, path: string, query: Record<string, string | number> = {}): URL {
  const url = new URL(API_ORIGINS[api] + path);
  for (const [key, value] of Object.entries(query)) url.searchParams.set(key, String(value));
  return url;
}

/**
 * The slash is encoded too, which keeps a DOI one path segment: 10.1000/a becomes 10.1000%2Fa.
 */
export function doiSegment(doi: string): string {
  if (!/^10\.\d{4,9}\/[\w.()/:;+-]+$/.test(doi)) throw new Error('DOI 格式无效。');
  return encodeURIComponent(doi);
}

async function readBoundedBody({ headers, body }: Response): Promise<string> {
  const tooLarge = new Error('接口响应超过 1 MB 上限。');
  // A missing length reads as Number(null), which is 0, and passes; the count in the loop is then
  // the limit that holds.
  if (Number(headers.get('content-length')) > MAX_RESPONSE_BYTES) throw tooLarge;
  if (!body) throw new Error('公开接口没有返回正文。');
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body) {
    bytes += chunk.length;
    if (bytes > MAX_RESPONSE_BYTES) throw tooLarge;
    chunks.push(chunk);
  }
  // Joined before decoding, because a chunk can end in the middle of a multi-byte character.
  return Buffer.concat(chunks).toString();
}

export async function fetchOfficialData({ fetch }: PackContext, url: URL): Promise<unknown> {
  if (!Object.values(API_ORIGINS).includes(url.origin)) throw new Error('只允许访问已核定的公开接口。');
  // The origin check covers the first address only, so a redirect fails instead of being followed.
  // The timeout also runs while the body is read.
  const response = await fetch(url, { headers: HEADERS, redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) });
  try {
    if (!response.ok) throw new HttpStatusError(response.status);
    return JSON.parse(await readBoundedBody(response));
  } finally {
    // An error status or an oversized declared length leaves the body unread, and cancelling it
    // frees the connection.
    if (!response.bodyUsed) await response.body?.cancel();
  }
}

export async function fetchOfficialJson(context: PackContext, url: URL): Promise<JsonObject> {
  const data = await fetchOfficialData(context, url);
  if (!isRecord(data)) throw new Error('公开接口返回了无效 JSON。');
  return data;
}

export async function fetchOfficialArray(context: PackContext, url: URL): Promise<JsonObject[]> {
  const data = await fetchOfficialData(context, url);
  if (!Array.isArray(data)) throw new Error('公开接口返回了无效列表。');
  return data.filter(isRecord);
}

export function textField(record: unknown, key: string, limit = 500): string {
  return asText(asRecord(record)[key]).slice(0, limit);
}

export function numberField(record: unknown, key: string): number {
  const value = Number(asRecord(record)[key]);
  // Text such as "2021" becomes 2021, while a missing or unreadable value becomes 0, so 0 doesn't
  // prove that the interface sent a number.
  return Number.isFinite(value) ? value : 0;
}

export function checkedNow<Result>(result: Result): Result & { checkedAt: string } {
  return { ...result, checkedAt: new Date().toISOString() };
}

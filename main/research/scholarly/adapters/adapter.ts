// What the adapters of the open scholarly APIs share: their input, and how they ask.

import type { ResearchRecord, ResearchSort } from '../../../../contracts/research.ts';
import { asRecord, type JsonObject } from '../../../../contracts/values.ts';
import { successText, timedRequest } from '../../timed-request.ts';
import { type QueryParameters, withParameters } from '../../web/addresses.ts';
import type { EngineSettings } from '../engine-options.ts';

export const MAX_PAGE_SIZE = 50;
export const CLIENT_AGENT = 'Quillfen/0.38.7 research-client';
const JSON_CLIENT_AGENT = 'Quillfen/0.5 research-client';
const MAX_ERROR_DETAIL_CHARS = 280;

/** One query, as it is put to one source. */
export interface SourceQuery {
  query: string;
  yearFrom?: number;
  yearTo?: number;
  limit: number;
  sort: ResearchSort;
  deepInstitutional: boolean;
}

export interface RequestContext {
  settings: EngineSettings;
  signal?: AbortSignal;
}

export type Adapter = (input: SourceQuery, context: RequestContext) => Promise<ResearchRecord[]>;

/** Twice the limit, because merging and ranking will drop some. */
export function pageSize({ limit }: SourceQuery): number {
  return Math.min(MAX_PAGE_SIZE, 2 * limit);
}

export function hasYearBound({ yearFrom, yearTo }: SourceQuery): boolean {
  return yearFrom !== undefined || yearTo !== undefined;
}

/** The filters for the first and last day of the years that are bounded. */
export function dateFilters({ yearFrom, yearTo }: SourceQuery, fromName: string, toName: string): string[] {
  return [...(yearFrom ? [`${fromName}:${yearFrom}-01-01`] : []), ...(yearTo ? [`${toName}:${yearTo}-12-31`] : [])];
}

export function apiAddress(baseUrl: string, path: string, parameters: QueryParameters): URL {
  return withParameters(path ? `${baseUrl.replace(/\/+$/, '')}/${path}` : baseUrl, parameters);
}

export function request<Result>(
  url: string,
  init: Omit<RequestInit, 'signal'>,
  { settings, signal }: RequestContext,
  read: (response: Response) => Promise<Result>,
): Promise<Result> {
  return timedRequest(settings.fetch, url, { ...init, timeoutMs: settings.timeoutMs, signal }, read);
}

function identifiedAs(agent: string, accept: string, { settings: { contactEmail } }: RequestContext) {
  return { headers: { accept, 'user-agent': contactEmail ? `${agent} (${contactEmail})` : agent } };
}

/** NCBI repeats the key in its refusals, and this text reaches the model and the task's record. */
function refusalDetail(body: string, url: URL): string {
  const key = url.searchParams.get('api_key');
  return (key ? body.replaceAll(key, '***') : body).replace(/\s+/g, ' ').slice(0, MAX_ERROR_DETAIL_CHARS).trim();
}

export function getJson(url: URL, context: RequestContext): Promise<JsonObject> {
  return request(url.href, identifiedAs(JSON_CLIENT_AGENT, 'application/json', context), context, async (response) => {
    const body = await response.text();
    if (response.ok) return asRecord(JSON.parse(body));
    throw new Error([`HTTP ${response.status}`, refusalDetail(body, url)].filter(Boolean).join(' · '));
  });
}

export function getXml(url: URL, context: RequestContext): Promise<string> {
  const accept = 'application/xml, application/atom+xml, text/xml;q=0.9';
  return request(url.href, identifiedAs(CLIENT_AGENT, accept, context), context, successText);
}

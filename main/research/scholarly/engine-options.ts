/*
 * Defines the settings of the scholarly engine and resolves them from two places. `withDefaults`
 * fills in base addresses, times and `fetch`, which turns a caller's partial options into settings
 * where those fields are present. Keys and connector addresses aren't part of that step: they are
 * looked up by name or source when asked for, first in the options and then in the environment.
 * The portal searches are optional, and `connector` passes over a route whose search is absent.
 */
import type { PortalSource, ResearchSource } from '../../../contracts/research-sources.ts';
import type { Fetch } from '../timed-request.ts';
import type { ScholarlyCitation, WebPage } from '../web-research.ts';

/** A page of a portal that a web search found. Only the pages that were read bring a citation. */
export interface PortalMetadataItem {
  title: string;
  url: string;
  snippet: string;
  publishedAt?: string;
  citation?: ScholarlyCitation;
}

export interface DeepSearchOutcome {
  records: PortalMetadataItem[];
  queryUrl: string;
  totalAvailable?: number;
}

type PortalSearch<Outcome> = (
  source: PortalSource,
  query: string,
  limit: number,
  signal?: AbortSignal,
) => Promise<Outcome>;

const DEFAULTS = {
  openAlexBaseUrl: 'https://api.openalex.org',
  crossrefBaseUrl: 'https://api.crossref.org',
  europePmcBaseUrl: 'https://www.ebi.ac.uk/europepmc/webservices/rest',
  pubmedBaseUrl: 'https://eutils.ncbi.nlm.nih.gov/entrez/eutils',
  arxivBaseUrl: 'https://export.arxiv.org/api/query',
  semanticScholarBaseUrl: 'https://api.semanticscholar.org/graph/v1',
  doajBaseUrl: 'https://doaj.org/api',
  /** Of each single request. */
  timeoutMs: 12_000,
  cacheMs: 600_000,
};

export interface ResearchEngineOptions extends Partial<typeof DEFAULTS> {
  fetch?: Fetch;
  /** Awaited before a search, so that a client's own start isn't charged to the sources' time-outs. Never rejects. */
  startClient?: (signal?: AbortSignal) => Promise<void>;
  contactEmail?: string;
  openAlexApiKey?: string;
  semanticScholarApiKey?: string;
  ncbiApiKey?: string;
  /**
   * Where a source has an address here or in the environment, `connector` uses that alone and
   * makes no portal search.
   */
  connectorUrls?: Partial<Record<ResearchSource, string>>;
  connectorApiKeys?: Partial<Record<ResearchSource, string>>;
  officialPageReader?: (url: string, signal?: AbortSignal) => Promise<WebPage>;
  publicMetadataSearch?: PortalSearch<PortalMetadataItem[]>;
  institutionalMetadataSearch?: PortalSearch<DeepSearchOutcome>;
}

export type EngineSettings = ResearchEngineOptions & typeof DEFAULTS & { fetch: Fetch };

/**
 * Later spreads win, so an option present as undefined would also replace its default: leave out
 * what should keep it.
 */
export function withDefaults(options: ResearchEngineOptions): EngineSettings {
  return { ...DEFAULTS, fetch, ...options };
}

const KEY_VARIABLES = {
  openAlexApiKey: 'QUILLFEN_OPENALEX_API_KEY',
  semanticScholarApiKey: 'QUILLFEN_SEMANTIC_SCHOLAR_API_KEY',
  ncbiApiKey: 'QUILLFEN_NCBI_API_KEY',
};

/**
 * `||` instead of `??` lets an empty option fall through to the variable, and makes an empty
 * variable count as not configured.
 */
function configured(option: string | undefined, variable: string): string | undefined {
  return option || process.env[variable] || undefined;
}

export function serviceKey(options: ResearchEngineOptions, name: keyof typeof KEY_VARIABLES): string | undefined {
  return configured(options[name], KEY_VARIABLES[name]);
}

/**
 * A source `x-y` gives `QUILLFEN_X_Y_URL`; hyphens become underscores because shells don't accept
 * them in variable names.
 */
function connectorEnvName(source: ResearchSource, suffix: 'URL' | 'API_KEY'): string {
  return `QUILLFEN_${source.toUpperCase().replaceAll('-', '_')}_${suffix}`;
}

export function connectorUrl(options: ResearchEngineOptions, source: ResearchSource): string | undefined {
  return configured(options.connectorUrls?.[source], connectorEnvName(source, 'URL'));
}

export function connectorKey(options: ResearchEngineOptions, source: ResearchSource): string | undefined {
  return configured(options.connectorApiKeys?.[source], connectorEnvName(source, 'API_KEY'));
}

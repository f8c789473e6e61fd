import type { AuthMode, ProviderConfig } from './settings.ts';

export interface ProviderProbeResult {
  providerId: string;
  /** A model list was read. */
  ok: boolean;
  /** 0 when no request was made. */
  latencyMs: number;
  models: string[];
  /** Absent when the list is empty. */
  configuredModelAvailable?: boolean;
  error?: string;
}

export interface ProviderCatalogEndpoint {
  baseUrl: string;
  label: string;
  source: 'configured' | 'official-preset';
}

export interface ProviderCatalogModel {
  id: string;
  label?: string;
  contextBudgetTokens?: number;
  createdAt?: string;
  reasoningEfforts?: string[];
  defaultReasoningEffort?: string;
  reasoningRequired?: boolean;
  supportsReasoningBudget?: boolean;
  supportsNativeTools?: boolean;
  supportsVision?: boolean;
  source: 'live' | 'official-preset' | 'configured';
}

export interface ProviderCatalogSnapshot {
  providerId: string;
  fetchedAt: string;
  /** The list came from the provider itself. */
  live: boolean;
  source: 'official-presets' | 'live-api' | 'live-api+official-presets';
  endpoints: ProviderCatalogEndpoint[];
  models: ProviderCatalogModel[];
  latencyMs?: number;
  /** A note for the page; the snapshot is usable all the same. */
  error?: string;
}

/** The fields of the provider form, which may not be saved yet. */
export interface CatalogProvider extends Pick<ProviderConfig, 'id' | 'protocol' | 'baseUrl' | 'model'> {
  name?: string;
  requiresApiKey?: boolean;
  authMode?: AuthMode;
}

export interface ProviderCatalogRequest extends CatalogProvider {
  /** The key as typed into the form. */
  apiKey?: string;
  /** Skips the cache. */
  force?: boolean;
}

/** Blanks trimmed at both ends, then every trailing slash removed. */
export function normalizeProviderBaseUrl(baseUrl: string): string {
  return baseUrl.trim().replace(/\/+$/, '');
}

const RAW_TOOL_MARKUP =
  /<\s*[|｜]\s*[|｜]\s*DSML\s*[|｜]\s*[|｜]\s*(?:tool_calls|invoke|parameter)\s*>|<\s*quillfen_actions\b/i;

/** The text holds tool-call markup that nobody executed; it is never an answer. */
export function isRawToolProtocolText(text: string): boolean {
  return RAW_TOOL_MARKUP.test(text);
}

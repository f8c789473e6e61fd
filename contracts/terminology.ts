// Concepts of AGROVOC, the FAO's agricultural thesaurus.

export type TermLanguage = 'zh' | 'en';
/**
 * Either language may be missing, so a reader needs a fallback, such as `preferred.zh ??
 * preferred.en ?? uri`.
 */
export type ByLanguage<Value> = Partial<Record<TermLanguage, Value>>;

export interface TerminologySearchInput {
  query: string;
  language?: TermLanguage;
  limit?: number;
}

export interface TerminologyRecord {
  uri: string;
  preferred: ByLanguage<string>;
  alternative: ByLanguage<string[]>;
  definition: ByLanguage<string>;
  broaderUri?: string;
  modifiedAt?: string;
  source: 'AGROVOC';
}

/**
 * `language` is optional in the input but required here: the response states which one was used.
 */
export interface TerminologyResponse {
  query: string;
  language: TermLanguage;
  records: TerminologyRecord[];
  durationMs: number;
  cached: boolean;
  source: { name: 'AGROVOC'; ok: boolean; error?: string };
}

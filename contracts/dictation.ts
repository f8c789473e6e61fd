/**
 * The request and answer of a dictation; the request allows two cultures, while the answer's
 * culture is any string.
 */
export type DictationCulture = 'zh-CN' | 'en-US';

export interface DictationRequest {
  culture?: DictationCulture;
  timeoutMs?: number;
}

export interface DictationResult {
  text: string;
  confidence: number;
  culture: string;
}

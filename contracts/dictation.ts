export type DictationCulture = 'zh-CN' | 'en-US';

export interface DictationInput {
  culture?: DictationCulture;
  timeoutMs?: number;
}

export interface DictationResult {
  text: string;
  confidence: number;
  culture: string;
}

import type { JsonObject } from '../../../contracts/values.ts';

/** `miss`: built and written to disk. `disabled`: built, and there is no disk store. */
export type CacheStatus = 'memory' | 'disk' | 'miss' | 'disabled';

export interface VisualAttachmentRecord {
  name: string;
  path: string;
  /** The content type that was sent. */
  mimeType: string;
  bytes: number;
  sha256: string;
  mode: 'native-image' | 'native-pdf' | 'rendered-pdf-pages';
  pages?: number;
  pagesSent?: number;
  /** A hit only when nothing of this attachment had to be built. */
  cache: 'hit' | 'miss';
  sourceCache: CacheStatus;
  derivativeCache?: CacheStatus;
}

/** The visual input of one provider attempt. */
export interface MultimodalContent {
  /** In the shape of the provider's family. */
  blocks: JsonObject[];
  records: VisualAttachmentRecord[];
  skipped: { name: string; reason: string }[];
  /** Tells the model what was sent and what was held back. */
  notice: string;
  cache: { hits: number; misses: number; rootConfigured: boolean };
}

import type { DocumentFormat } from '../../../../contracts/workspace.ts';
import { type ParsedDocument, parseDocument } from './parse-document.ts';

const FIRST_SCREEN_CHARACTERS = 6_000;

export interface ParseRequest {
  text: string;
  footnotePrefix: string;
  /** Of a document whose text our readers have extracted; absent for Markdown. */
  format?: DocumentFormat;
}

export interface ParseReport extends ParsedDocument {
  /** False for the document's beginning, which is sent ahead so that reading can start. */
  whole: boolean;
}

self.addEventListener('message', ({ data: { text, footnotePrefix, format } }: MessageEvent<ParseRequest>) => {
  const report = (part: string) => {
    const parsed: ParseReport = { ...parseDocument(part, footnotePrefix, format), whole: part.length === text.length };
    self.postMessage(parsed);
  };
  if (text.length > 2 * FIRST_SCREEN_CHARACTERS) {
    const lineEnd = text.lastIndexOf('\n', FIRST_SCREEN_CHARACTERS);
    report(text.slice(0, lineEnd > 0 ? lineEnd : FIRST_SCREEN_CHARACTERS));
  }
  report(text);
});

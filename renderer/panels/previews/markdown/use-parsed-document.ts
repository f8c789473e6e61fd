/*
 * Runs the parser in a worker and hands its reports to React. A long text reports twice, first its
 * beginning and then the whole, and each report replaces the one before. A change of text, prefix
 * or format ends the worker and starts another.
 */
import { useEffect, useId, useState } from 'react';
import type { DocumentFormat } from '../../../../contracts/workspace.ts';
import type { ParseReport, ParseRequest } from './parse-document.worker.ts';

export interface DocumentParse {
  text: string;
  /** Absent until the first screen is ready. */
  parsed?: ParseReport;
  failed?: boolean;
}

/** Parses off the page's thread: a long document with many tables takes seconds. */
export function useParsedDocument(text: string, format?: DocumentFormat): DocumentParse {
  const footnotePrefix = useId();
  const [outcome, setOutcome] = useState<DocumentParse>();
  useEffect(() => {
    const worker = new Worker(new URL('./parse-document.worker.ts', import.meta.url), { type: 'module' });
    worker.addEventListener('message', ({ data: parsed }: MessageEvent<ParseReport>) => {
      setOutcome({ text, parsed });
      if (parsed.whole) worker.terminate();
    });
    worker.addEventListener('error', (event) => {
      // Keeps the browser from reporting the error a second time.
      event.preventDefault();
      console.error('Failed to parse a Markdown file', event.message);
      setOutcome({ text, failed: true });
    });
    worker.postMessage({ text, footnotePrefix, format } satisfies ParseRequest);
    return () => worker.terminate();
  }, [text, footnotePrefix, format]);
  // Right after a change of text the state still holds the former document's outcome, which must
  // not be shown for the new one.
  return outcome?.text === text ? outcome : { text };
}

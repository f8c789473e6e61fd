import { fenceAfter } from './fences.ts';
import { LIST_ITEM } from './retrieval-sources.ts';

/** Definitions of links and footnotes, fences that may hold other fences, and markup. */
const REACHES_ACROSS_BLOCKS = /\]:|````|~~~|^\s*</m;

/** Whether a part of the text may read differently once the other parts are known. */
export function needsWholeParse(text: string): boolean {
  return REACHES_ACROSS_BLOCKS.test(text);
}

/**
 * Cuts a text at the blank lines where its parts read the same alone as together: outside code, formulas and lists.
 * Text that is appended later can change only the last part, so the others need no second parse.
 */
export function splitStreamingBlocks(text: string): string[] {
  const blocks: string[] = [];
  let lines: string[] = [];
  let fence: string | undefined;
  let isInList = false;
  for (const line of text.split('\n')) {
    if (!fence) {
      const isItem = LIST_ITEM.test(line);
      if (lines.at(-1) === '' && /^\S/.test(line) && !(isInList && isItem)) {
        blocks.push(lines.join('\n').trimEnd());
        lines = [];
        isInList = false;
      }
      isInList ||= isItem;
    }
    fence = fenceAfter(line, fence);
    lines.push(line);
  }
  return [...blocks, lines.join('\n')];
}

// What the readers of all formats share.

import type { DocumentReadOptions, DocumentSource, ItemRange } from '../../../contracts/workspace.ts';

export interface OutputBuilder {
  append(text: string): void;
  value(): string;
  /** How many characters it still takes. */
  room(): number;
  truncated(): boolean;
}

export interface Reading {
  source: DocumentSource;
  options: DocumentReadOptions;
  output: OutputBuilder;
}

/** After the first cut nothing more is taken, however short. */
export function outputBuilder(maxChars: number): OutputBuilder {
  let text = '';
  let isCut = false;
  return {
    append(piece) {
      if (isCut) return;
      const remaining = maxChars - text.length;
      isCut = piece.length > remaining;
      // Half a surrogate pair is no text: some model services refuse a request that holds one.
      text += isCut ? piece.slice(0, remaining).replace(/[\ud800-\udbff]$/, '') : piece;
    },
    value: () => text,
    room: () => maxChars - text.length,
    truncated: () => isCut,
  };
}

export function cleanText(text: string): string {
  if (!/\s/.test(text)) return text;
  return text
    .replaceAll('\r', '')
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim();
}

/** The range with its defaults filled in, or nothing when it does not lie within `count` items. */
export function rangeWithin(count: number, { start = 1, end = count }: Partial<ItemRange>): ItemRange | undefined {
  const isValid = Number.isInteger(start) && Number.isInteger(end) && start >= 1 && start <= end && end <= count;
  return isValid ? { start, end } : undefined;
}

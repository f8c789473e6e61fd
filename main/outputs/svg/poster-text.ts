import { wrapText } from '../line-breaking.ts';

export function filledTexts(texts: string[]): string[] {
  return texts.map((text) => text.trim()).filter(Boolean);
}

/** A blank text has no lines. */
export function linesOf(text: string, maximumUnits: number): string[] {
  return filledTexts([text]).flatMap((filled) => wrapText(filled, maximumUnits));
}

/** A poster never cuts or shrinks a text: it refuses, and says what to shorten. */
export function linesWithin(text: string, maximumUnits: number, capacity: number, refusal: string): string[] {
  const lines = linesOf(text, maximumUnits);
  if (lines.length > capacity) throw new Error(refusal);
  return lines;
}

// A piece from anywhere in a text file. It may begin and end within a line, or even within a character.

import { isAscii } from 'node:buffer';
import { type DecodedText, decodeAs, isSound, type TextFormat, textFormat } from './text-encoding.ts';

interface TextPart {
  /** The file's own first bytes. */
  beginning: Buffer;
  offset: number;
  bytes: Buffer;
  endsFile: boolean;
}

const BYTES_WITHIN_CHARACTER = [0, 1, 2, 3];
/** What a part may end behind without tearing a figure in two, the best first. */
const BREAKS = ['\n', ',', ' '];

function formatOfPart({ beginning, offset, bytes }: TextPart): TextFormat {
  // Where a file begins with nothing but figures, the part's own whole lines tell more.
  return textFormat(offset > 0 && isAscii(beginning) ? bytes.subarray(bytes.indexOf('\n') + 1) : beginning);
}

function firstCharacterAt(format: TextFormat, { offset, bytes }: TextPart): number {
  if (format.encoding === 'utf-16') return offset % 2;
  if (offset === 0) return 0;
  return BYTES_WITHIN_CHARACTER.find((start) => isSound(format, bytes.subarray(start), true)) ?? 0;
}

/** A break in the first half would leave most of the part unread: a map layer's features are lines of many kilobytes. */
function endOfLastBreak(whole: Buffer | string): number | undefined {
  return BREAKS.map((mark) => whole.lastIndexOf(mark) + 1).find((end) => end > whole.length / 2);
}

/** Behind the last line where one ends late enough, or at least behind a whole character. */
function endOfWholeText(format: TextFormat, bytes: Buffer): number {
  if (format.encoding === 'utf-16') {
    const text = new TextDecoder(format.label, { ignoreBOM: true }).decode(bytes);
    return 2 * (endOfLastBreak(text) ?? Math.floor(bytes.length / 2));
  }
  const isWhole = (cut: number) => isSound(format, bytes.subarray(0, bytes.length - cut), false);
  return endOfLastBreak(bytes) ?? bytes.length - (BYTES_WITHIN_CHARACTER.find(isWhole) ?? 0);
}

/** `length` is the number of bytes whose text this is: what is left over would tear a figure or a character in two. */
export function decodePart(part: TextPart): DecodedText & { length: number } {
  const format = formatOfPart(part);
  const start = firstCharacterAt(format, part);
  const characters = part.bytes.subarray(start);
  const length = part.endsFile ? characters.length : endOfWholeText(format, characters);
  const text = decodeAs(format, characters.subarray(0, length));
  return { text, encoding: format.encoding, length: start + length };
}

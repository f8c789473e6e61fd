// How the bytes of a text file are read and given back. Chinese Excel saves tables in GBK, Notepad and PowerShell put a
// byte-order mark in front, and other programs find their files again only in the encoding that they wrote.

import { isUtf8 } from 'node:buffer';
import type { TextEncoding } from '../../../contracts/workspace.ts';
import { encodeGbk } from './gbk-encoder.ts';

export interface TextFormat {
  /** None for plain UTF-8. */
  encoding?: TextEncoding;
  /** What the platform's decoder calls it. */
  label: 'utf-8' | 'gb18030' | 'utf-16le' | 'utf-16be' | 'windows-1252';
  mark: Buffer;
}

export interface DecodedText {
  text: string;
  encoding?: TextEncoding;
}

export interface EncodedText {
  bytes: Buffer;
  encoding?: TextEncoding;
}

const MARKED_UTF_8: TextFormat = { encoding: 'utf-8-sig', label: 'utf-8', mark: Buffer.from('efbbbf', 'hex') };
const MARKED_FORMATS: TextFormat[] = [
  MARKED_UTF_8,
  { encoding: 'utf-16', label: 'utf-16le', mark: Buffer.from('fffe', 'hex') },
  { encoding: 'utf-16', label: 'utf-16be', mark: Buffer.from('feff', 'hex') },
];
const UTF_8: TextFormat = { label: 'utf-8', mark: Buffer.alloc(0) };
const GB_18030: TextFormat = { encoding: 'gb18030', label: 'gb18030', mark: UTF_8.mark };
const WINDOWS_1252: TextFormat = { encoding: 'cp1252', label: 'windows-1252', mark: UTF_8.mark };

/** Every byte is a character of Windows-1252. Unused codes and whole UTF-8 characters tell a damaged file of another kind. */
const NOT_WESTERN = /[\x81\x8d\x8f\x90\x9d]|[\xc2-\xf4][\x80-\xbf]/;

export function decodeAs({ label }: TextFormat, bytes: Uint8Array, mayEndCut = false, fatal = false): string {
  // Node 20 takes Windows-1252 for Latin-1, and loses its dashes, unless more bytes may follow.
  const stream = mayEndCut || label === 'windows-1252';
  return new TextDecoder(label, { fatal }).decode(bytes, { stream });
}

/** The text, if no character in it is broken; one that is cut at the end may be let pass. */
export function decodeSound(format: TextFormat, bytes: Buffer, mayEndCut: boolean): string | undefined {
  try {
    return decodeAs(format, bytes, mayEndCut, true);
  } catch {
    return undefined;
  }
}

export function isSound(format: TextFormat, bytes: Buffer, mayEndCut: boolean): boolean {
  return (format.label === 'utf-8' && isUtf8(bytes)) || decodeSound(format, bytes, mayEndCut) !== undefined;
}

/** By the mark at a file's start, else the first of UTF-8, GB18030 and Windows-1252 in which its bytes are valid. */
export function textFormat(beginning: Buffer): TextFormat {
  const marked = MARKED_FORMATS.find(({ mark }) => mark.equals(beginning.subarray(0, mark.length)));
  const sound = marked ?? [UTF_8, GB_18030].find((format) => isSound(format, beginning, true));
  return sound ?? (NOT_WESTERN.test(beginning.toString('latin1')) ? UTF_8 : WINDOWS_1252);
}

/** The text of a file or, with `isCut`, of its beginning, which may end within a character. */
export function decodeText(bytes: Buffer, isCut = false): DecodedText {
  const format = textFormat(bytes);
  return { text: decodeAs(format, bytes, isCut), encoding: format.encoding };
}

/** Nothing for bytes that aren't text through and through, and would not survive being written back. */
export function decodeEditableText(bytes: Buffer): string | undefined {
  const text = decodeSound(textFormat(bytes), bytes, false);
  return text?.includes('\0') ? undefined : text;
}

/** Whether a search may compare the bytes of its UTF-8 query with those of a file. */
export function isStoredAsUtf8(bytes: Buffer): boolean {
  return textFormat(bytes).label === 'utf-8';
}

/** Nothing when a character has no code. */
function encodeWestern(text: string): Buffer | undefined {
  const characters = decodeAs(WINDOWS_1252, Uint8Array.from(Array(256).keys()));
  const codes = text.replace(/[^\0-\xff]/g, (character) => {
    const code = characters.indexOf(character);
    return code < 0 ? character : String.fromCharCode(code);
  });
  return /[^\0-\xff]/.test(codes) ? undefined : Buffer.from(codes, 'latin1');
}

/**
 * `text` for a file that holds `existing`, in its encoding and with its mark. What its encoding can't hold goes out as
 * UTF-8 with a mark, by which Excel and other programs know it.
 */
export function encodeText(text: string, existing: Buffer): EncodedText {
  const format = textFormat(existing);
  const unmarked = text.replace(/^\uFEFF/, '');
  if (format.label === 'gb18030') {
    const bytes = encodeGbk(unmarked, { bytes: existing, text: decodeAs(format, existing) });
    if (bytes) return { bytes, encoding: format.encoding };
  } else if (format.label === 'windows-1252') {
    const bytes = encodeWestern(unmarked);
    if (bytes) return { bytes, encoding: format.encoding };
  } else if (format.label !== 'utf-8') {
    const bytes = Buffer.from(`\uFEFF${unmarked}`, 'utf16le');
    return { bytes: format.label === 'utf-16be' ? bytes.swap16() : bytes, encoding: format.encoding };
  }
  const isPlain = format === UTF_8 && text === unmarked;
  return isPlain
    ? { bytes: Buffer.from(text) }
    : { bytes: Buffer.from(`\uFEFF${unmarked}`), encoding: MARKED_UTF_8.encoding };
}

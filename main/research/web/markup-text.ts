// Turns markup into plain text.

import { CDATA_CLOSING, CDATA_OPENING, Markup, named, rawAttributes, scanTags } from './tag-scanner.ts';

const NAMED_ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }));
const MAX_CODE_POINT = 0x10ffff;
/** These stand inside words: a search engine highlights 小麦 one character at a time. */
const INLINE_TAGS = new Set(['em', 'strong', 'b', 'i', 'mark', 'font']);

function withoutCdataMarks(value: string): string {
  let text = '';
  for (let position = 0; ; ) {
    const start = value.indexOf(CDATA_OPENING, position);
    const end = start === -1 ? -1 : value.indexOf(CDATA_CLOSING, start);
    if (end === -1) return text + value.slice(position);
    text += value.slice(position, start) + value.slice(start + CDATA_OPENING.length, end);
    position = end + CDATA_CLOSING.length;
  }
}

/** One pass: what a reference produces is not decoded again. */
export function decodeEntities(value: string): string {
  return withoutCdataMarks(value).replace(/&(#x[0-9a-f]+|#[0-9a-f]+|[a-z]+);/gi, (reference, written: string) => {
    const name = written.toLowerCase();
    if (!name.startsWith('#')) return NAMED_ENTITIES.get(name) ?? reference;
    const codePoint = name.startsWith('#x') ? Number.parseInt(name.slice(2), 16) : Number.parseInt(name.slice(1), 10);
    return codePoint <= MAX_CODE_POINT ? String.fromCodePoint(codePoint) : reference;
  });
}

function withoutTags(markup: string): string {
  let text = '';
  let position = 0;
  for (const { name, attributes, start, end } of scanTags(markup)) {
    text += markup.slice(position, start) + (name === '#cdata' ? attributes : INLINE_TAGS.has(name) ? '' : ' ');
    position = end;
  }
  return text + markup.slice(position);
}

/** The text of markup on one line. Escaped markup is removed as markup too; "P < 0.05" is none. */
export function compact(value: unknown, maximum: number): string {
  if (typeof value !== 'string') return '';
  return withoutTags(decodeEntities(withoutTags(value)))
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, maximum);
}

/** The contents of all elements of a name, as they are written. */
export function xmlTags(block: string, name: string): string[] {
  return [...new Markup(block).elements(named(name.toLowerCase()))].map(({ content }) => content);
}

/** The decoded content of the first element of a name. */
export function xmlTag(block: string, name: string): string {
  return decodeEntities(new Markup(block).first(named(name.toLowerCase()))?.content ?? '').trim();
}

export function attributeValue(attributes: string, name: string): string {
  return decodeEntities(rawAttributes(attributes).get(name.toLowerCase()) ?? '').trim();
}

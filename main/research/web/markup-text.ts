// Turns markup into plain text.

import { CDATA_CLOSING, CDATA_OPENING, Markup, named, rawAttributes, scanTags, type Tag } from './tag-scanner.ts';

const NAMED_ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }));
const MAX_CODE_POINT = 0x10ffff;
/** These stand inside words: in N<sub>2</sub>O, and where a search engine highlights 小麦 one character at a time. */
const INLINE_TAG = /^(?:jats:)?(?:em|strong|b|bold|i|italic|mark|font|sub|sup)$/;
const DIGIT_OR_MINUS = /^(?:[\d\-−–]|&(?:minus|#8722|#x2212);)/i;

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

/** 10<sup>6</sup> must not become 106. */
function isExponent({ name, isClosing, start, end }: Tag, markup: string): boolean {
  if (isClosing || !name.endsWith('sup')) return false;
  return /\d/.test(markup.charAt(start - 1)) && DIGIT_OR_MINUS.test(markup.slice(end, end + 8));
}

/** Leaves a blank where a tag parts words. The "<" of "P < 0.05" opens none. */
export function withoutTags(markup: string): string {
  let text = '';
  let position = 0;
  for (const tag of scanTags(markup)) {
    text += markup.slice(position, tag.start);
    if (tag.name === '#cdata') text += tag.attributes;
    else if (!INLINE_TAG.test(tag.name)) text += ' ';
    else if (isExponent(tag, markup)) text += '^';
    position = tag.end;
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

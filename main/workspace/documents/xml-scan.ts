// Office XML is scanned as text, and always forwards: a part may be 128 MiB, so neither a tree nor a lazy regular
// expression will do. Names are compared without regard to case.

import { cleanText } from './reading.ts';

export interface XmlTag {
  /** In lower case. */
  name: string;
  kind: 'open' | 'close' | 'empty';
  attributes: string;
  start: number;
  /** Just behind the ">". */
  end: number;
}

export interface XmlElement {
  name: string;
  attributes: string;
  content: string;
  start: number;
  end: number;
}

const [QUOTE, APOSTROPHE, SLASH, LESS_THAN, GREATER_THAN] = [34, 39, 47, 60, 62];

/** The index of the ">" that ends a tag, which may also stand inside an attribute's value; -1 for a broken tag. */
function endOfTag(xml: string, from: number): number {
  let quote = 0;
  for (let index = from; index < xml.length; index++) {
    const code = xml.charCodeAt(index);
    if (code === LESS_THAN) break;
    if (quote) quote = code === quote ? 0 : quote;
    else if (code === GREATER_THAN) return index;
    else if (code === QUOTE || code === APOSTROPHE) quote = code;
  }
  return -1;
}

/** The opening, closing and empty tags of the given names, in document order. */
export function* tags(xml: string, ...names: string[]): Generator<XmlTag> {
  const beginning = new RegExp(`</?(${names.join('|')})(?=[\\s/>])`, 'gi');
  for (let match = beginning.exec(xml); match; match = beginning.exec(xml)) {
    const last = endOfTag(xml, beginning.lastIndex);
    if (last < 0) continue;
    const isClosing = xml.charCodeAt(match.index + 1) === SLASH;
    yield {
      name: (match[1] ?? '').toLowerCase(),
      kind: isClosing ? 'close' : xml.charCodeAt(last - 1) === SLASH ? 'empty' : 'open',
      attributes: xml.slice(beginning.lastIndex, last),
      start: match.index,
      end: last + 1,
    };
  }
}

/** The outermost elements of the given names. A closing tag is matched by depth, since text boxes and tables nest. */
export function* elements(xml: string, ...names: string[]): Generator<XmlElement> {
  let outer: XmlTag | undefined;
  let depth = 0;
  for (const tag of tags(xml, ...names)) {
    if (!outer && tag.kind === 'close') continue;
    outer ??= tag;
    if (tag.name !== outer.name) continue;
    depth += { open: 1, close: -1, empty: 0 }[tag.kind];
    if (depth > 0) continue;
    const { name, attributes, start } = outer;
    yield { name, attributes, content: tag === outer ? '' : xml.slice(outer.end, tag.start), start, end: tag.end };
    outer = undefined;
  }
}

export function firstElement(xml: string, ...names: string[]): XmlElement | undefined {
  const [first] = elements(xml, ...names);
  return first;
}

/** The attribute text of every element of that name, at any depth. */
export function attributesOf(xml: string, name: string): string[] {
  const found: string[] = [];
  for (const tag of tags(xml, name)) if (tag.kind !== 'close') found.push(tag.attributes);
  return found;
}

export function countElements(xml: string, name: string): number {
  return attributesOf(xml, name).length;
}

export function withoutElements(xml: string, name: string): string {
  let kept = '';
  let from = 0;
  for (const { start, end } of elements(xml, name)) {
    kept += xml.slice(from, start);
    from = end;
  }
  return kept + xml.slice(from);
}

/** Programs built on .NET write `<x:sheet>` for `<sheet>`. Only the root's own prefix goes; `xm:f` is no formula. */
export function withoutRootPrefix(xml: string): string {
  const prefix = /<(?![?!])(?:([\w.-]+):)?/.exec(xml)?.[1];
  return prefix ? xml.replaceAll(`<${prefix}:`, '<').replaceAll(`</${prefix}:`, '</') : xml;
}

const NAMED_REFERENCES: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };
const MAX_CODE_POINT = 0x10ffff;

export function decodeXml(value: string): string {
  if (!value.includes('&')) return value;
  return value.replace(/&(#[xX][\da-fA-F]+|#\d+|lt|gt|quot|apos|amp);/g, (_, reference: string) => {
    const named = NAMED_REFERENCES[reference];
    if (named) return named;
    const codePoint = Number(reference.replace('#', '0'));
    return codePoint > MAX_CODE_POINT ? '\ufffd' : String.fromCodePoint(codePoint);
  });
}

const attributePatterns = new Map<string, RegExp>();

/** `name` is a piece of a regular expression. */
export function xmlAttribute(attributes: string, name: string): string | undefined {
  let pattern = attributePatterns.get(name);
  if (!pattern) attributePatterns.set(name, (pattern = new RegExp(`(?:^|\\s)${name}=(?:"([^"]*)"|'([^']*)')`, 'i')));
  const match = pattern.exec(attributes);
  return match ? decodeXml(match[1] ?? match[2] ?? '') : undefined;
}

/** The decoded text that directly follows a tag: the content of an element that holds only text. */
export function textAfter(xml: string, tag: XmlTag): string {
  return tag.kind === 'open' ? decodeXml(xml.slice(tag.end, Math.max(tag.end, xml.indexOf('<', tag.end)))) : '';
}

/** The cleaned text of all elements of the given names, with nothing between them. */
export function textFromTags(xml: string, ...names: string[]): string {
  let text = '';
  for (const { content } of elements(xml, ...names)) text += decodeXml(content.replace(/<[^<>]*>/g, ''));
  return cleanText(text);
}

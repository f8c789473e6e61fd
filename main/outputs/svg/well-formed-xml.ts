// A strict reader for XML that will become part of another document, where one stray "<" breaks everything. It knows
// no DOCTYPE, and so no entities beyond the five that XML has of itself.

import { FORBIDDEN_IN_XML } from '../markup.ts';

export interface XmlAttribute {
  name: string;
  /** As written, with its quotes. */
  quoted: string;
}

export interface StartTag {
  name: string;
  attributes: XmlAttribute[];
  isEmpty: boolean;
}

/** Whatever is no start tag stays as it was written. */
export type XmlPiece = StartTag | string;

const LOCAL_NAME = '[\\p{L}_][\\p{L}\\p{N}_.·-]*';
/**
 * At most one colon, so `a:b` is a name and `a:b:c` is not.
 */
const NAME = `${LOCAL_NAME}(?::${LOCAL_NAME})?`;
const BLANK = '[ \\t\\r\\n]';
const TAG_START = new RegExp(`<(${NAME})`, 'uy');
/**
 * The blank in front is required, so `a="1"b="2"` ends the attributes after the first and the tag
 * is then refused.
 */
const ATTRIBUTE = new RegExp(`${BLANK}+(${NAME})${BLANK}*=${BLANK}*("[^<"]*"|'[^<']*')`, 'uy');
const TAG_END = new RegExp(`${BLANK}*(/?)>`, 'y');
const END_TAG = new RegExp(`</(${NAME})${BLANK}*>`, 'uy');
/**
 * The lookahead bars an XML declaration in any case, yet lets `<?xml-stylesheet …?>` through.
 */
const INSTRUCTION = new RegExp(`<\\?(?!xml[\\s?])${LOCAL_NAME}(?:${BLANK}[^]*?)?\\?>`, 'iuy');
/** Ends at the first "--", which must be the comment's end. */
const COMMENT = /<!--[^]*?--(>?)/y;
const CHARACTER_DATA = /<!\[CDATA\[[^]*?\]\]>/y;
const TEXT = /[^<]+/y;
/**
 * The last alternative catches an "&" that begins no known reference. It fills neither group,
 * which `checkReferences` takes as an error.
 */
const REFERENCE = /&(?:(lt|gt|amp|quot|apos)|#(\d+|x[\da-fA-F]+));|&/g;

class MalformedXml extends Error {}

function demand(condition: unknown): asserts condition {
  if (!condition) throw new MalformedXml();
}

const holdsForbidden = (text: string) => text.search(FORBIDDEN_IN_XML) >= 0;

function checkReferences(text: string): void {
  for (const [, named, numeric] of text.matchAll(REFERENCE)) {
    // The leading zero lets `Number` read both forms: "65" becomes "065", which is 65, and "x41"
    // becomes "0x41", also 65. For a lone "&" or for `&nbsp;` the text is "0undefined", so the
    // result is NaN and fails the comparison. The range is tested first because
    // `String.fromCodePoint` throws a RangeError beyond it.
    const codePoint = Number(`0${numeric}`);
    demand(named ?? (codePoint <= 0x10ffff && !holdsForbidden(String.fromCodePoint(codePoint))));
  }
}

class XmlReader {
  readonly #pieces: XmlPiece[] = [];
  /**
   * The elements not yet closed, innermost last, each with the prefixes to give back at its end.
   */
  readonly #open: { name: string; declared: string[] }[] = [];
  /** How many open elements declare each prefix. */
  readonly #prefixes = new Map([
    ['xml', 1],
    ['xmlns', 1],
  ]);
  #position = 0;
  #hasRoot = false;

  constructor(private readonly source: string) {}

  read(): XmlPiece[] {
    demand(!holdsForbidden(this.source));
    while (this.#position < this.source.length) {
      // Each reader answers undefined without moving when its kind of piece isn't there.
      // `#verbatim` comes last and throws instead, so every turn either moves forward or ends the
      // reading.
      this.#pieces.push(this.#startTag() ?? this.#endTag() ?? this.#text() ?? this.#verbatim());
    }
    demand(this.#hasRoot && this.#open.length === 0);
    return this.#pieces;
  }

  /**
   * The patterns are sticky: they match exactly at the position or not at all. The position moves
   * only on a match, so the next pattern can try the same place.
   */
  #take(pattern: RegExp): RegExpExecArray | undefined {
    pattern.lastIndex = this.#position;
    const match = pattern.exec(this.source) ?? undefined;
    if (match) this.#position = pattern.lastIndex;
    return match;
  }

  #startTag(): StartTag | undefined {
    const name = this.#take(TAG_START)?.[1];
    if (!name) return undefined;
    // A second root, as in `<a/><b/>`, is refused.
    demand(this.#open.length > 0 || !this.#hasRoot);
    this.#hasRoot = true;
    const attributes = this.#attributes();
    const end = this.#take(TAG_END);
    demand(end);
    const declared = this.#declarePrefixes(name, attributes);
    const isEmpty = end[1] === '/';
    // An empty element has no end tag that could release its prefixes, so they are released here.
    if (isEmpty) this.#countPrefixes(declared, -1);
    else this.#open.push({ name, declared });
    return { name, attributes, isEmpty };
  }

  #attributes(): XmlAttribute[] {
    const attributes: XmlAttribute[] = [];
    for (let match = this.#take(ATTRIBUTE); match; match = this.#take(ATTRIBUTE)) {
      const [, name = '', quoted = ''] = match;
      checkReferences(quoted);
      attributes.push({ name, quoted });
    }
    demand(new Set(attributes.map(({ name }) => name)).size === attributes.length);
    return attributes;
  }

  /** A prefix that nobody declared, such as a forgotten `xlink`, is as fatal as a syntax error. */
  #declarePrefixes(tagName: string, attributes: XmlAttribute[]): string[] {
    const names = [tagName, ...attributes.map(({ name }) => name)].map((name) => name.split(':'));
    const declared = names.flatMap(([prefix, local]) => (prefix === 'xmlns' && local ? [local] : []));
    // Counted before the names are checked, because a tag may use a prefix that it declares
    // itself, as in `<a:b xmlns:a="…">`.
    this.#countPrefixes(declared, 1);
    demand(names.every(([prefix = '', local]) => !local || this.#prefixes.get(prefix)));
    return declared;
  }

  #countPrefixes(prefixes: string[], change: number): void {
    // A count rather than a flag: when an inner element declares a prefix again, its end takes 2
    // back to 1 and the outer declaration still holds.
    for (const prefix of prefixes) this.#prefixes.set(prefix, (this.#prefixes.get(prefix) ?? 0) + change);
  }

  #endTag(): string | undefined {
    const match = this.#take(END_TAG);
    if (!match) return undefined;
    const closed = this.#open.pop();
    demand(closed && closed.name === match[1]);
    this.#countPrefixes(closed.declared, -1);
    return match[0];
  }

  #text(): string | undefined {
    const text = this.#take(TEXT)?.[0];
    if (text === undefined) return undefined;
    // Inside the root, text may not contain "]]>"; outside it, only blanks are allowed.
    demand(this.#open.length > 0 ? !text.includes(']]>') : !text.trim());
    checkReferences(text);
    return text;
  }

  #verbatim(): string {
    const comment = this.#take(COMMENT);
    demand(!comment || comment[1]);
    // CDATA counts as character data, so it is accepted only inside an open element.
    const match = comment ?? this.#take(INSTRUCTION) ?? (this.#open.length > 0 && this.#take(CHARACTER_DATA));
    demand(match);
    return match[0];
  }
}

/** The pieces of a document without XML declaration; nothing when it is not well-formed. */
export function readWellFormedXml(source: string): XmlPiece[] | undefined {
  try {
    return new XmlReader(source).read();
  } catch (error) {
    // Only the reader's own refusals mean "not well-formed"; any other error is passed on.
    if (error instanceof MalformedXml) return undefined;
    throw error;
  }
}

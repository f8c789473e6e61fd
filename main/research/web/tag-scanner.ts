// Finds the tags of HTML or XML by index. No input, however hostile, makes it look at a character more than a few times.

export interface Tag {
  /** In lower case. Comments and declarations are named "!", CDATA sections "#cdata". */
  name: string;
  isClosing: boolean;
  /** The text between the name and the ">"; of a CDATA section its content. */
  attributes: string;
  start: number;
  end: number;
}

export interface MarkupElement {
  tag: Tag;
  content: string;
}

export const CDATA_OPENING = '<![CDATA[';
export const CDATA_CLOSING = ']]>';
/** The contents of all elements found may be this much longer than the markup, which real nesting stays far below. */
const MAX_NESTED_CHARS = 1_000_000;

/** The index behind the ">" that ends a tag; one inside a quoted value ends none. */
function tagEnd(markup: string, from: number, pattern: RegExp): number {
  pattern.lastIndex = from;
  while (pattern.test(markup)) {
    const found = markup.charAt(pattern.lastIndex - 1);
    if (found === '>') return pattern.lastIndex;
    const closingQuote = markup.indexOf(found, pattern.lastIndex);
    if (closingQuote !== -1) pattern.lastIndex = closingQuote + 1;
  }
  return -1;
}

function declarationAt(markup: string, start: number): Tag {
  const isCdata = markup.startsWith(CDATA_OPENING, start);
  const closing = isCdata ? CDATA_CLOSING : markup.startsWith('<!--', start) ? '-->' : '>';
  const found = markup.indexOf(closing, start + 2);
  const contentEnd = found === -1 ? markup.length : found;
  return {
    name: isCdata ? '#cdata' : '!',
    isClosing: false,
    attributes: isCdata ? markup.slice(start + CDATA_OPENING.length, contentEnd) : '',
    start,
    end: Math.min(markup.length, contentEnd + closing.length),
  };
}

/** A "<" begins a tag only before a letter, "/", "!" or "?". Scripts and style sheets hold none. */
export function* scanTags(markup: string): Generator<Tag> {
  const opening = /<(?:(\/?)([a-z][^\s/<>]*)|[/!?])/gi;
  const endOrQuote = /=\s*["']|>/g;
  const rawTextEnds = new Map([
    ['script', /<\/script/gi],
    ['style', /<\/style/gi],
  ]);
  const lastTagEnd = markup.lastIndexOf('>');
  for (let found = opening.exec(markup); found && found.index < lastTagEnd; found = opening.exec(markup)) {
    const { index: start, 1: slash, 2: writtenName } = found;
    if (!writtenName) {
      const declaration = declarationAt(markup, start);
      opening.lastIndex = declaration.end;
      yield declaration;
      continue;
    }
    const end = tagEnd(markup, opening.lastIndex, endOrQuote);
    if (end === -1) return;
    const name = writtenName.toLowerCase();
    yield { name, isClosing: slash === '/', attributes: markup.slice(opening.lastIndex, end - 1), start, end };
    opening.lastIndex = end;

    const rawTextEnd = slash ? undefined : rawTextEnds.get(name);
    if (!rawTextEnd) continue;
    rawTextEnd.lastIndex = end;
    const closing = rawTextEnd.exec(markup);
    if (closing) opening.lastIndex = closing.index;
    else rawTextEnds.delete(name);
  }
}

/** The attributes of a tag in their order, by lower-case name and not yet decoded. A value ends at the quote that opened it. */
export function rawAttributes(attributes: string): Map<string, string> {
  const values = new Map<string, string>();
  for (const [, name = '', double, single, bare] of attributes.matchAll(
    /([^\s"'=/<>]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]*)))?/g,
  )) {
    if (!values.has(name.toLowerCase())) values.set(name.toLowerCase(), double ?? single ?? bare ?? '');
  }
  return values;
}

/** A text with its tags, scanned once for any number of questions. */
export class Markup {
  readonly tags: Tag[];
  private readonly lastClosings = new Map<string, number>();

  constructor(readonly source: string) {
    this.tags = [...scanTags(source)];
    for (const [index, { name, isClosing }] of this.tags.entries()) if (isClosing) this.lastClosings.set(name, index);
  }

  /** The wanted elements in order, each up to the first closing tag of its own name, or of any of `closers`. */
  *elements(isWanted: (tag: Tag) => boolean, closers?: readonly string[]): Generator<MarkupElement, undefined> {
    const { source, tags } = this;
    let budget = source.length + MAX_NESTED_CHARS;
    for (const [index, tag] of tags.entries()) {
      if (tag.isClosing || !isWanted(tag)) continue;
      const closing = this.closingTagAfter(index, closers ?? [tag.name]);
      if (!closing) continue;
      budget -= closing.start - tag.end;
      if (budget < 0) return;
      yield { tag, content: source.slice(tag.end, closing.start) };
    }
  }

  first(isWanted: (tag: Tag) => boolean): MarkupElement | undefined {
    return this.elements(isWanted).next().value;
  }

  private closingTagAfter(index: number, names: readonly string[]): Tag | undefined {
    const last = Math.max(...names.map((name) => this.lastClosings.get(name) ?? -1));
    for (let next = index + 1; next <= last; next++) {
      const tag = this.tags[next];
      if (tag?.isClosing && names.includes(tag.name)) return tag;
    }
    return undefined;
  }
}

export const named = (name: string) => (tag: Tag) => tag.name === name;

/** Under the `u` flag the surrogate range matches only halves that stand alone. */
export const FORBIDDEN_IN_XML = /[\0-\b\v\f\x0e-\x1f\ud800-\udfff\ufffe\uffff]/gu;

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };

/** One control character is enough for an office program to show a whole sheet as empty. */
export function withoutForbiddenCharacters(text: string): string {
  return text.replace(FORBIDDEN_IN_XML, '');
}

export function xml(value: string | number | undefined): string {
  if (typeof value === 'number') return String(value);
  return withoutForbiddenCharacters(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] ?? '');
}

/** An attribute without a value is left out. */
export type Attributes = Record<string, string | number | undefined>;

export function attributeText(attributes: Attributes): string {
  let text = '';
  for (const name in attributes) if (attributes[name] !== undefined) text += ` ${name}="${xml(attributes[name])}"`;
  return text;
}

/** Attributes are escaped here. The content is markup, so text must have passed `xml`. */
export function element(name: string, attributes: Attributes = {}, ...content: (string | string[])[]): string {
  const start = `<${name}${attributeText(attributes)}`;
  if (content.length === 0) return `${start}/>`;
  // `join` would copy megabytes again at every level of nesting; added strings are copied once, when they are written.
  return `${content.flat().reduce((markup, piece) => markup + piece, `${start}>`)}</${name}>`;
}

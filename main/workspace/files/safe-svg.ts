// Every test is linear in the text: a preview may be 8 MiB of anything.

const ACTIVE_ELEMENT =
  /<\s*(?:[^\s<>:]+:)?(?:script|foreignObject|iframe|object|embed|audio|video|style|animate|set)\b/i;
const OUTSIDE_CONTENT = /<!DOCTYPE|<!ENTITY|<\?xml-stylesheet|javascript\s*:|data\s*:\s*text\/html|@import/i;
/** HTML elements load and redirect by attributes of their own, and `image-set` takes an address without `url`. */
const OTHER_WAYS_OUT = /\/1999\/xhtml|image-set\s*\(/i;
const EVENT_NAME = /\bon[\w-]+\s*(=?)/gi;
const QUOTED_HREF = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
const EMBEDDED_IMAGE = /^data:image\/(?:png|jpeg|webp|gif|bmp);base64,[a-z0-9+/=\s]*$/i;
const URL_REFERENCE = /url\s*\([\s"']*(#?)/gi;

function everyMatch(text: string, pattern: RegExp, isSafe: (match: RegExpExecArray) => boolean): boolean {
  for (const match of text.matchAll(pattern)) if (!isSafe(match)) return false;
  return true;
}

function staysInside(address: string): boolean {
  return address.startsWith('#') || EMBEDDED_IMAGE.test(address);
}

/** The text as XML and then CSS read it: to them "&#117;rl(" and "\75rl(" are "url(". */
function withoutEscapes(text: string): string {
  const ascii = (code: number) => (code < 128 ? String.fromCharCode(code) : '_');
  return text
    .replace(/&#(\d+|x[\da-f]+);/gi, (_, digits: string) => ascii(Number(`0${digits}`)))
    .replace(/\\([\da-f]{1,6})\s{0,2}/gi, (_, digits: string) => ascii(Number.parseInt(digits, 16)))
    .replaceAll('\\', '');
}

/** Whether an SVG is free of scripts, events, embedded objects and references to anything outside itself. */
export function isSafePreviewSvg(text: string): boolean {
  const plain = withoutEscapes(text);
  return (
    /<svg\b/i.test(text) &&
    text.trimEnd().slice(-'</svg>'.length).toLowerCase() === '</svg>' &&
    !ACTIVE_ELEMENT.test(text) &&
    !OUTSIDE_CONTENT.test(text) &&
    !OTHER_WAYS_OUT.test(plain) &&
    everyMatch(text, EVENT_NAME, ([, equalsSign]) => !equalsSign) &&
    everyMatch(text, QUOTED_HREF, ([, double, single]) => staysInside((double ?? single ?? '').trim())) &&
    everyMatch(plain, URL_REFERENCE, ([, hash]) => hash === '#')
  );
}

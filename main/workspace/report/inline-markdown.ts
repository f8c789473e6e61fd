import { findEmphasis, starRuns } from '../../../contracts/emphasis.ts';
import { DOLLAR_FORMULA } from '../../../contracts/formulas.ts';
import { escapeTaskHtml } from './escape.ts';
import { renderMath } from './math.ts';

export function withoutZeroWidth(text: string): string {
  return text.replace(/\u200b|\u200c|\u200d|\ufeff/g, '');
}

// A piece's marker is its number in binary, spelled in zero-width characters. Those are removed from every message
// first, so no text can forge a marker, and no rule takes a part of one for a letter or a digit.
const [ZERO, ONE, MARKER_END] = ['\u200c', '\u200d', '\u200b'];
const MARKER = new RegExp(`(?:${ZERO}|${ONE})+${MARKER_END}`, 'g');

/** Constructs that are rendered and set aside, so that later rules and the escaping leave them alone. */
class Pieces {
  readonly #byMarker = new Map<string, { html: string; source: string }>();

  setAside(html: string, written: string): string {
    const marker = this.#byMarker.size.toString(2).replaceAll('0', ZERO).replaceAll('1', ONE) + MARKER_END;
    this.#byMarker.set(marker, { html, source: this.source(written) });
    return marker;
  }

  putBack(html: string): string {
    return html.replace(MARKER, (marker) => this.#byMarker.get(marker)?.html ?? '');
  }

  /** The text as it was written, for places where markup must not appear: attributes and formulas. */
  source(text: string): string {
    return text.replace(MARKER, (marker) => this.#byMarker.get(marker)?.source ?? '');
  }

  element(name: string, text = ''): string {
    return `<${name}>${this.putBack(escapeTaskHtml(text))}</${name}>`;
  }
}

type Groups = Partial<Record<string, string>>;
/** The group `before` is only looked at, and stays in the text. */
type Rule = [pattern: RegExp, render: (groups: Groups, pieces: Pieces) => string];

const inlineMath = ({ tex = '' }: Groups, pieces: Pieces) => renderMath(pieces.source(tex), false);

const DOLLARS = new RegExp(`(?<!\\\\)(?<formula>${DOLLAR_FORMULA.source})`, 'g');

// Open-ended repeats are bounded or anchored, so that a line of brackets or of Base64 takes no quadratic time.
const RULES: Rule[] = [
  [/(?<!`)(?<run>`+)(?!`)(?<text>.+?)(?<!`)\k<run>(?!`)/g, ({ text }, pieces) => pieces.element('code', text?.trim())],
  [/\\\((?<tex>.{1,4000}?)\\\)/g, inlineMath],
  // Within a line, $$x$$ is a formula like $x$.
  [/(?<!\\)\$\$(?<tex>[^$\n]+)\$\$/g, inlineMath],
  [DOLLARS, ({ formula = '' }, pieces) => inlineMath({ tex: formula.slice(1, -1) }, pieces)],
  [/\\(?<mark>[*_[\]])/g, ({ mark = '' }) => mark],
  [/<br\s*\/?>/gi, () => '<br>'],
  [
    /<(?<name>sup|sub)>(?<text>[^<>]{1,200})<\/\k<name>>/gi,
    ({ name = '', text }, pieces) => pieces.element(name.toLowerCase(), text),
  ],
  [/(?<image>!?)\[(?<text>[^\]]{1,2000})\]\((?<address>[^\s)]{1,8000})(?:\s+"(?<title>[^"]*)")?\)/g, renderLink],
  [
    /<(?<address>(?:https?:\/\/|mailto:)[^>\s]{1,8000})>/gi,
    ({ address = '' }, pieces) => anchor(pieces.source(address), escapeTaskHtml(pieces.source(address))),
  ],
  // 10^6^ and x^ab^, but not x^2+y^2
  [/\^(?<text>[+-]?\d+(?:\.\d+)?[+-]?|[+-]|[A-Za-z]{1,3})\^/g, ({ text }, pieces) => pieces.element('sup', text)],
  // SO_4^2-
  [
    /\b(?<base>[A-Za-z][A-Za-z0-9]*)_(?<index>[+-]?\d+)\^(?<charge>\d+[+-]|[+-]\d+|[A-Za-z])/g,
    ({ base, index, charge }) => renderMath(`\\mathrm{${base}}_{${index}}^{${charge}}`, false),
  ],
  // Ca^2+
  [
    /\b(?<base>[A-Z][A-Za-z0-9]*)\^(?<charge>\d+[+-]|[+-]\d+|[+-])/g,
    ({ base, charge }) => renderMath(`\\mathrm{${base}}^{${charge}}`, false),
  ],
  // km^-1
  [
    /(?<before>[\p{L}\p{N})\]])\^(?<text>[+-]?(?:\d+|[A-Za-z])|[+-])/gu,
    ({ text }, pieces) => pieces.element('sup', text),
  ],
  // P_2O_5
  [/_(?<=[A-Za-z]\d*_)(?<text>[+-]?\d+)/g, ({ text }, pieces) => pieces.element('sub', text)],
  [/\^(?<text>[^^\n]{1,80})\^/g, ({ text }, pieces) => pieces.element('sup', text)],
  // H~2~O, but not the two ranges of "0~20 cm 与 20~40 cm"
  [/(?<!~)~(?<text>[A-Za-z0-9+-]{1,80})~(?!~)/g, ({ text }, pieces) => pieces.element('sub', text)],
];

const EMPHASIS: [pattern: RegExp, element: string][] = [
  [/__([^_\n]+)__/g, 'strong'],
  [/~~([^~\n]+)~~/g, 'del'],
  [/(?<!\w)_([^_\n]+)_(?!\w)/g, 'em'],
];

export function renderInlineMarkdown(value = ''): string {
  return renderInline(withoutZeroWidth(value), new Pieces());
}

function renderInline(line: string, pieces: Pieces): string {
  const text = RULES.reduce((rest, rule) => applyRule(rest, rule, pieces), line);
  let html = escapeTaskHtml(setStarsAside(text, pieces));
  for (const [pattern, element] of EMPHASIS) html = html.replace(pattern, `<${element}>$1</${element}>`);
  return pieces.putBack(html);
}

const STAR_TAGS = [
  ['<em>', '</em>'],
  ['<strong>', '</strong>'],
  ['<strong><em>', '</em></strong>'],
] as const;

function setStarsAside(text: string, pieces: Pieces): string {
  const runs = starRuns(text);
  const shown = new Map(runs.map(({ at, length }) => [at, '*'.repeat(length)]));
  for (const { open, close, stars } of findEmphasis(text, runs)) {
    const [start = '', end = ''] = STAR_TAGS[stars - 1] ?? [];
    const written = '*'.repeat(stars);
    shown.set(open.at, pieces.setAside(start, written));
    shown.set(close.at, (shown.get(close.at) ?? '').replace(written, pieces.setAside(end, written)));
  }
  return text.replace(/\*+/g, (stars, at: number) => shown.get(at) ?? stars);
}

function applyRule(text: string, [pattern, render]: Rule, pieces: Pieces): string {
  let result = '';
  let from = 0;
  for (const { 0: written, index, groups = {} } of text.matchAll(pattern)) {
    const start = index + (groups.before?.length ?? 0);
    const end = index + written.length;
    result += text.slice(from, start) + pieces.setAside(render(groups, pieces), text.slice(start, end));
    from = end;
  }
  return result + text.slice(from);
}

/** Web and mail addresses and fragments; never a local path or another scheme. */
function safeLinkHref(address: string): string | undefined {
  const href = address.trim().replace(/^</, '').replace(/>$/, '');
  return /^(?:(?:https?:\/\/|mailto:)\S*|#[a-z][\w:.-]*)$/i.test(href) ? href : undefined;
}

function anchor(href: string, html: string, title = ''): string {
  const titled = title && ` title="${escapeTaskHtml(title)}"`;
  return `<a href="${escapeTaskHtml(href)}" target="_blank" rel="noreferrer noopener"${titled}>${html}</a>`;
}

/** An image is never embedded, only named. */
function renderLink({ image, text = '', address = '', title = '' }: Groups, pieces: Pieces): string {
  const html = `${image ? '图：' : ''}${renderInline(text, pieces)}`;
  const href = safeLinkHref(pieces.source(address));
  if (href) return anchor(href, html, pieces.source(title));
  return image ? `<span class="image-reference">${html}</span>` : html;
}

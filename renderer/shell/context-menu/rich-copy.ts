// A word processor receives none of the page's style sheets, so a selection is rebuilt with every element's format
// inline, in print units and fonts that it takes over on paste.

import { formulaNodes, formulaText } from './copied-formula.ts';

/**
 * One selection in two forms. A paste target that can't take `html` uses `text`.
 */
export interface WordRichSelection {
  html: string;
  text: string;
}

const WHITE = 'background-color:#ffffff;';
const CODE_FONT = "font-family:Consolas,'Cascadia Mono',monospace;font-size:9.5pt;";
const CELL = 'border:1pt solid #dfe2da;padding:5pt 7pt;vertical-align:top;';
const LIST = `margin:6pt 0 8pt 0;padding-left:22pt;${WHITE}`;
/**
 * Sets the base font, size and colour that elements inherit when their own style names none, such
 * as paragraphs and list items.
 */
const OUTER_STYLE = `font-family:'Microsoft YaHei','Segoe UI',Arial,sans-serif;font-size:10.5pt;line-height:1.65;color:#20261f;${WHITE}mso-line-height-rule:at-least;`;

const heading = (margin: string, size: string, lineHeight: number) =>
  `margin:${margin};font-size:${size};line-height:${lineHeight};font-weight:700;color:#20261f;${WHITE}`;

/**
 * Looked up by tag name in `convert`. A key here does more than style: it also lets the tag
 * survive, since a tag found neither here nor in `UNSTYLED` is unwrapped.
 */
const styles = new Map(
  Object.entries({
    a: 'color:#356b82;text-decoration:underline;',
    blockquote: 'margin:8pt 0;padding:7pt 10pt;border-left:3pt solid #c5d1c0;color:#4b5549;background-color:#f4f6f1;',
    code: `${CODE_FONT}color:#365331;background-color:#edf1e9;`,
    div: `margin:0;padding:0;${WHITE}`,
    h1: heading('14pt 0 7pt', '17pt', 1.3),
    h2: heading('13pt 0 6pt', '15pt', 1.35),
    h3: heading('11pt 0 5pt', '13pt', 1.4),
    h4: heading('10pt 0 5pt', '11.5pt', 1.4),
    h5: heading('9pt 0 4pt', '11pt', 1.4),
    h6: heading('9pt 0 4pt', '10.5pt', 1.4),
    hr: 'border:0;border-top:1pt solid #dfe2da;margin:10pt 0;',
    img: 'max-width:100%;height:auto;',
    li: `margin:0 0 3pt 0;padding:0;${WHITE}`,
    ol: LIST,
    ul: LIST,
    p: `margin:0 0 8pt 0;padding:0;line-height:1.65;${WHITE}`,
    pre: `margin:8pt 0;padding:9pt 10pt;border:1pt solid #30372e;color:#e5ebe2;background-color:#252b23;${CODE_FONT}white-space:pre-wrap;`,
    span: 'background-color:transparent;',
    strong: 'font-weight:700;color:#20261f;',
    table: `border-collapse:collapse;border-spacing:0;margin:8pt 0;width:auto;max-width:100%;font-size:9.5pt;${WHITE}`,
    td: `${CELL}${WHITE}`,
    th: `${CELL}font-weight:700;color:#394137;background-color:#f1f3ee;`,
  }),
);

/**
 * Tags kept without a style because their meaning lies in the tag itself or in the table around
 * them.
 */
const UNSTYLED = new Set(['b', 'br', 'del', 'em', 'i', 's', 'sub', 'sup', 'tbody', 'tfoot', 'thead', 'tr', 'u']);
/**
 * Rewritten as `div`, whose style they then receive.
 */
const CONTAINERS = new Set(['article', 'aside', 'details', 'figcaption', 'figure', 'main', 'section', 'summary']);
/**
 * Removed together with everything inside, unlike an unknown tag, whose children stay.
 */
const DROPPED = 'script, style, noscript, button, svg, canvas, input, select, textarea';
const FORMULA = '.katex';
/** Their children mean nothing without them. */
const STRUCTURES = 'table, thead, tbody, tfoot, tr, ol, ul';

/**
 * Matches any string, even an empty one, so an attribute only has to exist.
 */
const PRESENT = /^/;
const SPANS = { colspan: PRESENT, rowspan: PRESENT };
/**
 * Attributes not listed here are left behind, classes and event handlers among them. The test sees
 * the value as written in the page, so a relative link such as `/docs` fails and its `a` stays
 * without an address. An empty `alt` fails as well, since its pattern needs one character.
 */
const keptAttributes: Record<string, Record<string, RegExp>> = {
  a: { href: /^(https?|mailto):/i },
  img: { src: /^(https?:|data:image\/)/i, alt: /./s },
  ol: { start: PRESENT },
  td: SPANS,
  th: SPANS,
};

/**
 * The one point where the HTML and plain text forms differ: one writer returns `sub` and `sup`
 * elements, the other a text node with ^ and _.
 */
type FormulaWriter = (formula: Element) => Node[];

/**
 * Returns a list because one node can become none, one or several: a comment gives nothing, a
 * paragraph gives one element, and an unwrapped tag gives all its children. The page's own nodes
 * are only read.
 */
function convert(node: Node, writeFormula: FormulaWriter): Node[] {
  if (node instanceof Text) return [document.createTextNode(node.data)];
  if (!(node instanceof Element) || node.matches(DROPPED)) return [];
  // Has to come before the children are read. A formula holds its hidden MathML next to the drawn
  // version, so walking through it would bring the text out twice.
  if (node.matches(FORMULA)) return writeFormula(node);
  const children = [...node.childNodes].flatMap((child) => convert(child, writeFormula));
  const name = CONTAINERS.has(node.localName) ? 'div' : node.localName;
  const style = styles.get(name);
  if (!style && !UNSTYLED.has(name)) return children;

  const element = document.createElement(name);
  if (style) element.setAttribute('style', style);
  for (const [attribute, accepted] of Object.entries(keptAttributes[name] ?? {})) {
    const value = node.getAttribute(attribute);
    if (value !== null && accepted.test(value)) element.setAttribute(attribute, value);
  }
  element.append(...children);
  return [element];
}

/** A range across cells or items leaves out the table or list around them. */
function selectedNodes(range: Range): Node[] {
  let nodes: Node[] = [...range.cloneContents().childNodes];
  let around: Node | null = range.commonAncestorContainer;
  // Climbs from the common ancestor for as long as it is part of a table or list. For cells
  // selected in one row, the wrappers are `tr`, `tbody` and `table`, in that order. A selection
  // within a single cell starts below `td`, which is not in `STRUCTURES`, so no table is added.
  while (around instanceof Element && around.matches(STRUCTURES)) {
    // A shallow clone: it keeps attributes, such as the `start` of a numbered list, but none of
    // the children that were not selected.
    const wrapper = around.cloneNode();
    for (const node of nodes) wrapper.appendChild(node);
    nodes = [wrapper];
    around = around.parentNode;
  }
  return nodes;
}

function formulaAround(node: Node): Element | null {
  // A range often begins or ends in a text node, which has no `closest`, so the search starts from
  // its parent.
  return (node instanceof Element ? node : node.parentElement)?.closest(FORMULA) ?? null;
}

/** The selection, with the whole of every formula that it touches. */
function selectedRange(selection: Selection): Range {
  // Works on a clone, because moving the ends of the live range would visibly change the user's
  // selection.
  const range = selection.getRangeAt(0).cloneRange();
  const [first, last] = [formulaAround(range.startContainer), formulaAround(range.endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}

/**
 * Shared by both forms of the copy. Needs a selection with at least one range, which the callers
 * check first.
 */
function convertSelection(selection: Selection, writeFormula: FormulaWriter): HTMLElement {
  const outer = document.createElement('div');
  outer.setAttribute('style', OUTER_STYLE);
  outer.append(...selectedNodes(selectedRange(selection)).flatMap((node) => convert(node, writeFormula)));
  return outer;
}

function holdsFormula(selection: Selection): boolean {
  const range = selection.getRangeAt(0);
  // Counts a formula that is only partly selected, in line with `selectedRange`, which widens the
  // range to take in the whole of it.
  return Array.from(document.querySelectorAll(FORMULA)).some((formula) => range.intersectsNode(formula));
}

/** What the selection says as plain text. Only what is laid out has lines, so a rebuilt one stands in the page briefly. */
export function readSelectedText(selection = window.getSelection()): string {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return '';
  // The common case stays with the browser's own text and leaves the page untouched.
  if (!holdsFormula(selection)) return selection.toString();
  const rebuilt = convertSelection(selection, (formula) => [document.createTextNode(formulaText(formula))]);
  // Replaces the outer style. Opacity hides the copy but keeps its layout; with `display:none`,
  // `innerText` would return the text without its line breaks. The fixed position keeps it from
  // moving the page's content.
  rebuilt.setAttribute('style', 'position:fixed;inset:0;opacity:0;pointer-events:none;');
  document.body.append(rebuilt);
  // Reading `innerText` forces the layout at once, so the copy is added, read and removed in one
  // go, before the browser can paint it.
  const text = rebuilt.innerText;
  rebuilt.remove();
  return text;
}

export function extractWordRichSelection(): WordRichSelection | undefined {
  const selection = window.getSelection();
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return undefined;
  return { html: convertSelection(selection, formulaNodes).outerHTML, text: readSelectedText(selection) };
}

/** Leaves a copy without formulas to the browser. */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = window.getSelection();
  // Without `clipboardData` there is nowhere to write, and a copy that another listener has
  // handled is left alone.
  if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount || !holdsFormula(selection)) return;
  const copied = extractWordRichSelection();
  if (!copied) return;
  // Data set on the event reaches the clipboard only if the default copy is cancelled. That also
  // cancels the browser's plain text, so both forms have to be written here.
  event.preventDefault();
  event.clipboardData.setData('text/html', copied.html);
  event.clipboardData.setData('text/plain', copied.text);
}

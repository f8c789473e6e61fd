// The report opens without scripts, so it has a small Markdown renderer of its own. All text is escaped; the only
// markup in the output is what this renderer writes.

import { isSignificanceNote } from '../../../contracts/emphasis.ts';
import { splitTableRow } from '../markdown-table.ts';
import { escapeTaskHtml } from './escape.ts';
import { renderInlineMarkdown, withoutZeroWidth } from './inline-markdown.ts';
import { renderMath } from './math.ts';

/**
 * Bounds the recursion between renderBlocks and quote. Depth starts at 0, so levels 0 to 15 open a
 * quote and the seventeenth mark in a row stays text.
 */
const MAX_QUOTE_DEPTH = 16;

/**
 * Group 1 is the run of marks, group 2 the first word after it, from which fencedCode makes the
 * language class.
 */
const FENCE = /^\s*(`{3,}|~{3,})\s*(\S*)/;
const DISPLAY_MATH = /^\s*(\$\$|\\\[)\s*$/;
const FORMULA_LINE = /^\s*\\\[(.+)\\\]\s*$/;
/**
 * The s flag lets the text hold U+2028 or U+2029, at which the line split does not cut.
 */
const HEADING = /^\s*(#{1,6})\s(.*)$/s;
const RULE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const QUOTE = /^\s*>\s?/;
/**
 * Group 1 is set for a numbered marker only, which is how listElementOf tells ol from ul.
 */
const LIST_MARKER = /^\s*(?:[-+*]|(\d{1,9})[.)])\s+/;
const TASK_BOX = /^\[([ xX])\]\s*/;

/** The lines of a text, consumed from the top. */
class Lines {
  /**
   * Index of the current line. It only moves forward, through take.
   */
  #next = 0;

  constructor(
    private readonly lines: string[],
    readonly quoteDepth: number,
  ) {}

  get isDone(): boolean {
    return this.#next >= this.lines.length;
  }

  peek(ahead = 0): string {
    return this.lines[this.#next + ahead] ?? '';
  }

  /**
   * Past the end this gives an empty string and still advances, which does no harm because isDone
   * compares with >=. An unclosed block relies on that.
   */
  take(): string {
    return this.lines[this.#next++] ?? '';
  }

  /**
   * The line is tested before it is taken, so a predicate may look at this same object, as the one
   * for paragraphs does.
   */
  takeWhile(belongs: (line: string) => boolean): string[] {
    const taken: string[] = [];
    while (!this.isDone && belongs(this.peek())) taken.push(this.take());
    return taken;
  }

  /** The text between the current line and the closing one, or the end. */
  takeEnclosed(isClosing: (line: string) => boolean): string {
    this.take();
    const body = this.takeWhile((line) => !isClosing(line));
    this.take();
    return body.join('\n');
  }
}

/** Consumes a block and gives its HTML, or nothing when the current line starts no such block. */
type BlockRule = (lines: Lines) => string | undefined;

/**
 * The first rule that gives a string wins, so a list line with a bar above a divider becomes a
 * table. A rule must take nothing when it declines and at least one line when it accepts, or
 * renderBlocks would lose text or loop without end.
 */
const BLOCK_RULES: BlockRule[] = [fencedCode, displayMath, heading, rule, table, quote, list];

export function renderTaskMarkdown(value = ''): string {
  return renderBlocks(new Lines(withoutZeroWidth(value).split(/\r\n?|\n/), 0));
}

function renderBlocks(lines: Lines): string {
  let html = '';
  while (!lines.isDone) {
    if (lines.peek().trim()) html += renderBlock(lines);
    else lines.take();
  }
  return html;
}

function renderBlock(lines: Lines): string {
  for (const blockRule of BLOCK_RULES) {
    const html = blockRule(lines);
    if (html !== undefined) return html;
  }
  // The first line is taken without asking blockStarts. It may look like an opening that its rule
  // declined, such as a quote mark at the depth limit, and would otherwise never be consumed.
  const paragraph = [lines.take(), ...lines.takeWhile(() => !blockStarts(lines))];
  return `<p>${paragraph.map((line) => renderInlineMarkdown(line.trim())).join('<br>')}</p>`;
}

function blockStarts(lines: Lines): boolean {
  const line = lines.peek();
  // These are the bare patterns, not the rules, so a line that merely looks like an opening also
  // ends the paragraph above it.
  const openings = [FENCE, DISPLAY_MATH, FORMULA_LINE, HEADING, RULE, QUOTE, LIST_MARKER];
  return !line.trim() || openings.some((opening) => opening.test(line)) || tableStarts(lines);
}

function fencedCode(lines: Lines): string | undefined {
  const [, run, word = ''] = FENCE.exec(lines.peek()) ?? [];
  if (!run) return undefined;
  // Three marks of the same kind close the block whatever the length of the opening run: four
  // backticks are closed by three.
  const closing = new RegExp(`^\\s*${run.charAt(0)}{3,}\\s*$`);
  const language = word.replace(/[^\w+-]/g, '');
  const code = escapeTaskHtml(lines.takeEnclosed((line) => closing.test(line)));
  return `<pre><code${language && ` class="language-${language}"`}>${code}</code></pre>`;
}

function displayMath(lines: Lines): string | undefined {
  const formula = FORMULA_LINE.exec(lines.peek())?.[1];
  if (formula) {
    lines.take();
    return `<div class="math-block">${renderMath(formula, true)}</div>`;
  }
  const opening = DISPLAY_MATH.exec(lines.peek())?.[1];
  if (!opening) return undefined;
  // Only the partner of the opening mark closes the formula. Without one, the formula runs to the
  // end of the text.
  const closing = opening === '$$' ? '$$' : '\\]';
  const tex = lines.takeEnclosed((line) => line.trim() === closing);
  return `<div class="math-block">${renderMath(tex, true)}</div>`;
}

function heading(lines: Lines): string | undefined {
  const [, marks, text] = HEADING.exec(lines.peek()) ?? [];
  if (!marks || !text) return undefined;
  lines.take();
  // Drops closing marks, so "Results ##" gives "Results". The lookbehind lets a match begin only
  // at the start of a run, so a long inner run is not scanned again from each of its characters.
  const title = text.replace(/(?<![\s#])[\s#]+$/, '').trim();
  return `<h${marks.length}>${renderInlineMarkdown(title)}</h${marks.length}>`;
}

function rule(lines: Lines): string | undefined {
  if (!RULE.test(lines.peek())) return undefined;
  lines.take();
  return '<hr>';
}

function tableStarts(lines: Lines): boolean {
  return lines.peek().includes('|') && isTableDivider(lines.peek(1));
}

function table(lines: Lines): string | undefined {
  if (!tableStarts(lines)) return undefined;
  const header = splitTableRow(lines.take());
  const alignments = splitTableRow(lines.take()).map(alignmentOf);
  const row = (element: 'th' | 'td', texts: string[]) => {
    // The header sets the width: a row 1|2|3 under two headings loses the 3, and a missing cell is
    // rendered empty.
    const cells = header.map((_, column) => {
      const style = `text-align:${alignments[column] ?? 'left'}`;
      return `<${element} style="${style}">${renderInlineMarkdown(texts[column])}</${element}>`;
    });
    return `<tr>${cells.join('')}</tr>`;
  };
  const body = lines.takeWhile((line) => line.includes('|')).map((line) => row('td', splitTableRow(line)));
  return `<div class="table-scroll"><table><thead>${row('th', header)}</thead><tbody>${body.join('')}</tbody></table></div>`;
}

function alignmentOf(divider: string): string {
  if (!divider.endsWith(':')) return 'left';
  return divider.startsWith(':') ? 'center' : 'right';
}

/**
 * Each cell needs three dashes or more, so "--|--" under "a|b" leaves both lines a paragraph.
 */
function isTableDivider(line: string): boolean {
  return splitTableRow(line).every((cell) => /^:?-{3,}:?$/.test(cell.replace(/\s/g, '')));
}

/** Beyond the greatest depth the marks of a quote are shown as text. */
function quote(lines: Lines): string | undefined {
  if (!QUOTE.test(lines.peek()) || lines.quoteDepth >= MAX_QUOTE_DEPTH) return undefined;
  // One mark is removed per level: "> > b" becomes "> b" and opens the next quote inside. A line
  // without a mark ends the quote.
  const quoted = lines.takeWhile((line) => QUOTE.test(line)).map((line) => line.replace(QUOTE, ''));
  return `<blockquote>${renderBlocks(new Lines(quoted, lines.quoteDepth + 1))}</blockquote>`;
}

function listElementOf(line: string): 'ol' | 'ul' | undefined {
  const marker = LIST_MARKER.exec(line);
  // A marker with nothing after it is no item, and neither is a significance note such as "* 表示差异达
  // 0.05 显著水平", which stays a paragraph.
  if (!marker || marker[0].length === line.length || isSignificanceNote(line)) return undefined;
  return marker[1] ? 'ol' : 'ul';
}

function list(lines: Lines): string | undefined {
  const element = listElementOf(lines.peek());
  if (!element) return undefined;
  // The first number is kept, since a blank line ends a list: "5. c" after a gap opens a new list
  // that starts at 5.
  const first = Number(LIST_MARKER.exec(lines.peek())?.[1] ?? 1);
  // Indentation is ignored, so nested items join one flat list. A change between bullets and
  // numbers begins another list.
  const items = lines.takeWhile((line) => listElementOf(line) === element);
  return `<${element}${first === 1 ? '' : ` start="${first}"`}>${items.map((line) => listItem(line.replace(LIST_MARKER, ''))).join('')}</${element}>`;
}

function listItem(text: string): string {
  const mark = TASK_BOX.exec(text)?.[1];
  if (!mark) return `<li>${renderInlineMarkdown(text)}</li>`;
  const box = `<input type="checkbox" disabled${mark === ' ' ? '' : ' checked'}>`;
  return `<li class="task-list-item">${box}${renderInlineMarkdown(text.replace(TASK_BOX, ''))}</li>`;
}

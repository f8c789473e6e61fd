// Cleans an answer of what models leak into their text.

import { findEmphasis, isSignificanceNote, starRuns } from '../../../contracts/emphasis.ts';
import { DOLLAR_FORMULA } from '../../../contracts/formulas.ts';
import { fenceAfter } from './fences.ts';

export const leakedToolMarkupNotice = '上次工具调用没有成功执行，因此尚未取得检索结果。请发送“继续检索”重试。';

const LEAKED_TOOL_MARKUP =
  /<\s*[｜|]\s*[｜|]\s*DSML\s*[｜|]\s*[｜|]\s*(?:tool_calls|invoke|parameter)\s*>|<\s*quillfen_actions\b/i;
const LEAKED_TAGS = /<\/?(?:plan_retrieval|plan_execution|analysis|thinking)>|<\/?tool_(?:call|result)[^>]*>/gi;
const ZERO_WIDTH = /\u200B|\u200C|\u200D|\uFEFF/g;
/**
 * A mark with no text behind it, such as "**" or "-". The rule "---" does not match and stays.
 */
const LONE_MARK = /^\s*(?:\*{1,3}|_{1,3}|~{1,2}|[-+>]|#{1,6})$/;
/**
 * The outer group makes `split` keep the spans it cuts at, which puts prose at even places and
 * spans at odd ones. Another capturing group, also one inside DOLLAR_FORMULA, would shift them.
 */
const CODE_OR_FORMULA = new RegExp(`(\`+[^\`]*\`+|${DOLLAR_FORMULA.source}|\\\\\\(.+?\\\\\\))`);
const OPENING_EMPHASIS = /^(\s*)(\*{1,3})(?=\S)/;
/** Right behind a figure, stars mark its significance. */
const CLOSING_EMPHASIS = /(?<=[^\s*\d%])(\*{1,3})\s*$/;
const LEFTOVER_MARKS = /(?<![\d%*])\*\*/g;
const BULLET = /^\s*[-*+]\s/;
/**
 * Starts at 2, as the first point is the bullet itself. The Chinese character behind the number
 * keeps "3.5" from counting as a point.
 */
const BEFORE_NUMBERED_POINT = /(?<=[。！？；])\s+(?=(?:\*\*)?[2-9][.、]\s*[\u3400-\u9FFF])/;
const HEADED_POINT = /^([2-9][.、]\s*[\u3400-\u9FFF][^—–：:，。；]{1,22})[—–：:](.+)$/;
const MAX_HEADING_LENGTH = 30;

export function normalizeAssistantMarkdown(text: string): string {
  if (LEAKED_TOOL_MARKUP.test(text)) return leakedToolMarkupNotice;
  const written: string[] = [];
  let fence: string | undefined;
  for (const rawLine of text
    .replace(LEAKED_TAGS, '')
    .replace(ZERO_WIDTH, '')
    .split(/\r\n?|\n/)) {
    // The lookbehind lets a match begin only where a run of blanks begins, so a long run within a
    // line is not scanned again from each of its blanks.
    const line = rawLine.replace(/(?<![ \t])[ \t]+$/, '');
    // The closing line of a fence leaves `fence` undefined, so the state before it is needed to
    // keep that line out of the prose rules too.
    const wasFenced = fence !== undefined;
    fence = fenceAfter(line, fence);
    if (wasFenced || fence) written.push(line);
    else if (!LONE_MARK.test(line)) writeProseLine(written, stripUnbalancedEmphasis(line));
  }
  while (written.at(-1) === '') written.pop();
  return written.join('\n');
}

/**
 * Several blank lines become one, and none is written at the start, where `written.at(-1)` is
 * undefined.
 */
function writeProseLine(written: string[], line: string): void {
  if (line.trim()) written.push(...splitInlineNumberedPoints(line));
  else if (written.at(-1)) written.push('');
}

/** Removes emphasis marks that nothing closes. A mark may find its partner beyond a code span. */
export function stripUnbalancedEmphasis(line: string): string {
  if (!line.includes('*') || isSignificanceNote(line)) return line;
  const pieces = line.split(CODE_OR_FORMULA);
  const isProse = (index: number) => index % 2 === 0;
  const occursElsewhere = (run: string, index: number) =>
    pieces.some((piece, other) => other !== index && isProse(other) && piece.includes(run));
  // In "**see `a` now**" the pieces are "**see ", "`a`" and " now**". Each run of stars finds its
  // partner in another prose piece and stays, while in "**see `a` now" the opening run finds none
  // and is dropped.
  return pieces
    .map((piece, index) => {
      if (!isProse(index)) return piece;
      const opened = piece.replace(OPENING_EMPHASIS, (mark, blanks: string, run: string) =>
        piece.includes(run, mark.length) || occursElsewhere(run, index) ? mark : blanks,
      );
      return opened.replace(CLOSING_EMPHASIS, (mark, run: string, start: number) =>
        opened.slice(0, start).includes(run) || occursElsewhere(run, index) ? mark : '',
      );
    })
    .join('');
}

/** Gives numbered points that a model ran together inside one bullet a heading or a paragraph each. */
export function splitInlineNumberedPoints(line: string): string[] {
  if (!BULLET.test(line)) return [line];
  // "- 增施有机肥。 2. 深翻土壤：打破犁底层" gives the bullet up to "。", then "### 2. 深翻土壤" and "打破犁底层", with
  // blank lines between them.
  const [first = line, ...points] = line.split(BEFORE_NUMBERED_POINT);
  return [first, ...points.flatMap((point) => ['', ...pointLines(withoutEmphasis(point).trim())])];
}

function withoutEmphasis(text: string): string {
  // Both `at` and the offset in the replacement below point to the start of a run, so a run that
  // takes part in emphasis goes as a whole.
  const emphasised = findEmphasis(text, starRuns(text)).flatMap(({ open, close }) => [open.at, close.at]);
  return text
    .replace(/\*+/g, (stars, at: number) => (emphasised.includes(at) ? '' : stars))
    .replace(LEFTOVER_MARKS, '');
}

function pointLines(point: string): string[] {
  const [, head, rest] = HEADED_POINT.exec(point) ?? [];
  if (head && rest) return [`### ${head.trim()}`, '', rest.trim()];
  // Without a dash or colon to split at, a point of up to 30 characters, its number included, is a
  // heading itself.
  return [point.length <= MAX_HEADING_LENGTH ? `### ${point}` : point];
}

// Cuts a Markdown answer into sentences, and changes single ones without harming what stands around them.

export interface Sentence {
  /** Without its list, heading or quote marker. */
  text: string;
  start: number;
  end: number;
  /** Sentences between two blank lines share this number, and so do the indented parts of one list item. */
  paragraph: number;
  /** Present on a row of a table, which is one sentence: the line that names its columns. */
  tableHead?: string;
}

const MIN_CLAIM_LENGTH = 4;
const LINE = /^.*$/gm;
const FENCE = /^[\s>]*(`{3,}(?=[^`]*$)|~{3,})\s*([^\s`]*)/;
/** Fences with these marks hold prose or results; every other mark names a language. */
const PROSE_FENCE_MARK = /^(?:|text|txt|plain|plaintext|markdown|md|output|console|log|csv|tsv)$/i;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s|:-]+$/;
const LEADING_MARKERS = /^(?:\s|[#>]|[-*+](?=\s|$)|\d+[.)、](?=\s|$))*/;
const INDENTED_TEXT = /^(?: {2}|\t)\s*\S/;
const BARE_MARKER = /^(?:[\s#>*+-]|\d+[.)、])*$/;
/** A closing quote or a citation such as [3] right after the mark still belongs to the sentence. */
const SENTENCE_END =
  /(?:[。！？]|[!?](?=\s|$)|(?<=[\p{L}\d%)\]]{2})\.(?=\s+[A-Z]))[”’」』）]*(?:[[【［]\^?\d[\d,，–-]*[\]】］](?![(:]))*/gu;
/** A full stop after one of these, or after an initial, ends no sentence. */
const ABBREVIATION =
  /\b(?:al|approx|ca|cf|dr|e\.g|eq|figs?|i\.e|mr|mrs|ms|no|pp?|prof|ref|resp|spp?|st|tab|var|vol|vs)\.$/i;
const BOLD = '**';

/** All sentences outside code. */
export function splitSentences(text: string): Sentence[] {
  const sentences: Sentence[] = [];
  const lines = proseLines(text);
  let paragraph = 0;
  let tableHead: string | undefined;
  for (const [position, { line, start }] of lines.entries()) {
    if (TABLE_RULE.test(line)) continue;
    if (line.includes('|') && TABLE_RULE.test(lines[position + 1]?.line ?? '')) {
      tableHead = line;
      continue;
    }
    if (!line.includes('|')) tableHead = undefined;
    if (!line.trim() && !INDENTED_TEXT.test(lines[position + 1]?.line ?? '')) paragraph++;
    let offset = start;
    for (const piece of tableHead ? [line] : linePieces(line)) {
      const markerLength = LEADING_MARKERS.exec(piece)?.[0].length ?? 0;
      const sentence = piece.slice(markerLength).trimEnd();
      const from = offset + markerLength;
      if (sentence) sentences.push({ text: sentence, start: from, end: from + sentence.length, paragraph, tableHead });
      offset += piece.length;
    }
  }
  return sentences;
}

/** Whether a sentence can state anything: a fragment or a bare address cannot. */
export function isClaimSegment({ text }: Sentence): boolean {
  return text.length >= MIN_CLAIM_LENGTH && !/^https?:\/\//i.test(text);
}

export function claimSegments(text: string): Sentence[] {
  return splitSentences(text).filter(isClaimSegment);
}

/** `sentences` are in the order of the text. What stood between them stays. */
export function replaceSentences(text: string, sentences: readonly Sentence[], replacement: string): string {
  return sentences.reduceRight((rewritten, sentence) => {
    const { before, after } = surroundings(rewritten, sentence);
    return before + (sentence.tableHead ? `| ${replacement} |` : replacement) + after;
  }, text);
}

/** A line left empty or with a bare marker goes with its line break: it would end a table or show an empty item. */
export function removeSentences(text: string, sentences: readonly Sentence[]): string {
  return sentences.reduceRight((rewritten, sentence) => {
    const { before, after } = surroundings(rewritten, sentence);
    const above = before.slice(0, before.lastIndexOf('\n') + 1);
    const lineEnd = after.includes('\n') ? after.indexOf('\n') + 1 : after.length;
    if (!BARE_MARKER.test(before.slice(above.length) + after.slice(0, lineEnd))) return before + after;
    const below = after.slice(lineEnd);
    // A whole paragraph takes one of its two blank lines along.
    return above + (/\n\r?\n$/.test(above.slice(-3)) ? below.replace(/^\r?\n/, '') : below);
  }, text);
}

/** The text on both sides of a sentence, with the half of a bold pair that the sentence would take away. */
function surroundings(text: string, { start, end }: Sentence): { before: string; after: string } {
  const before = text.slice(0, start);
  const after = text.slice(end);
  if (!leavesBoldOpen(text.slice(start, end))) return { before, after };
  const closesBold = leavesBoldOpen(before.slice(before.lastIndexOf('\n') + 1));
  return closesBold ? { before, after: BOLD + after } : { before: before + BOLD, after };
}

function leavesBoldOpen(text: string): boolean {
  return text.split(BOLD).length % 2 === 0;
}

function linePieces(line: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  for (const { index, 0: mark } of line.matchAll(SENTENCE_END)) {
    let end = index + mark.length;
    if (mark.startsWith('.') && ABBREVIATION.test(line.slice(Math.max(start, index - 8), index + 1))) continue;
    if (line.startsWith(BOLD, end) && leavesBoldOpen(line.slice(0, end))) end += BOLD.length;
    pieces.push(line.slice(start, end));
    start = end;
  }
  return [...pieces, line.slice(start)];
}

function proseLines(text: string): { line: string; start: number }[] {
  const lines: { line: string; start: number }[] = [];
  let fence: { opening: string; holdsCode: boolean } | undefined;
  for (const { 0: line, index: start } of text.matchAll(LINE)) {
    if (text.startsWith('\r\n', start - 1) && start > 0) continue;
    const [, marks, language = ''] = FENCE.exec(line) ?? [];
    if (marks && !fence) fence = { opening: marks, holdsCode: !PROSE_FENCE_MARK.test(language) };
    else if (marks && fence && !language && marks.startsWith(fence.opening)) fence = undefined;
    else if (!fence?.holdsCode) lines.push({ line, start });
  }
  return lines;
}

/** The text with a closing paragraph, which is added only once. */
export function withClosingParagraph(text: string, paragraph: string): string {
  return text.includes(paragraph) ? text : `${text.trim()}\n\n${paragraph}`.trimStart();
}

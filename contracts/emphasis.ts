// Stars emphasise text, mark significance ("0.72**", "*P < 0.05") and multiply ("6*7"). Whoever draws Markdown asks here
// which is which, so that an answer, a file and a report read the same.

export interface StarRun {
  /** Where the stars begin in their text. */
  at: number;
  length: number;
}

export interface Emphasis {
  open: StarRun;
  close: StarRun;
  /** Stars of each run that belong to it: 1, 2, or 3 for both kinds at once. */
  stars: number;
}

export function starRuns(text: string): StarRun[] {
  return Array.from(text.matchAll(/\*+/g), ({ 0: stars, index }) => ({ at: index, length: stars.length }));
}

const LONGEST_BEFORE = 40;

/** More emphasis than that is never open at once; the oldest run is then text. */
const MAX_OPENERS = 50;

const BLANK = /^\s?$/;
const LATIN = /^[\p{Script=Latin}\d]$/u;
const PUNCTUATION = /^[\p{P}\p{S}]$/u;
const ASCII_PUNCTUATION = /^[!-/:-@[-`{-~]$/;
const OPENING_BRACKET = /^[（【《「『“‘([{]$/;
/** Nobody begins emphasised text with one of these. */
const SEPARATOR = /^[、，。；：！？）】》」』,;)]$/;
/** A number by itself: not the one of "N180". */
const FIGURE_BEFORE = /(?<![A-Za-z\d.])[\d.,]*\d%?$/;

const P_VALUE = String.raw`[Pp]\s*[<≤＜]\s*0?\.\d+`;
const MEANING = String.raw`(?:分别)?(?:表示|代表)[^*\n]{0,40}?(?:显著|[Pp]\s*[<≤＜])`;
const EXPLAINS_STARS = new RegExp(`^\\s*${MEANING}`);
const NEXT_IS_EXPLAINED = new RegExp(`^\\s*${P_VALUE}\\s*[，,；;、]\\s*\\*`);
const LAST_WAS_EXPLAINED = new RegExp(`${P_VALUE}\\s*[，,；;、]\\s*$`);
const SIGNIFICANCE_NOTE = new RegExp(`^\\s*\\*{1,4}\\s*(?:${MEANING}|${P_VALUE}(?![\\d\\s]*\\*)|[、,，]\\s*\\*)`);

/** Whether a line tells what its stars mean: "* 表示差异达 0.05 显著水平" is no list item, and its star stays. */
export function isSignificanceNote(line: string): boolean {
  return SIGNIFICANCE_NOTE.test(line);
}

interface Mark {
  run: StarRun;
  opens: boolean;
  closes: boolean;
  followsFigure: boolean;
  /** Closes only what began with as many stars: "**注意：**土壤", but not "*表示…，***表示…". */
  isWeak: boolean;
}

function describeRun(text: string, run: StarRun): Mark {
  const before = text.slice(Math.max(0, run.at - LONGEST_BEFORE), run.at);
  const after = text.slice(run.at + run.length, run.at + run.length + LONGEST_BEFORE * 2);
  const [last, next] = [before.at(-1) ?? '', after.charAt(0)];
  const followsFigure = FIGURE_BEFORE.test(before);
  const isBetweenFactors = LATIN.test(next) && (run.length === 1 ? /[A-Za-z\d)]$/ : /[\d)]$/).test(before);
  const isNote =
    EXPLAINS_STARS.test(after) ||
    NEXT_IS_EXPLAINED.test(after) ||
    (LAST_WAS_EXPLAINED.test(before) && /^\s*P/i.test(after));
  return {
    run,
    opens:
      !BLANK.test(next) &&
      !SEPARATOR.test(next) &&
      !(followsFigure && PUNCTUATION.test(next)) &&
      !(LATIN.test(last) && ASCII_PUNCTUATION.test(next)) &&
      !isBetweenFactors &&
      !isNote,
    closes:
      !BLANK.test(last) &&
      !OPENING_BRACKET.test(last) &&
      !(/\d/.test(last) && /\d/.test(next)) &&
      !(ASCII_PUNCTUATION.test(last) && LATIN.test(next)),
    followsFigure,
    isWeak: PUNCTUATION.test(last) && !BLANK.test(next) && !PUNCTUATION.test(next),
  };
}

/** Two runs that each follow a figure are its stars: "0.72**与 TN 的 0.65**". */
function canEnclose(open: Mark, close: Mark): boolean {
  return !(open.followsFigure && (close.followsFigure || close.isWeak));
}

/** Takes what `close` ends off the openers, innermost first, and answers it. */
function closeMark(openers: Mark[], close: Mark): Emphasis[] {
  const { length } = close.run;
  const enclose = (open: Mark, stars: number): Emphasis => ({ open: open.run, close: close.run, stars });
  const equal = openers.findLastIndex((open) => open.run.length === length && canEnclose(open, close));
  const partner = openers[equal];
  if (partner) {
    openers.length = equal;
    return [enclose(partner, length)];
  }
  const [outer, inner] = openers.slice(-2);
  if (close.isWeak) return [];
  // "**结论 *P***"
  if (length === 3 && outer && inner && outer.run.length + inner.run.length === 3 && !close.followsFigure) {
    openers.length -= 2;
    return [enclose(inner, inner.run.length), enclose(outer, outer.run.length)];
  }
  // "**r = 0.85***" keeps its last star.
  const only = openers.at(-1);
  if (length > 2 && only?.run.length === 2 && canEnclose(only, { ...close, followsFigure: false })) {
    openers.pop();
    return [enclose(only, 2)];
  }
  return [];
}

/** Finds the runs of stars that emphasise what stands between them; all others are text. */
export function findEmphasis(text: string, runs: readonly StarRun[]): Emphasis[] {
  const openers: Mark[] = [];
  return runs.flatMap((run) => {
    const mark = describeRun(text, run);
    const closed = mark.closes ? closeMark(openers, mark) : [];
    if (closed.length === 0 && mark.opens) openers.push(mark);
    if (openers.length > MAX_OPENERS) openers.shift();
    return closed;
  });
}

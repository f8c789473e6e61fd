/*
 * Turns one loosely typed section of a poster request into a checked `PosterSection`, or throws an
 * error that says what to correct. `readSection` runs the whole path: the texts first, then the
 * figures, which `givenFigures` gathers and `checkFigure` tests one at a time, and last the span
 * and the emphasis. Values that were left out get defaults, some of which depend on the heading.
 * `figureColumns` and `column` pass through unread.
 */
import { asRecord, type JsonObject, oneOf } from '../../../contracts/values.ts';
import { finite, isAbsent, listField, requireText, textField } from '../fields.ts';
import { filledTexts } from './poster-text.ts';

const MAX_FIGURES = 8;
const [MIN_HEIGHT_RATIO, DEFAULT_HEIGHT_RATIO, MAX_HEIGHT_RATIO] = [0.25, 0.62, 1.2];
/**
 * Anchored at both ends, so "摘 要" takes the full width but "摘要与背景" does not.
 */
const FULL_WIDTH_HEADING = /^(?:摘\s*要|abstract|研究概述|项目概述)$/i;

export type Emphasis = 'standard' | 'result' | 'conclusion';

export interface PosterFigure {
  path: string;
  caption: string;
  /** The image's height over its cell's width. */
  heightRatio: number;
}

export interface PosterSection {
  /** Counted from 1. */
  number: number;
  heading: string;
  body: string;
  bullets: string[];
  figures: PosterFigure[];
  span: number;
  emphasis: Emphasis;
  /** Read while the section is laid out, so that refusals come in the order of that work. */
  figureColumns: unknown;
  column: unknown;
}

type GivenFigure = Omit<PosterFigure, 'heightRatio'> & { heightRatio: unknown };

export const sectionName = (number: number) => `海报第 ${number} 个板块`;

export function wholeNumber(value: unknown, number: number, field: string): number {
  // Rounding comes before the range check in `countField`: with a maximum of 3, 0.5 becomes 1 and
  // passes, while 3.5 becomes 4 and is refused.
  return Math.round(finite(value, `${sectionName(number)}的 ${field}`));
}

/** A whole number from 1 to `maximum`. */
export function countField(value: unknown, number: number, field: string, maximum: number): number {
  const count = wholeNumber(value, number, field);
  if (count < 1 || count > maximum) throw new Error(`${sectionName(number)}的 ${field} 必须在 1–${maximum} 之间。`);
  return count;
}

function givenFigures(section: JsonObject, name: string): GivenFigure[] {
  const single = {
    path: textField(section, 'figurePath').trim(),
    caption: textField(section, 'figureCaption').trim(),
    heightRatio: section.figureHeightRatio,
  };
  if (single.caption && !single.path) throw new Error(`${name}提供了 figureCaption 但没有 figurePath。`);
  // A caption that is missing or null counts as empty, but the path has no such fallback.
  const listed = listField(section, 'figures')
    .map(asRecord)
    .map(({ path, caption, heightRatio }, index) => ({
      path: requireText(path, `${name}的第 ${index + 1} 个图件路径必须是字符串。`).trim(),
      caption: requireText(caption ?? '', `${name}的第 ${index + 1} 个图注必须是字符串。`).trim(),
      heightRatio,
    }));
  // The single figure goes first, so `checkFigure` counts it as 1 and the first of `figures` as 2.
  return single.path ? [single, ...listed] : listed;
}

/**
 * Only an undefined ratio takes the default; null goes on to `finite`.
 */
function checkFigure(
  { path, caption, heightRatio: given = DEFAULT_HEIGHT_RATIO }: GivenFigure,
  name: string,
  number: number,
) {
  if (!path) throw new Error(`${name}的第 ${number} 个图件缺少路径。`);
  const heightRatio = finite(given, `${name}第 ${number} 个图件的 heightRatio`);
  if (heightRatio < MIN_HEIGHT_RATIO || heightRatio > MAX_HEIGHT_RATIO) {
    // The text repeats both bounds by hand, so it must change along with the constants.
    throw new Error('图件 heightRatio 必须在 0.25–1.2 之间。');
  }
  return { path, caption, heightRatio };
}

/**
 * A given emphasis is read without a look at the heading. Otherwise conclusion words are tested
 * before result words, so "结果与结论" gives 'conclusion'.
 */
function emphasisOf(given: unknown, heading: string): Emphasis {
  if (!isAbsent(given)) return oneOf(['result', 'conclusion'], given, 'standard');
  if (/结论|conclusion|管理启示|实践启示/i.test(heading)) return 'conclusion';
  return /结果|发现|result|finding/i.test(heading) ? 'result' : 'standard';
}

export function readSection(section: JsonObject, number: number, columns: number): PosterSection {
  const name = sectionName(number);
  const heading = textField(section, 'heading').trim();
  if (!heading) throw new Error(`${name}缺少标题。`);
  const body = textField(section, 'body').trim();
  const bullets = filledTexts(
    listField(section, 'bullets').map((bullet, index) =>
      requireText(bullet, `${name}的第 ${index + 1} 条要点必须是字符串。`),
    ),
  );
  const given = givenFigures(section, name);
  // Blank bullets are already filtered out here, so a section that holds nothing else is refused.
  // A single figure is enough.
  if (!body && bullets.length + given.length === 0)
    throw new Error(`${name}没有正文、要点或图件，已拒绝生成占位内容。`);
  if (given.length > MAX_FIGURES) throw new Error(`${name}最多支持 8 个图件。`);
  const figures = given.map((figure, index) => checkFigure(figure, name, index + 1));
  const usualSpan = FULL_WIDTH_HEADING.test(heading) ? columns : 1;
  return {
    number,
    heading,
    body,
    bullets,
    figures,
    span: countField(section.columnSpan ?? usualSpan, number, 'columnSpan', columns),
    emphasis: emphasisOf(section.emphasis, heading),
    figureColumns: section.figureColumns,
    column: section.column,
  };
}

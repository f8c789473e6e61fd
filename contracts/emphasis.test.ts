/*
 * Checks which asterisks are Markdown emphasis and which are plain text, such as marks of
 * significance. `marked` feeds the runs of `starRuns` to `findEmphasis` and draws what it finds as
 * brackets, so that a case compares two readable strings, and text without emphasis must come back
 * unchanged. The last table tests `isSignificanceNote` on single lines.
 */
import { expect, test } from 'vitest';
import { findEmphasis, isSignificanceNote, type StarRun, starRuns } from './emphasis.ts';

/** The text with its emphasis in brackets: ‹weak›, «strong». */
function marked(text: string): string {
  const runs = starRuns(text);
  const shown = new Map(runs.map(({ at, length }) => [at, '*'.repeat(length)]));
  // Replaces the first stars still left in a run, so one run can close two emphases. For "**结论
  // *P***" the last run goes from "***" to "›**" to "›»", which needs the inner emphasis to come
  // first.
  const replaceStars = ({ at }: StarRun, stars: number, bracket = '') =>
    shown.set(at, (shown.get(at) ?? '').replace('*'.repeat(stars), bracket));
  for (const { open, close, stars } of findEmphasis(text, runs)) {
    // One star picks ‹›, two «», three ⟪⟫. Any other count leaves both brackets undefined, and the
    // default then puts an empty string in place of the stars.
    const [begin, end] = ['‹›', '«»', '⟪⟫'][stars - 1] ?? '';
    replaceStars(open, stars, begin);
    replaceStars(close, stars, end);
  }
  // The pattern has no groups, so the callback's second argument is the match's position, the key
  // under which `shown` holds the run.
  return text.replace(/\*+/g, (stars, at: number) => shown.get(at) ?? stars);
}

test.each([
  'SOC（0.72**）、TN（0.65**）',
  'r = 0.85* 与 0.91*',
  '0.72**与 TN 的 0.65**呈正相关',
  'SOC 0.72**（n=12）、0.65**（n=9）',
  '180*0.46*2',
  'NDVI = a*x + b*y，10**6 与 10**7',
  '*表示P<0.05，**表示P<0.01，***表示P<0.001',
  '*P < 0.05；**P < 0.01；***P < 0.001。SOC 0.72***',
  '*、**、***分别表示',
  '*,**,*** significant',
  '* 表示差异达 0.05 显著水平',
])('%s is text', (text) => expect(marked(text)).toBe(text));

test.each([
  ['**P < 0.05**，*P* < 0.05', '«P < 0.05»，‹P› < 0.05'],
  ['**0.72**、**0.65**', '«0.72»、«0.65»'],
  ['**CK** 表示对照', '«CK» 表示对照'],
  ['N180**显著**高于 N0', 'N180«显著»高于 N0'],
  ['**注意：**土壤pH**6.5**（*t*(15) = 2.3）', '«注意：»土壤pH«6.5»（‹t›(15) = 2.3）'],
  ['**SOC 为 0.72**，TN 为 0.65**', '«SOC 为 0.72»，TN 为 0.65**'],
  ['**r = 0.85***，**结论 *P***', '«r = 0.85»*，«结论 ‹P›»'],
  ['SOC**（有机碳）**与N180**（高氮）**', 'SOC«（有机碳）»与N180«（高氮）»'],
  ['***重要：***甲', '⟪重要：⟫甲'],
])('%s is partly emphasised', (text, shown) => expect(marked(text)).toBe(shown));

test.each([
  ['* 表示差异达 0.05 显著水平', true],
  ['*P < 0.05；**P < 0.01', true],
  ['*、**分别表示差异显著', true],
  ['* 表示方法见表 1', false],
  ['* 代表性样点 12 个', false],
  ['**P < 0.05**', false],
])('%s tells what stars mean: %s', (line, expected) => expect(isSignificanceNote(line)).toBe(expected));

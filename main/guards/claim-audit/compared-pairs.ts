// A run that compares treatments pair by pair gives each pair its own p-value. Those of other pairs say nothing about the
// two that a sentence compares.

import type { Claim } from './claims.ts';
import type { EvidenceSegment } from './evidence-anchors.ts';
import { type PValueConstraint, pConstraintSupports } from './text-figures.ts';

type Pair = readonly [string, string];

/** A single Han character such as 高 stands in too many other words. */
const NAME = String.raw`(?!\p{Script=Han}(?![\p{L}\p{N}]))[\p{L}\p{N}][\p{L}\p{N}.]{0,23}`;
/** "N180-N0", "A - B", "甲田 vs 乙田", and the two columns "group1 group2". */
const PAIR_ROW = new RegExp(
  String.raw`(?<![\p{L}\p{N}.-])(${NAME})(?:-|\s+-\s+|\s+vs\.?\s+)(${NAME})(?![\p{L}\p{N}-])|^(\p{L}[\p{L}\p{N}.]*)\s+(\p{L}[\p{L}\p{N}.]*)\s+-?\d`,
  'u',
);
const MAX_ROW_LENGTH = 200;
/** Words that bring in a third treatment, or speak of several pairs at once. */
const JOINT = '与和跟同比较于对都均各';

/** Whether the one p-value of a sentence stands in the evidence only for other pairs than the one that it compares. */
export function borrowsPValue(claim: Claim, segments: readonly EvidenceSegment[]): boolean {
  const [own, ...others] = claim.pConstraints;
  if (!own || others.length > 0 || !claim.isChinese) return false;
  const text = claim.prose.replace(/\s+/g, '');
  const rows = segments.flatMap((segment) => {
    const pair = segment.pConstraints.length > 0 ? pairOf(segment) : undefined;
    return pair ? [{ segment, pair }] : [];
  });
  const named = [...new Set(rows.flatMap(({ pair }) => pair))].filter((name) => nameIn(name).test(text));
  const [one, other] = named;
  if (!one || !other || named.length > 2 || !comparesPair(text, [one, other])) return false;

  const gives = ({ pConstraints }: { pConstraints: PValueConstraint[] }) =>
    pConstraints.some((held) => pConstraintSupports(held, own));
  const isAboutBoth = (segment: EvidenceSegment) => named.every((name) => nameIn(name).test(segment.text));
  const compared = new Set(
    rows.filter(({ pair }) => pair.some((name) => named.includes(name))).flatMap(({ pair }) => pair),
  );
  const isOtherPair = (holder: EvidenceSegment) =>
    !isAboutBoth(holder) &&
    rows.some(({ segment, pair }) => segment === holder && pair.every((name) => compared.has(name)));
  const holders = segments.filter(gives);
  return rows.some(({ segment }) => isAboutBoth(segment)) && holders.length > 0 && holders.every(isOtherPair);
}

function pairOf({ text }: EvidenceSegment): Pair | undefined {
  const [, first, second, inColumn, inNext] = (text.length <= MAX_ROW_LENGTH && PAIR_ROW.exec(text)) || [];
  const [one, other] = [first ?? inColumn, second ?? inNext];
  return one && other ? [one, other] : undefined;
}

/** "A 与 B 的差异显著（p = 0.02）" or "A 显著高于 B（p = 0.02）". */
function comparesPair(text: string, [one, other]: Pair): boolean {
  const either = `(?:${nameIn(one).source}|${nameIn(other).source})`;
  const forms = [
    `${either}[^，。；：${JOINT}]{0,4}[与和跟同]${either}[^，。；：${JOINT}]{0,12}(?:差异|差别|差距)`,
    `${either}[^，。；：、${JOINT}]{0,10}(?:比|[高低优大小多少]于|不如)${either}(?![^，。；（(]{0,4}[、${JOINT}])`,
  ];
  return new RegExp(`(?:${forms.join('|')})[^，。；：（(更]{0,24}(?:[（(][^）)]{0,40}|，)?p值?[=<>≤≥为]`, 'iu').test(
    text,
  );
}

/** A Latin name or a level stands for itself only; Chinese has no word boundaries. */
function nameIn(name: string): RegExp {
  const escaped = name.replaceAll('.', String.raw`\.`);
  const isLatin = /^[a-z\d.]+$/i.test(name);
  return new RegExp(isLatin ? String.raw`(?<![a-z\d.])${escaped}(?![a-z\d]|\.\d)` : escaped, 'iu');
}

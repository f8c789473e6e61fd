/*
 * Turns the raw criteria of a request into checked records and scores physical values against
 * their curves. readCriteria hands one set of labels to each readCriterion call, so that a name
 * stays unique across the whole list. validateScoreCurve guarantees at least two nodes in strictly
 * increasing value, and scoreFromCurve relies on both without checking them again.
 */
import { asRecord } from '../../../contracts/values.ts';
import {
  checkedNumber,
  finiteParameter,
  integerWithin,
  lenientNumber,
  listWithin,
  nonBlankText,
} from '../frame/arguments.ts';

const MAX_CURVE_NODES = 16;
export const MAX_SCORE = 100;

export interface CurveNode {
  value: number;
  score: number;
}

export type Criterion = ReturnType<typeof readCriterion>;

export function validateScoreCurve(curve: unknown, name: string): CurveNode[] {
  const nodes: CurveNode[] = [];
  for (const node of listWithin(
    curve,
    2,
    MAX_CURVE_NODES,
    `${name}的 scoreCurve 必须包含 2–${MAX_CURVE_NODES} 个评分节点。`,
  )) {
    const value = lenientNumber(asRecord(node).value);
    const score = lenientNumber(asRecord(node).score);
    // The score test is negated so that NaN, which fails both comparisons, is refused too.
    if (!Number.isFinite(value) || !(score >= 0 && score <= MAX_SCORE)) {
      throw new Error(`${name}的评分节点必须使用有限 value 和 0–100 score。`);
    }
    // The first node is held against -Infinity, which any finite value exceeds. Equal neighbours
    // are refused because scoreFromCurve divides by the distance between two nodes.
    if (value <= (nodes.at(-1)?.value ?? -Infinity)) throw new Error(`${name}的 scoreCurve value 必须严格递增。`);
    nodes.push({ value, score });
  }
  return nodes;
}

function readCriterion(entry: unknown, index: number, usedLabels: Set<string>) {
  const fields = asRecord(entry);
  const unnamed = `criteria[${index}] 必须明确 inputPath、label 和 unit。`;
  const inputPath = nonBlankText(fields.inputPath, unnamed);
  const label = nonBlankText(fields.label, unnamed);
  const unit = nonBlankText(fields.unit, unnamed);
  // Names are compared without surrounding blanks, so " a.tif " collides with "a.tif".
  if (usedLabels.has(label.trim())) throw new Error(`适宜性指标名称“${label.trim()}”重复；审计名称必须唯一。`);
  usedLabels.add(label.trim());
  const name = `适宜性指标“${label}”`;
  return {
    inputPath,
    label,
    unit,
    band: integerWithin(fields.band, 1, Infinity, `${name}的 band 必须是从 1 开始的整数。`),
    weight: checkedNumber(fields.weight, `${name}的 weight 必须大于 0。`, (weight) => weight > 0),
    scale: finiteParameter(fields.scale, 1, `${label}.scale`),
    offset: finiteParameter(fields.offset, 0, `${label}.offset`),
    scoreCurve: validateScoreCurve(fields.scoreCurve, name),
    /** As it was supplied: everything but "clamp" leaves values outside the curve without a score. */
    outsideCurve: fields.outsideCurve ?? 'clamp',
  };
}

export function readCriteria(entries: unknown[]): Criterion[] {
  const usedLabels = new Set<string>();
  return entries.map((entry, index) => readCriterion(entry, index, usedLabels));
}

/** The piecewise-linear score of a physical value; NaN when it has none. */
export function scoreFromCurve(value: number, curve: CurveNode[], outsideCurve: unknown): number {
  // A NaN value fails each comparison below and comes out of the final arithmetic as NaN, so
  // missing pixels need no test of their own.
  let low = 0;
  let high = curve.length - 1;
  if (value < curve[low]!.value) return outsideCurve === 'clamp' ? curve[low]!.score : Number.NaN;
  if (value > curve[high]!.value) return outsideCurve === 'clamp' ? curve[high]!.score : Number.NaN;
  if (value === curve[high]!.value) return curve[high]!.score;
  // Halves the range until value lies between two neighbours. With nodes at 5, 6, 7 and 8, a value
  // of 7.25 moves low to 1 and then to 2; scores of 100 and 0 there give 100 - 100 * 0.25 = 75.
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (value < curve[middle]!.value) high = middle;
    else low = middle;
  }
  const from = curve[low]!;
  const to = curve[high]!;
  return from.score + ((to.score - from.score) * (value - from.value)) / (to.value - from.value);
}

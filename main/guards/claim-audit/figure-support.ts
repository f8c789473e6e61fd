// What supports a figure of the answer, whatever kind of evidence it is held against.

import { type ClaimFigure, type FigureKind, roundingTolerance } from './claim-figures.ts';
import type { StatedFigures } from './evidence-anchors.ts';
import { canonicalNumber, decimalsOf, type PValueConstraint } from './text-figures.ts';

/** The figures of one piece of evidence, ready to be compared with many others. */
export interface HeldFigures {
  pConstraints: readonly PValueConstraint[];
  /** All other numbers without their signs, in ascending order. */
  sizes: readonly number[];
  /** The canonical text of each. */
  names: readonly string[];
  coefficients: ReadonlySet<string>;
  ratios: ReadonlySet<string>;
  areaRates: ReadonlySet<string>;
  /** Each pair in ascending order. */
  changes: readonly (readonly [number, number])[];
}

/** By what a figure of the evidence may be multiplied, because the answer gives it in another unit. */
const UNIT_FACTORS: Partial<Record<FigureKind, number[]>> = {
  mu: [15, 15 / 10_000],
  hectares: [1 / 15, 1 / 10_000],
  tonnes: [1 / 1_000],
  kilograms: [1_000],
  // "增加 1.1 倍" for 110%.
  times: [1 / 100],
};
const MU_PER_HECTARE = 15;
const OTHER_AREA = { mu: 'hectare', hectare: 'mu' };
const AREA_FACTORS = { mu: 1 / MU_PER_HECTARE, hectare: MU_PER_HECTARE };

const PERCENTAGE = /(?<![\d.])(\d+(?:\.\d+)?)\s*[%％]/g;
/** A rounder figure would be the product of some two numbers by chance. */
const MAX_PRODUCT_TOLERANCE = 0.01;
/** Among more figures than this, some two give any result. */
const MAX_TELLING_FIGURES = 1_000;
/** Equal but for the error of binary fractions. */
const ROUNDING_ERROR = 1e-9;

export function indexFigures(stated: StatedFigures): HeldFigures {
  const { numbers, pConstraints, coefficients, ratios, areaRates, changes } = stated;
  const pValues = new Set(pConstraints.map(({ value }) => `${value}`));
  const held = [...numbers]
    .filter((name) => !pValues.has(name) && Number.isFinite(Number(name)))
    .map((name) => ({ name, size: Math.abs(Number(name)) }))
    .sort((a, b) => a.size - b.size);
  return {
    pConstraints,
    sizes: held.map(({ size }) => size),
    names: held.map(({ name }) => name),
    coefficients,
    ratios,
    areaRates,
    changes: changes.flatMap(([a, b]) => {
      const pair = [Math.min(a, b), Math.max(a, b)] as const;
      // 0.24 and 0.15 may be told as percentages.
      return pair[1] < 1 ? [pair, [pair[0] * 100, pair[1] * 100] as const] : [pair];
    }),
  };
}

export function indexNumbers(numbers: readonly number[]): HeldFigures {
  const none = new Set<string>();
  return indexFigures({
    numbers: new Set(numbers.map(String)),
    pConstraints: [],
    coefficients: none,
    ratios: none,
    areaRates: none,
    changes: [],
  });
}

/** Those figures of the evidence that say the same: equal, rounded, as a fraction, or in another unit. */
export function statedAs(figure: ClaimFigure, held: HeldFigures): string[] {
  const { value, tolerance, kind, per } = figure;
  const size = Math.abs(value);
  const near = (factor: number) => namesBetween(held, (size - tolerance) / factor, (size + tolerance) / factor);
  const converted = unitFactors(figure).flatMap(near);
  if (kind === 'percentage')
    return [...near(1), ...converted, ...sharesOf(figure, held)].filter((name) => !isFallFor(figure, name));

  const isForOtherArea = (name: string) =>
    per !== undefined && !held.areaRates.has(`${name} ${per}`) && held.areaRates.has(`${name} ${OTHER_AREA[per]}`);
  const same = near(1).filter((name) => !isForOtherArea(name) && (value >= 0 || name.startsWith('-')));
  const factors = kind === 'times' ? [...held.ratios].filter((name) => Math.abs(Number(name) - size) <= tolerance) : [];
  return [...same, ...converted, ...factors];
}

/** 0.891 for 89%, and "1.15 times" for 15% more. */
function sharesOf({ value, tolerance, change }: ClaimFigure, held: HeldFigures): string[] {
  const size = Math.abs(value);
  const fractions = namesBetween(held, (size - tolerance) / 100, (size + tolerance) / 100).filter(
    (name) => Math.abs(Number(name)) < 1 && !held.coefficients.has(name),
  );
  const ratios = [...held.ratios].filter((name) => {
    const percent = (Number(name) - 1) * 100;
    return Math.abs(Math.abs(percent) - size) <= tolerance && change !== (percent < 0 ? 'up' : 'down');
  });
  return [...fractions, ...ratios];
}

function isFallFor({ change }: ClaimFigure, name: string): boolean {
  return change === 'up' && name.startsWith('-');
}

/** Whether the figure is the difference, ratio, relative change, share or remainder of two of these, in ascending order. */
export function followsFrom(figure: ClaimFigure, inputs: readonly number[]): boolean {
  if (inputs.length > MAX_TELLING_FIGURES) return true;
  const size = Math.abs(figure.value);
  const low = size - figure.tolerance;
  const high = size + figure.tolerance;
  if (figure.kind === 'percentage' && holdsBetween(inputs, 100 - high, 100 - low)) return true;
  return inputs.some(
    (base) => base > 0 && rangesBeside(base, figure, low, high).some(([from, to]) => holdsBetween(inputs, from, to)),
  );
}

/** "219 公斤氮合尿素 476 公斤（含氮 46%）": by a percentage that its own sentence names. */
export function isConverted({ kind, value, tolerance }: ClaimFigure, inputs: number[], sentence: string): boolean {
  if (kind === 'percentage' || kind === 'times') return false;
  const shares = [...sentence.matchAll(PERCENTAGE)].map(([, percent]) => Number(percent) / 100);
  return shares.some((share) =>
    inputs.some((input) => [input * share, input / share].some((result) => Math.abs(result - value) <= tolerance)),
  );
}

/** What the evidence gives for one, times what the user has: 2400 元 a mu for 3200 亩. */
export function isMultiplied(
  { kind, value, tolerance }: ClaimFigure,
  { sizes }: HeldFigures,
  userNumbers: Set<string>,
): boolean {
  if (kind === 'percentage' || kind === 'times' || tolerance > MAX_PRODUCT_TOLERANCE * value) return false;
  return [...userNumbers]
    .map(Number)
    .some((factor) => factor > 1 && holdsBetween(sizes, (value - tolerance) / factor, (value + tolerance) / factor));
}

/** Where the second input would have to lie. */
function rangesBeside(base: number, { kind, change }: ClaimFigure, low: number, high: number): [number, number][] {
  if (kind === 'times')
    return [
      [base * low, base * high],
      [base * (1 + low), base * (1 + high)],
    ];
  if (kind !== 'percentage')
    return [
      [base + low, base + high],
      [low - base, high - base],
    ];
  const part = (percent: number) => (base * percent) / 100;
  const ranges: [number, number][] = [[part(low), part(high)]];
  if (change !== 'down') ranges.push([base + part(low), base + part(high)]);
  if (change !== 'up') ranges.push([base - part(high), base - part(low)]);
  return ranges;
}

/** What the evidence really holds of some numbers of the answer, in ascending order. */
export function inputsAmong(writtenNumbers: Iterable<string>, held: HeldFigures): number[] {
  const inputs = new Set<number>();
  for (const written of writtenNumbers) {
    const shown = Math.abs(Number(canonicalNumber(written)));
    const tolerance = roundingTolerance(shown, decimalsOf(written));
    for (const found of namesBetween(held, shown - tolerance, shown + tolerance))
      inputs.add(Math.abs(Number(found))).add(shown);
    for (const found of namesBetween(held, (shown - tolerance) / 100, (shown + tolerance) / 100))
      if (Math.abs(Number(found)) < 1) inputs.add(Math.abs(Number(found)) * 100).add(shown);
  }
  return [...inputs].sort((a, b) => a - b);
}

function unitFactors({ kind, per, scale }: ClaimFigure): number[] {
  const factors = [...(UNIT_FACTORS[kind] ?? []), ...(scale > 1 ? [scale] : [])];
  if (!per) return factors;
  const area = AREA_FACTORS[per];
  // Nobody tells kilograms a hectare as tonnes a mu.
  return [...factors, area, ...factors.filter((factor) => factor > 1 !== area > 1).map((factor) => factor * area)];
}

function holdsBetween(sizes: readonly number[], low: number, high: number): boolean {
  const found = sizes[firstFrom(sizes, low * (1 - ROUNDING_ERROR))];
  return found !== undefined && found <= high * (1 + ROUNDING_ERROR);
}

function namesBetween({ sizes, names }: HeldFigures, low: number, high: number): string[] {
  const found: string[] = [];
  const limit = high * (1 + ROUNDING_ERROR);
  for (let at = firstFrom(sizes, low * (1 - ROUNDING_ERROR)); (sizes[at] ?? Number.POSITIVE_INFINITY) <= limit; at++)
    found.push(names[at] ?? '');
  return found;
}

/** The position of the first size that is at least `low`. */
function firstFrom(sizes: readonly number[], low: number): number {
  let start = 0;
  let end = sizes.length;
  while (start < end) {
    const middle = (start + end) >> 1;
    if ((sizes[middle] ?? 0) < low) start = middle + 1;
    else end = middle;
  }
  return start;
}

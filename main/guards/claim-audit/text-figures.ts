// The numbers, p-values and DOIs of a text. Numbers are compared as canonical texts: 12.50 and 1.25e1 are "12.5".

import { distinct } from '../../../contracts/values.ts';

export interface PValueConstraint {
  metric: 'p';
  comparator: '<' | '<=' | '>' | '>=' | '=';
  value: number;
  /** The digits shown after the point. */
  decimals: number;
}

/** Not glued to a Latin word ("P2O5"); a hyphen after a figure is a range ("10-20", "10%-20%") and no sign. */
export const NUMBER_START = String.raw`(?<![a-z\d]|\d\.)(?:(?<![%％])[+−-])?`;
/** Captures the comparator and the value. The p stands alone ("group = 3" is none), and with a unit it is phosphorus. */
export const P_VALUE =
  /(?<![a-z])p(?:[\s_-]?value|\s?值)?["']?\s*(<=|>=|==|[=≈<>≤≥:为])[\s"']*(?![\d.]+ ?(?:%|(?:[mk]?g|ppm)\b))(\+?(?:\d+\.?\d*|\.\d+)(?:e[+−-]?\d+)?)/gi;
export const DOI = /10\.\d{4,9}\/[\w.()/:;-]+/g;

const NUMBER = new RegExp(String.raw`${NUMBER_START}\d+(?:\.\d+)?(?:e[+-]?\d+)?`, 'gi');
/** 10⁶ is not 106. */
const BEFORE_EXPONENT = /(?<=\d)(?=[⁺⁻⁰¹²³⁴-⁹])/g;
const GROUPED_NUMBER = /(?<![\d,.])\d{1,3}(?:,\d{3})+(?:\.\d+)?(?!\d)/g;
const COMPARATORS: Record<string, PValueConstraint['comparator']> = {
  '<': '<',
  '<=': '<=',
  '≤': '<=',
  '>': '>',
  '>=': '>=',
  '≥': '>=',
};

export function canonicalNumber(written: string): string {
  const value = Number(written.replaceAll(',', '').replaceAll('−', '-'));
  return Number.isFinite(value) ? String(value) : written.toLowerCase();
}

/** The digits shown after the point. */
export function decimalsOf(written: string): number {
  return /\.(\d+)/.exec(written)?.[1]?.length ?? 0;
}

/** Whether a value is the one shown with so many digits after the point; fewer than none are zeros before it. */
export function roundsTo(value: number, shown: number, decimals: number): boolean {
  return Math.abs(value - shown) <= 0.5 * 10 ** -decimals * (1 + 1e-9);
}

export function numericTokens(text: string): string[] {
  return distinct(writtenNumbers(text).map(canonicalNumber));
}

/** "1,250" counts as 1, 250 and 1250: only the reader knows whether it is a table row or one number. */
export function writtenNumbers(text: string): string[] {
  const plain = text.replace(BEFORE_EXPONENT, '^').normalize('NFKC');
  return distinct([...(plain.match(NUMBER) ?? []), ...(text.match(GROUPED_NUMBER) ?? [])]);
}

/** For a text that is too long, or too rarely needed, to be analysed whole. */
export function mentionsNumber(text: string, canonical: string): boolean {
  const digits = canonical.replace(/[.+]/g, '\\$&');
  const trailingZeros = canonical.includes('.') ? '0*' : '(?:\\.0+)?';
  return new RegExp(`(?<![a-z\\d.])${digits}${trailingZeros}(?!\\.?\\d)`, 'i').test(text);
}

export function pValueConstraints(text: string): PValueConstraint[] {
  const written = [...text.normalize('NFKC').matchAll(P_VALUE)].map(
    ([, comparator = '', value = '']): PValueConstraint => ({
      metric: 'p',
      comparator: COMPARATORS[comparator] ?? '=',
      value: Number(canonicalNumber(value)),
      decimals: decimalsOf(value),
    }),
  );
  // Above 1 it is no probability: in this field "P = 30" is phosphorus.
  return distinctConstraints(written.filter(({ value }) => value <= 1));
}

export function distinctConstraints(constraints: PValueConstraint[]): PValueConstraint[] {
  return [...new Map(constraints.map((each) => [`${each.comparator}${each.value}`, each])).values()];
}

export function pConstraintEntails(evidence: PValueConstraint, claim: PValueConstraint): boolean {
  const scale = Math.max(1, Math.abs(evidence.value), Math.abs(claim.value));
  const isEqual = Math.abs(evidence.value - claim.value) <= Number.EPSILON * scale;
  if (claim.comparator === '=') return evidence.comparator === '=' && isEqual;
  const side = claim.comparator.charAt(0);
  if (evidence.comparator !== '=' && !evidence.comparator.startsWith(side)) return false;
  if (isEqual) return claim.comparator.endsWith('=') || !evidence.comparator.endsWith('=');
  return side === '<' ? evidence.value < claim.value : evidence.value > claim.value;
}

/** "p = 0.02" for 0.0202, also where a table prints 0.0000 for less. */
export function pConstraintSupports(evidence: PValueConstraint, claim: PValueConstraint): boolean {
  if (pConstraintEntails(evidence, claim)) return true;
  const areExact = claim.comparator === '=' && evidence.comparator === '=';
  return areExact && claim.decimals > 0 && roundsTo(evidence.value, claim.value, claim.decimals);
}

export function identifierTokens(text: string): string[] {
  return distinct((text.match(DOI) ?? []).map((doi) => doi.replace(/(?<![).;])[).;]+$/, '').toLowerCase()));
}

// A piece of evidence, reduced to what a sentence of the answer can be compared with.

import { distinct } from '../../../contracts/values.ts';
import type { SlicedWork } from '../sliced-work.ts';
import { wordedFactors } from './claim-figures.ts';
import {
  clauseSubject,
  type ProfiledClause,
  profiledClauses,
  RELATION_DIMENSIONS,
  type RelationDimension,
  type RelationProfile,
  type RelationValue,
  relationProfile,
  withPlainDirections,
} from './relation-profile.ts';
import { BILINGUAL_SCIENTIFIC_CONCEPTS, type Concept } from './scientific-concepts.ts';
import { isChineseText, MAX_SEMANTIC_TERMS, semanticTerms } from './semantic-terms.ts';
import {
  canonicalNumber,
  distinctConstraints,
  identifierTokens,
  numericTokens,
  type PValueConstraint,
  pValueConstraints,
} from './text-figures.ts';

export interface Anchors {
  numbers: Set<string>;
  pConstraints: PValueConstraint[];
  identifiers: Set<string>;
  terms: Set<string>;
}

/** One finding of a segment that holds several. */
export interface EvidenceClause extends Anchors {
  value: RelationValue;
}

export interface EvidenceSegment extends Anchors, RelationProfile {
  /** `scope` is what the model declared an analysis to be about: it names a topic and proves nothing. */
  origin: 'evidence' | 'scope';
  text: string;
  isChinese: boolean;
  /** Present for each dimension in which the segment's clauses differ. */
  clauses: Partial<Record<RelationDimension, EvidenceClause[]>>;
}

/** What a text says in figures. */
export interface StatedFigures {
  numbers: Set<string>;
  pConstraints: PValueConstraint[];
  /** Those of the numbers that correlate something or test it: no share of anything. */
  coefficients: Set<string>;
  /** Those that say how many times as much something is. */
  ratios: Set<string>;
  /** The area that a figure is given for, as "20 hectare". */
  areaRates: Set<string>;
  /** The two figures of each "from 9.8 to 11.3", and of each line that compares two means. */
  changes: [number, number][];
}

export interface EvidenceAnchors extends Anchors, StatedFigures {
  segments: EvidenceSegment[];
  /** Its means carry letters, and those that share one do not differ. */
  hasGroupLetters: boolean;
}

const MAX_EVIDENCE_SEGMENTS = 500;
const MIN_SEGMENT_LENGTH = 4;
/** A longer segment is data, not a sentence with clauses. */
const MAX_CLAUSED_LENGTH = 1_000;
/** A treatment called N180 received 180. */
const TREATMENT_NAME = /(?<![a-z\d])[a-z]{1,3}(\d{2,4})(?![a-z\d.])/gi;
/** "on 1 and 43 DF" tells 45 samples, and "df = 8" 9 or 10. */
const DEGREES_OF_FREEDOM = /(?:\bon (\d+) and )?(?<![\d.])(\d+) (?:DF\b|degrees of freedom)|\bdf = (\d+)(?![\d.])/gi;
const LEVEL = /(?:\balpha|α|显著性?水平)["']?\s*(?:[=:：为]\s*)?(0?\.\d+)/gi;
const COEFFICIENT =
  /(?<![a-z])(?:rho|tau|cor(?:relation)?|[ρrwtzf])(?:\([^)\n]{0,40}\))?["']?\s*(?:[=:：]\s*)?(-?0?\.\d+)/gi;
const RATIO = /(?<![\d.])(\d+(?:\.\d+)?)(?=\s*(?:times\b|倍|-?fold\b))|(?<=\bratio[^\d\n]{0,16})(\d+\.\d+)/gi;
/** "2018: 1284.6, 2025: 1037.2" */
const TWO_YEARS =
  /(?<![\d.])(?:19|20)\d\d(?!\d)[^\d\n]{0,12}(\d+(?:\.\d+)?)(?![.\d])[^\d]{0,24}(?<![\d.])(?:19|20)\d\d(?!\d)[^\d\n]{0,12}(\d+(?:\.\d+)?)/g;
/** "2.9 vs 2.4 t" */
const VERSUS =
  /(?<![\d.])(\d+(?:\.\d+)?)[^\d。；;\n]{0,12}?(?:\bvs\.?|\bversus|\bcompared (?:with|to)|\bagainst)[^\d。；;\n]{0,12}?(\d+(?:\.\d+)?)/gi;
/** A line like "mean A 56.9 B 52.9", no sentence and no test. */
const TWO_MEANS = /^(?!.*\bp\b)[^.\n]*?(?<![\d.])(\d+\.\d+)(?![.\d])[^.\n]*?(?<![\d.])(\d+\.\d+)(?![.\d])[^.\n]*$/gim;
/** "20 t/ha" or "每公顷施用 20 t": the area stands after the figure or before it. */
const AREA_RATE =
  /(?<![\d.])(\d+(?:\.\d+)?) ?[a-z\u4e00-\u9fff]{0,4} ?(?:\/|·|per | )(ha|hm|hectare|公顷|亩)|每(公顷|亩)[^\d，。；;\n]{0,8}(\d+(?:\.\d+)?)/gi;
const CHANGE =
  /(?:\bfrom|[由从])[^\d。；;\n]{0,12}(\d+(?:\.\d+)?)[^\d。；;\n]{0,24}?(?:\bto|[至到])[^\d。；;\n]{0,6}(\d+(?:\.\d+)?)/gi;
const CHANGES = [CHANGE, VERSUS, TWO_YEARS, TWO_MEANS];
const GROUP_LETTERS = /\d[\s,|"']+[a-f]{1,3}["'|]?\s*$/gm;
const SEGMENT_BREAK = /(?<=[。！？!?；;])|(?<=\.)\s|[\r\n]/;

export function evidenceAnchors(
  text: string,
  origin: EvidenceSegment['origin'] = 'evidence',
): SlicedWork<EvidenceAnchors> {
  return analysed(text, segmentTexts(text).slice(0, MAX_EVIDENCE_SEGMENTS), origin);
}

/** A paper states its results late, so beyond the usual limit the segments that state a relation are kept too. */
export function* documentAnchors(text: string): SlicedWork<EvidenceAnchors> {
  const texts = segmentTexts(text);
  const late: string[] = [];
  for (const each of texts.slice(MAX_EVIDENCE_SEGMENTS)) {
    if (/\p{L}/u.test(each) && statesRelation(each)) late.push(each);
    if (late.length === MAX_EVIDENCE_SEGMENTS) break;
    yield;
  }
  return yield* analysed(text, [...texts.slice(0, MAX_EVIDENCE_SEGMENTS), ...late], 'evidence');
}

export function mergeEvidenceAnchors(target: EvidenceAnchors, source: EvidenceAnchors): void {
  for (const number of source.numbers) target.numbers.add(number);
  for (const identifier of source.identifiers) target.identifiers.add(identifier);
  for (const coefficient of source.coefficients) target.coefficients.add(coefficient);
  for (const ratio of source.ratios) target.ratios.add(ratio);
  for (const rate of source.areaRates) target.areaRates.add(rate);
  target.changes.push(...source.changes);
  target.hasGroupLetters ||= source.hasGroupLetters;
  target.pConstraints = distinctConstraints([...target.pConstraints, ...source.pConstraints]);
  mergeTopic(target, source);
}

/** Terms and segments only. */
export function mergeTopic(target: EvidenceAnchors, source: EvidenceAnchors): void {
  for (const term of source.terms) if (target.terms.size < MAX_SEMANTIC_TERMS) target.terms.add(term);
  target.segments = [...target.segments, ...source.segments].slice(0, MAX_EVIDENCE_SEGMENTS);
}

function segmentTexts(text: string): string[] {
  return text
    .split(SEGMENT_BREAK)
    .map((segment) => segment.trim())
    .filter((segment) => segment.length >= MIN_SEGMENT_LENGTH);
}

function statesRelation(text: string): boolean {
  return Object.values(relationProfile(withPlainDirections(text))).some((value) => value !== 'unknown');
}

function* analysed(text: string, texts: string[], origin: EvidenceSegment['origin']): SlicedWork<EvidenceAnchors> {
  yield;
  const whole = { identifiers: new Set(identifierTokens(text)), terms: semanticTerms(text) };
  const concepts = BILINGUAL_SCIENTIFIC_CONCEPTS.filter(({ tag }) => whole.terms.has(tag));
  const segments: EvidenceSegment[] = [];
  for (const segment of texts) {
    yield;
    const plain = withPlainDirections(segment);
    segments.push({
      origin,
      text: segment,
      ...anchorsOf(segment, concepts),
      ...relationProfile(plain),
      isChinese: isChineseText(segment),
      clauses: differingClauses(plain, concepts),
    });
  }
  yield;
  return {
    ...whole,
    ...(yield* statedFigures(text)),
    segments,
    hasGroupLetters: (text.match(GROUP_LETTERS) ?? []).length > 1,
  };
}

export function* statedFigures(text: string): SlicedWork<StatedFigures> {
  const numbers = new Set([...numericTokens(text), ...capturedFigures(text, TREATMENT_NAME), ...sampleSizes(text)]);
  yield;
  const levels = [...text.matchAll(LEVEL)].flatMap(([, level]) => pValueConstraints(`p < ${level}`));
  const pConstraints = distinctConstraints([...pValueConstraints(text), ...levels]);
  yield;
  const coefficients = new Set(capturedFigures(text, COEFFICIENT));
  const ratios = new Set([...capturedFigures(text, RATIO), ...wordedFactors(text).map(({ factor }) => `${factor}`)]);
  yield;
  const areaRates = new Set([...text.matchAll(AREA_RATE)].map(readAreaRate));
  const changes: [number, number][] = [];
  for (const pattern of CHANGES) {
    yield;
    for (const [, from, to] of text.matchAll(pattern)) changes.push([Number(from), Number(to)]);
  }
  return { numbers, pConstraints, coefficients, ratios, areaRates, changes };
}

function sampleSizes(text: string): string[] {
  return [...text.matchAll(DEGREES_OF_FREEDOM)].flatMap(([, terms, rest, ofTest]) =>
    terms ? [`${Number(terms) + Number(rest) + 1}`] : [1, 2].map((more) => `${Number(rest ?? ofTest) + more}`),
  );
}

function readAreaRate([, figureBefore, areaAfter, areaBefore, figureAfter]: RegExpMatchArray): string {
  const area = (areaAfter ?? areaBefore) === '亩' ? 'mu' : 'hectare';
  return `${canonicalNumber(figureBefore ?? figureAfter ?? '')} ${area}`;
}

function capturedFigures(text: string, pattern: RegExp): string[] {
  return [...text.matchAll(pattern)].map(([, first, second]) => canonicalNumber(first ?? second ?? ''));
}

function anchorsOf(text: string, concepts: readonly Concept[]): Anchors {
  return {
    numbers: new Set(numericTokens(text)),
    pConstraints: pValueConstraints(text),
    identifiers: new Set(identifierTokens(text)),
    terms: semanticTerms(text, concepts),
  };
}

function differingClauses(segment: string, concepts: readonly Concept[]): EvidenceSegment['clauses'] {
  const found: EvidenceSegment['clauses'] = {};
  if (segment.length > MAX_CLAUSED_LENGTH) return found;
  const clauses = profiledClauses(segment);
  for (const dimension of RELATION_DIMENSIONS) {
    const values = distinct(clauses.map((clause) => clause[dimension])).filter((value) => value !== 'unknown');
    if (values.length > 1) found[dimension] = findingsOf(clauses, dimension, concepts);
  }
  return found;
}

/**
 * In "biochar raised yield and SOC but lowered pH" each finding also covers the first clause's subject, and the clauses
 * beside it that state nothing.
 */
function findingsOf(clauses: ProfiledClause[], dimension: RelationDimension, concepts: readonly Concept[]) {
  const stating = clauses.filter((clause) => clause[dimension] !== 'unknown');
  const positions = stating.map((clause) => clauses.indexOf(clause));
  const subjectTerms = semanticTerms(clauseSubject(stating[0]?.text ?? ''), concepts);
  return stating.map((clause, index): EvidenceClause => {
    const covered = clauses.slice((positions[index - 1] ?? -1) + 1, positions[index + 1]);
    const own = anchorsOf(covered.map(({ text }) => text).join(' , '), concepts);
    return {
      ...own,
      terms: new Set([...own.terms, ...subjectTerms]),
      value: clause[dimension],
    };
  });
}

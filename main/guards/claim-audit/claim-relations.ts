// What the evidence says for and against a claim about cause, significance or direction.

import { distinct } from '../../../contracts/values.ts';
import { type Claim, type ClaimAnchors, claimAnchors } from './claims.ts';
import { areReversedIn, readComparisons } from './comparisons.ts';
import type { Anchors, EvidenceAnchors, EvidenceSegment } from './evidence-anchors.ts';
import {
  ASSUMPTION_TEST,
  profiledClauses,
  RELATION_DIMENSIONS,
  type RelationDimension,
  type RelationValue,
  relationProfile,
  significanceOfValues,
  withPlainDirections,
} from './relation-profile.ts';
import { pConstraintSupports } from './text-figures.ts';

/** A source that is about the claim, with those of its segments that are. */
export interface MatchedSource {
  label: string;
  segments: EvidenceSegment[];
  /** How the source writes the claim's figures, by their canonical texts. */
  wordings: Map<string, string[]>;
  significances: PrintedSignificances;
}

/** What a run says about significance anywhere, since its lines seldom name what they are about. */
export interface PrintedSignificances {
  all: RelationValue[];
  /** Of the lines that name no treatment and no measure. */
  unnamed: RelationValue[];
}

export interface RelationCheck {
  conflicts: { label: string; text: string }[];
  /** The names of the dimensions in which nothing says what the claim says. */
  missing: string[];
}

/** One thing that a claim says in one dimension. */
interface Assertion {
  dimension: RelationDimension;
  value: RelationValue;
  /** The clause that says it. */
  clause: ClaimAnchors;
}

interface Statement {
  source: MatchedSource;
  segment: EvidenceSegment;
  value: RelationValue;
  anchors: Anchors;
}

const DIMENSION_LABELS: Record<RelationDimension, string> = {
  causal: '因果极性',
  significance: '显著性结论',
  direction: '效应方向',
};

/** A finding about one of these says nothing against a sentence that isn't. */
const NARROW_SUBJECTS = [ASSUMPTION_TEST, /二次项|平方项|quadratic|I\([^)]*\^2\)/i, /互作|交互|interaction|\w:\w/i];
const YEAR = /(?<!\d)(?:19|20)\d{2}(?!\d)/g;
/** This much of what a clause is about makes another text speak of the same treatment and the same measure. */
const SAME_SUBJECT_SHARE = 0.6;
const MIN_SAME_TERMS = 3;

export function relationAssessment(claim: Claim, sources: MatchedSource[]): RelationCheck {
  const check: RelationCheck = { conflicts: [], missing: [] };
  const comparisons = readComparisons(claim.prose);
  for (const { label, segments } of sources) {
    const texts = segments.map(({ text }) => text);
    if (areReversedIn(comparisons, texts))
      check.conflicts.push({ label, text: `${label}中匹配片段的高低比较与声明相反` });
  }
  for (const assertion of assertionsOf(claim)) {
    const { dimension, value } = assertion;
    const statements = statementsOf(sources, dimension);
    const name = DIMENSION_LABELS[dimension];
    const addConflict = (label: string) =>
      check.conflicts.push({ label, text: `${label}中匹配片段的${name}与声明相反` });
    opposingLabels(claim, assertion, statements).forEach(addConflict);
    const runs = dimension === 'significance' ? sources : [];
    const isSaid =
      statements.some((statement) => relationAgrees(value, statement.value)) ||
      runs.some(({ significances }) => significances.all.includes(value));
    if (isSaid) continue;
    check.missing.push(name);
    // A run that only finds the opposite speaks against the claim, whatever doses both of them name.
    for (const { label, significances } of runs)
      if (significances.unnamed.some((found) => relationOpposes(value, found))) addConflict(label);
  }
  return check;
}

export function printedSignificances({ segments, hasGroupLetters }: EvidenceAnchors): PrintedSignificances {
  if (hasGroupLetters) return { all: ['significant', 'not-significant'], unnamed: [] };
  const lines = segments.filter(({ origin, text }) => origin === 'evidence' && !ASSUMPTION_TEST.test(text));
  return {
    all: distinct(lines.flatMap(statedSignificances)),
    unnamed: distinct(lines.filter((line) => !namesSubject(line)).flatMap(statedSignificances)),
  };
}

/** A row with several p-values may say both. */
function statedSignificances({ significance, pConstraints }: EvidenceSegment): RelationValue[] {
  return significance === 'unknown' ? pConstraints.map((each) => significanceOfValues([each])) : [significance];
}

function namesSubject({ isChinese, terms }: EvidenceSegment): boolean {
  return isChinese || [...terms].some((term) => term.startsWith('concept:'));
}

/** How many of a clause's figures a part of a source holds. */
export function sharedFigures(
  { figures, pConstraints }: Pick<ClaimAnchors, 'figures' | 'pConstraints'>,
  part: Anchors,
  wordings: MatchedSource['wordings'],
): number {
  let shared = 0;
  for (const { canonical } of figures) {
    const held = wordings.get(canonical) ?? [];
    if (held.some((wording) => part.numbers.has(wording))) shared++;
  }
  for (const own of pConstraints) if (part.pConstraints.some((held) => pConstraintSupports(held, own))) shared++;
  return shared;
}

function sharedTerms(terms: Set<string>, evidenceTerms: Set<string>): number {
  let shared = 0;
  for (const term of terms) if (evidenceTerms.has(term)) shared++;
  return shared;
}

function assertionsOf(claim: Claim): Assertion[] {
  const prose = withPlainDirections(claim.prose);
  const whole = relationProfile(prose);
  const clauses = profiledClauses(prose);
  return RELATION_DIMENSIONS.flatMap((dimension): Assertion[] => {
    const stating = clauses.filter((clause) => clause[dimension] !== 'unknown');
    if (distinct(stating.map((clause) => clause[dimension])).length > 1)
      return stating.map((clause) => ({
        dimension,
        value: clause[dimension],
        clause: claimAnchors(clause.text),
      }));
    if (whole[dimension] === 'unknown') return [];
    const clause = claimAnchors(stating.map(({ text }) => text).join(' , '));
    return [{ dimension, value: whole[dimension], clause }];
  });
}

function statementsOf(sources: MatchedSource[], dimension: RelationDimension): Statement[] {
  const statements: Statement[] = [];
  for (const source of sources) {
    for (const segment of source.segments) {
      const clauses = segment.clauses[dimension];
      if (!clauses) statements.push({ source, segment, value: segment[dimension], anchors: segment });
      else for (const clause of clauses) statements.push({ source, segment, value: clause.value, anchors: clause });
    }
  }
  return statements;
}

/**
 * A page reports many effects, so only the statements closest to the claim can oppose it, and only when none that is as
 * close agrees.
 */
function opposingLabels(claim: Claim, assertion: Assertion, statements: Statement[]): string[] {
  const { clause, value } = assertion;
  if (!statements.some((statement) => relationOpposes(value, statement.value))) return [];
  const findings = { ...clause, figures: clause.figures.filter(({ kind }) => kind !== 'samples') };
  const clauseFigures = ({ anchors, source }: Statement) => sharedFigures(findings, anchors, source.wordings);
  const clauseTerms = ({ anchors }: Statement) => sharedTerms(clause.topicTerms, anchors.terms);
  const closest = [clauseFigures, clauseTerms].reduce(highest, statements);
  if (closest.some((statement) => relationAgrees(value, statement.value))) return [];
  const opposing = closest.filter(
    (statement) =>
      relationOpposes(value, statement.value) &&
      !isNarrower(statement.segment.text, claim.prose) &&
      (clauseFigures(statement) > 0 || isSameSubject(claim, clause, statement)),
  );
  return distinct(opposing.map(({ source }) => source.label));
}

function isNarrower(finding: string, prose: string): boolean {
  if (NARROW_SUBJECTS.some((words) => words.test(finding) && !words.test(prose))) return true;
  const years = new Set(prose.match(YEAR));
  const foundYears: string[] = finding.match(YEAR) ?? [];
  return years.size > 0 && foundYears.length > 0 && !foundYears.some((year) => years.has(year));
}

/** Across languages only concepts can meet. */
function isSameSubject({ isChinese }: Claim, { topicTerms }: ClaimAnchors, { segment, anchors }: Statement): boolean {
  const terms = [...topicTerms];
  if (segment.isChinese !== isChinese) {
    const concepts = terms.filter((term) => term.startsWith('concept:'));
    return concepts.length > 1 && concepts.every((concept) => anchors.terms.has(concept));
  }
  const shared = terms.filter((term) => anchors.terms.has(term)).length;
  return shared >= MIN_SAME_TERMS && shared >= SAME_SUBJECT_SHARE * terms.length;
}

function highest(statements: Statement[], measure: (statement: Statement) => number): Statement[] {
  if (statements.length < 2) return statements;
  const scores = statements.map(measure);
  const best = scores.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);
  return statements.filter((_, index) => scores[index] === best);
}

/** A clause that is still `mixed` ("减少施氮提高了利用率") holds both directions. */
function relationAgrees(claimed: RelationValue, found: RelationValue): boolean {
  if (found === 'mixed') return claimed !== 'null';
  return claimed === found || (claimed === 'mixed' && (found === 'increase' || found === 'decrease'));
}

function relationOpposes(claimed: RelationValue, found: RelationValue): boolean {
  return found !== 'unknown' && !relationAgrees(claimed, found);
}

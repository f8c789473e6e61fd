// Whether the evidence says the same as a claim about cause, significance and direction.

import { distinct } from '../../contracts/values.ts';
import { type Claim, type ClaimAnchors, claimAnchors } from './claims.ts';
import type { Anchors, EvidenceSegment } from './evidence-anchors.ts';
import {
  profiledClauses,
  RELATION_DIMENSIONS,
  type RelationDimension,
  type RelationValue,
  relationProfile,
} from './relation-profile.ts';
import { pConstraintEntails } from './text-figures.ts';

/** A source that is about the claim, with those of its segments that are. */
export interface MatchedSource {
  label: string;
  segments: EvidenceSegment[];
}

export interface RelationCheck {
  conflicts: { label: string; text: string }[];
  /** The names of the dimensions in which no segment says what the claim says. */
  missing: string[];
}

/** One thing that a claim says in one dimension. */
interface Assertion {
  value: RelationValue;
  /** The clause that says it. */
  clause: ClaimAnchors;
  /** The claim says something else in another clause. */
  isOneOfSeveral: boolean;
}

/**
 * Evidence comes down to one of these per segment or per clause. `anchors` belong to the same unit
 * as `value`, so closeness to the claim is measured on the very text that makes the statement.
 */
interface Statement {
  label: string;
  value: RelationValue;
  anchors: Anchors & { borrowedTerms?: Set<string> };
}

/**
 * These names go into the conflict texts and into `missing`.
 */
const DIMENSION_LABELS: Record<RelationDimension, string> = {
  causal: '因果极性',
  significance: '显著性结论',
  direction: '效应方向',
};

/**
 * Conflicts and gaps are judged separately. Only the closest statements can conflict, but
 * agreement anywhere in the sources keeps a dimension out of `missing`, so a claim can have a
 * conflict and no gap. Without sources both lists stay empty: nothing is called missing when there
 * was nothing to compare with.
 */
export function relationAssessment(claim: Claim, sources: MatchedSource[]): RelationCheck {
  const check: RelationCheck = { conflicts: [], missing: [] };
  if (sources.length === 0) return check;
  // A claim that says two things in one dimension passes here once per clause, so `missing` may
  // name that dimension more than once.
  for (const [dimension, assertion] of assertionsOf(claim)) {
    const statements = statementsOf(sources, dimension);
    const name = DIMENSION_LABELS[dimension];
    const opposing = opposingLabels(claim, assertion, statements);
    check.conflicts.push(...opposing.map((label) => ({ label, text: `${label}中匹配片段的${name}与声明相反` })));
    if (!statements.some(({ value }) => relationAgrees(assertion.value, value))) check.missing.push(name);
  }
  return check;
}

/**
 * Plain numbers must be equal as canonical texts, while a p-value counts when the evidence entails
 * it. A claim with 12.5 and p < 0.05 shares 2 figures with evidence that holds 12.5, 30 and p =
 * 0.01.
 */
export function sharedFigures(claim: ClaimAnchors, evidence: Anchors): number {
  let shared = 0;
  for (const { canonical } of claim.numbers) if (evidence.numbers.has(canonical)) shared++;
  for (const own of claim.pConstraints)
    if (evidence.pConstraints.some((held) => pConstraintEntails(held, own))) shared++;
  return shared;
}

/**
 * An absent set counts as no shared term, so statements without `borrowedTerms` tie with those
 * whose borrowed terms the claim does not use.
 */
function sharedTerms(terms: Set<string>, evidenceTerms: Set<string> | undefined): number {
  let shared = 0;
  for (const term of terms) if (evidenceTerms?.has(term)) shared++;
  return shared;
}

/**
 * Clauses that disagree become one assertion each, so that "A rose, B fell" is checked as two
 * claims. Otherwise the profile of the whole prose gives the value, and the clauses that state
 * something only supply the anchors.
 */
function assertionsOf(claim: Claim): [RelationDimension, Assertion][] {
  const whole = relationProfile(claim.prose);
  const clauses = profiledClauses(claim.prose);
  return RELATION_DIMENSIONS.flatMap((dimension): [RelationDimension, Assertion][] => {
    // A clause that says nothing in this dimension must not count as a second value, or it would
    // split the claim.
    const stating = clauses.filter((clause) => clause[dimension] !== 'unknown');
    if (distinct(stating.map((clause) => clause[dimension])).length > 1)
      return stating.map((clause) => [
        dimension,
        { value: clause[dimension], clause: claimAnchors(clause.text), isOneOfSeveral: true },
      ]);
    // Neither path yields an assertion of `unknown`. The comparison below relies on this, since a
    // source's `unknown` would otherwise agree with it.
    if (whole[dimension] === 'unknown') return [];
    const clause = claimAnchors(stating.map(({ text }) => text).join(' , '));
    return [[dimension, { value: whole[dimension], clause, isOneOfSeveral: false }]];
  });
}

/**
 * A segment with a clause list for the dimension is represented by those clauses alone; its own
 * value is used only where there is no list. An empty list therefore adds no statement.
 */
function statementsOf(sources: MatchedSource[], dimension: RelationDimension): Statement[] {
  const statements: Statement[] = [];
  for (const { label, segments } of sources) {
    for (const segment of segments) {
      const clauses = segment.clauses[dimension];
      if (!clauses) statements.push({ label, value: segment[dimension], anchors: segment });
      else for (const clause of clauses) statements.push({ label, value: clause.value, anchors: clause });
    }
  }
  return statements;
}

/**
 * A page reports many effects, so only the statements closest to the claim can oppose it, and only when none that is as
 * close agrees.
 */
function opposingLabels(claim: Claim, assertion: Assertion, statements: Statement[]): string[] {
  const { clause, value, isOneOfSeveral } = assertion;
  // For a claim with a single assertion this is 0 for each statement, so the measure ties and
  // leaves the choice to the next one.
  const clauseTerms = ({ anchors }: Statement) => (isOneOfSeveral ? sharedTerms(clause.topicTerms, anchors.terms) : 0);
  const clauseFigures = ({ anchors }: Statement) => sharedFigures(clause, anchors);
  // The order is a ranking: each measure only separates statements that tied on those before it.
  // One figure shared with the clause outweighs many topic terms shared with the claim. The last
  // measure is negative, so that among equals the statement with the fewest matching borrowed
  // terms stays.
  const measures: ((statement: Statement) => number)[] = [
    clauseFigures,
    clauseTerms,
    ({ anchors }) => sharedFigures(claim, anchors),
    ({ anchors }) => sharedTerms(claim.topicTerms, anchors.terms),
    ({ anchors }) => -sharedTerms(claim.topicTerms, anchors.borrowedTerms),
  ];
  if (!statements.some((statement) => relationOpposes(value, statement.value))) return [];
  // When the claim makes several assertions, a statement must share a figure or topic term with
  // this very clause. Otherwise evidence on one effect could contradict what the claim says about
  // another.
  const closest = measures
    .reduce(highest, statements)
    .filter((statement) => !isOneOfSeveral || clauseFigures(statement) + clauseTerms(statement) > 0);
  // One agreeing statement among the equally close ones is enough to drop all opposition.
  if (closest.some((statement) => relationAgrees(value, statement.value))) return [];
  // Sources of one kind may carry the same label, so two opposing pages give one conflict.
  return distinct(closest.filter((statement) => relationOpposes(value, statement.value)).map(({ label }) => label));
}

/**
 * Ties all stay, so the result is empty only when the input is.
 */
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

/**
 * Opposition is wider than the reverse direction: a claimed `increase` is opposed by `null` as
 * well as by `decrease`. Evidence that says nothing opposes nothing.
 */
function relationOpposes(claimed: RelationValue, found: RelationValue): boolean {
  return found !== 'unknown' && !relationAgrees(claimed, found);
}

// Which of an attempt's evidence is about a claim, and which of the claim's figures it holds.

import { distinct } from '../../../contracts/values.ts';
import type { SlicedWork } from '../sliced-work.ts';
import type { AuditedEvidence, EvidenceSource } from './audited-evidence.ts';
import type { ScientificClaimEvidenceLedger } from './claim-evidence-ledger.ts';
import { type ClaimFigure, claimFigures } from './claim-figures.ts';
import { type MatchedSource, type RelationCheck, relationAssessment, sharedFigures } from './claim-relations.ts';
import type { Claim } from './claims.ts';
import { borrowsPValue } from './compared-pairs.ts';
import { type ColumnSums, columnSums, groupMeans } from './data-tables.ts';
import type { Anchors, EvidenceAnchors, EvidenceSegment } from './evidence-anchors.ts';
import {
  followsFrom,
  type HeldFigures,
  indexFigures,
  indexNumbers,
  inputsAmong,
  isConverted,
  isMultiplied,
  statedAs,
} from './figure-support.ts';
import { comparedValues } from './printed-columns.ts';
import { mentionsNumber, pConstraintSupports } from './text-figures.ts';

export const EVIDENCE_LABELS = { run: '统计运行', tool: '文件或工具结果', page: '已读原页' } as const;

/** Some of the figures of a claim. */
type ClaimParts = Pick<Claim, 'figures' | 'pConstraints'>;

/** Those that one piece of evidence holds. */
interface Holding extends ClaimParts {
  source: EvidenceSource;
}

export interface ClaimSupport extends RelationCheck {
  /** One of the addresses that the claim cites, or that its paragraph cites, was read. */
  hasReadCitation: boolean;
  /** What it cites is about the claim. */
  anchorMatched: boolean;
  /** The labels of the kinds of evidence that are about the claim. */
  matchedLabels: string[];
  /** What neither the evidence nor the user gives. */
  open: ClaimParts;
  /** Its p-value was printed for two other treatments than it compares. */
  borrowsPValue: boolean;
  /** Some figure of the claim stands in the evidence. */
  holdsFigure: boolean;
  /** The evidence that is about the claim. */
  sources: EvidenceSource[];
  /** Whether what the claim cites, a run or a tool holds a number. */
  sourcesHold(canonical: string): boolean;
}

const MIN_SHARED_TERMS = 2;
const MAX_QUOTED_LENGTH = 300;
/** A total of somebody's publications, which no search of this run has counted. */
const STATED_PUBLICATIONS = /发表|共发/;

/**
 * A claim that links its source is held against that source, the runs and the tools. One that links nothing may also use
 * each source that the answer cites, and one more page that has all that is still open. In everyday work any page will do.
 */
export function* claimSupport(
  claim: Claim,
  evidence: AuditedEvidence,
  userNumbers: Set<string>,
  isEveryday: boolean,
): SlicedWork<ClaimSupport> {
  const linked = evidence.pagesAt([...claim.citedUrls, ...claim.paragraphUrls]);
  const linkedPages = linked.filter((page) => matchesTopic(claim, page.anchors));
  const holdingOf = (source: EvidenceSource): Holding => ({
    source,
    ...partsHeld(claim, claim, source.figures, userNumbers, source.unanalysedTail),
  });
  const holdings = [...evidence.runs, ...evidence.tools, ...linkedPages].map(holdingOf);
  holdings.push(...evidence.pagesAt(claim.answerUrls).map(holdingOf).filter(holdsSomething));

  let open = openParts(claim, evidence, userNumbers, holdings);
  if (claim.citedUrls.length === 0 && holdsSomething(open)) {
    const holdsAny = (figures: HeldFigures) => holdsSomething(partsHeld(open, claim, figures, userNumbers));
    const pages = (yield* evidence.pagesWhere(holdsAny)).map(holdingOf);
    holdings.push(
      ...(isEveryday
        ? pages
        : pages.filter((page) => holdsAll(page, open) && matchesTopic(claim, page.source.anchors)).slice(0, 1)),
    );
    open = openParts(claim, evidence, userNumbers, holdings);
  }

  // "原来是 −0.78，现在是 −0.76。" A p-value must always come from what this run has seen.
  if (claim.citedUrls.length === 0 && evidence.earlierFigures && open.figures.length > 0) {
    const told = partsHeld(open, claim, evidence.earlierFigures, userNumbers);
    open = { ...open, figures: open.figures.filter((figure) => !told.figures.includes(figure)) };
  }

  if (claim.citedUrls.length === 0 && open.figures.length > 0) {
    const tables = [...evidence.runs, ...evidence.tools].flatMap((source) => source.tables);
    const columns = comparedValues(claim, tables);
    open = { ...open, figures: open.figures.filter((figure) => !isResultOf(figure, columns)) };
  }

  if (claim.citedUrls.length === 0 && open.figures.length > 0) {
    const sources = [...evidence.runs, ...evidence.tools];
    const isSum = yield* sumsUp(claim, sources);
    const means = sources.flatMap((source) => source.data().flatMap(groupMeans));
    const compares = (figure: ClaimFigure) => means.some((group) => followsFrom(figure, group));
    open = { ...open, figures: open.figures.filter((figure) => !isSum(figure) && !compares(figure)) };
  }

  const about = holdings.filter((holding) => isAbout(claim, holding)).map(({ source }) => source);
  // An attached paper is the source behind its own DOI.
  const citesDocument = about.some(
    ({ kind, anchors }) => kind === 'tool' && claim.identifiers.some((doi) => anchors.identifiers.has(doi)),
  );
  // Everyday work is only kept from reversing a page that it cites.
  const speaking = isEveryday ? about.filter(({ kind }) => kind === 'page') : about;
  return {
    ...relationAssessment(
      claim,
      speaking.map((source) => matchedSource(claim, source)),
    ),
    borrowsPValue: borrowsPValue(
      claim,
      [...evidence.runs, ...evidence.tools].flatMap(({ anchors }) => anchors.segments),
    ),
    hasReadCitation: linked.length > 0,
    anchorMatched: linkedPages.length > 0 || citesDocument,
    matchedLabels: distinct(about.map(({ kind }) => EVIDENCE_LABELS[kind])),
    open,
    holdsFigure: holdings.some(holdsSomething),
    sources: about,
    sourcesHold: (canonical) =>
      about.some(({ kind, anchors }) => kind !== 'page' && anchors.numbers.has(canonical)) ||
      linkedPages.some(({ anchors }) => anchors.numbers.has(canonical)),
  };
}

/**
 * The line with figures that has most in common with a claim: what it quotes, what it is about, or a p-value. Nothing when
 * several lines have as much, or when it is too long to be quoted: its beginning may be about anything.
 */
export function* closestLine(claim: Claim, { sources }: ClaimSupport): SlicedWork<string> {
  let closest = new Set<string>();
  let most = 1;
  for (const { anchors, figures } of sources) {
    yield;
    const wordings = wordingsIn(claim, figures);
    for (const segment of anchors.segments) {
      if (segment.origin !== 'evidence' || !/\d/.test(segment.text)) continue;
      const quoted = sharedFigures(claim, segment, wordings);
      const shared = [...claim.terms].filter((term) => segment.terms.has(term)).length;
      const score = 2 * quoted + shared + (claim.is.statistical && segment.pConstraints.length > 0 ? 1 : 0);
      if (score > most) [closest, most] = [new Set(), score];
      if (score === most) closest.add(segment.text);
    }
  }
  const [line = '', ...others] = closest;
  return others.length === 0 && line.length <= MAX_QUOTED_LENGTH ? line : '';
}

/** Whether any evidence of the attempt holds a figure, whatever it is about. */
export function ledgerHoldsFigure(ledger: ScientificClaimEvidenceLedger, written: string): boolean {
  const pages = distinct(ledger.readPageAnchorsByUrl.values());
  const evidence = [...ledger.statisticalAnchors, ...ledger.toolEvidence, ...pages].map(indexFigures);
  const unanalysed = [
    ...ledger.toolEvidence.map(({ unanalysedTail }) => unanalysedTail),
    ...pages.flatMap(({ pendingTexts }) => pendingTexts),
  ];
  return claimFigures(written).some(
    (figure) =>
      evidence.some((held) => statedAs(figure, held).length > 0) ||
      unanalysed.some((text) => mentionsNumber(text, figure.canonical)),
  );
}

/** Those of some figures of a claim that a piece of evidence states, or that follow from what it states. */
function partsHeld(
  parts: ClaimParts,
  claim: Claim,
  held: HeldFigures,
  userNumbers: Set<string>,
  unanalysedTail = '',
): ClaimParts {
  let inputs: number[][] | undefined;
  const follows = (figure: ClaimFigure) => {
    inputs ??= claim.numbersBeside().map((group) => inputsAmong(group, held));
    return (
      isResultOf(figure, [...held.changes, ...inputs]) ||
      inputs.some((group) => isConverted(figure, group, claim.sentence.text)) ||
      isMultiplied(figure, held, userNumbers)
    );
  };
  return {
    figures: parts.figures.filter(
      (figure) =>
        statedAs(figure, held).length > 0 || mentionsNumber(unanalysedTail, figure.canonical) || follows(figure),
    ),
    pConstraints: parts.pConstraints.filter((own) =>
      held.pConstraints.some((found) => pConstraintSupports(found, own)),
    ),
  };
}

function isResultOf(figure: ClaimFigure, groups: readonly (readonly number[])[]): boolean {
  return !figure.isMean && groups.some((group) => followsFrom(figure, group));
}

/** Tells the figures that are totals, means or shares of the data which the claim is about. */
function* sumsUp(claim: Claim, sources: EvidenceSource[]): SlicedWork<(figure: ClaimFigure) => boolean> {
  const text = `${claim.sentence.tableHead ?? ''} ${claim.prose}`;
  const sums: ColumnSums[] = claim.dataBeside().map((table) => columnSums(table, text));
  for (const { data } of sources) {
    yield;
    for (const table of data()) sums.push(columnSums(table, text));
  }
  const totals = indexNumbers(sums.flatMap((each) => each.totals));
  const shares = indexNumbers(sums.flatMap((each) => each.shares));
  return (figure) => {
    if (figure.kind !== 'percentage') return statedAs(figure, totals).length > 0;
    // "高 29%" compares, and is no share of anything.
    if (figure.change) return statedAs({ ...figure, kind: 'other' }, totals).length > 0;
    return [totals, shares].some((held) => statedAs(figure, held).length > 0);
  };
}

/** What neither the evidence nor the user gives. */
function openParts(
  claim: Claim,
  { returnedRecords, givenFigures }: AuditedEvidence,
  userNumbers: Set<string>,
  holdings: Holding[],
): ClaimParts {
  const isCounted = ({ kind, value }: ClaimFigure) =>
    kind === 'records' && value <= returnedRecords && !STATED_PUBLICATIONS.test(claim.prose);
  const isGiven = (figure: ClaimFigure) =>
    userNumbers.has(figure.canonical) || (figure.isPremise && statedAs(figure, givenFigures).length > 0);
  return {
    figures: claim.figures.filter(
      (figure) => !isGiven(figure) && !isCounted(figure) && !holdings.some(({ figures }) => figures.includes(figure)),
    ),
    pConstraints: claim.pConstraints.filter(
      (own) => !userNumbers.has(`${own.value}`) && !holdings.some(({ pConstraints }) => pConstraints.includes(own)),
    ),
  };
}

function holdsSomething({ figures, pConstraints }: ClaimParts): boolean {
  return figures.length + pConstraints.length > 0;
}

function holdsAll(holding: ClaimParts, { figures, pConstraints }: ClaimParts): boolean {
  return (
    figures.every((figure) => holding.figures.includes(figure)) &&
    pConstraints.every((constraint) => holding.pConstraints.includes(constraint))
  );
}

/** A page is asked for only where it may speak. */
function isAbout(claim: Claim, { source, ...held }: Holding): boolean {
  const { kind, anchors } = source;
  if (kind === 'page' || matchesTopic(claim, anchors)) return true;
  // "两者差异不显著。" is said of the run that was just made, whatever language its output speaks.
  if (kind === 'run') return holdsSomething(held) || (claim.is.statistical && claim.citedUrls.length === 0);
  return holdsSomething(held) && holdsAll(held, claim);
}

function matchesTopic(claim: Claim, evidence: EvidenceAnchors): boolean {
  if (matchesTerms(claim, evidence, MIN_SHARED_TERMS)) return true;
  const isChineseSource = evidence.segments.filter(({ isChinese }) => isChinese).length * 2 > evidence.segments.length;
  return (
    matchesAcrossLanguages(claim, { ...evidence, isChinese: isChineseSource }) ||
    // The terms of a long text are cut; those of its segments are not.
    evidence.segments.some((each) => matchesTerms(claim, each, MIN_SHARED_TERMS) || matchesAcrossLanguages(claim, each))
  );
}

/** How a source writes the claim's figures, by their canonical texts. */
function wordingsIn({ figures }: Claim, held: HeldFigures): MatchedSource['wordings'] {
  return new Map(figures.map((figure) => [figure.canonical, statedAs(figure, held)]));
}

function matchedSource(claim: Claim, { kind, anchors, figures, significances }: EvidenceSource): MatchedSource {
  const wordings = wordingsIn(claim, figures);
  const minimumTerms = kind === 'page' ? MIN_SHARED_TERMS : 1;
  const isAboutClaim = (segment: EvidenceSegment) =>
    claim.identifiers.some((doi) => segment.identifiers.has(doi)) ||
    sharedFigures(claim, segment, wordings) > 0 ||
    matchesTerms(claim, segment, segment.isChinese === claim.isChinese ? minimumTerms : 1);
  const segments = anchors.segments.filter((segment) => segment.origin === 'evidence' && isAboutClaim(segment));
  return { label: EVIDENCE_LABELS[kind], segments, wordings, significances };
}

function matchesTerms({ terms }: Claim, evidence: Anchors, minimum: number): boolean {
  let lacking = Math.min(terms.size, minimum);
  for (const term of terms) if (evidence.terms.has(term) && --lacking === 0) return true;
  return false;
}

/** Two languages share few terms, so one number, Latin word or concept is enough. */
function matchesAcrossLanguages(claim: Claim, evidence: Anchors & { isChinese: boolean }): boolean {
  return (
    evidence.isChinese !== claim.isChinese &&
    (matchesTerms(claim, evidence, 1) || claim.figures.some(({ canonical }) => evidence.numbers.has(canonical)))
  );
}

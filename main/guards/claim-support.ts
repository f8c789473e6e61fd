// Which of an attempt's evidence is about a claim, and which of the claim's figures it holds.

import { distinct } from '../../contracts/values.ts';
import type { RetrievalCount, ScientificClaimEvidenceLedger, ToolEvidence } from './claim-evidence-ledger.ts';
import { type MatchedSource, type RelationCheck, relationAssessment, sharedFigures } from './claim-relations.ts';
import { type Claim, claimFigures } from './claims.ts';
import type { Anchors, EvidenceAnchors, EvidenceSegment } from './evidence-anchors.ts';
import { analysedPage } from './read-pages.ts';
import { mentionsNumber, type PValueConstraint, pConstraintEntails } from './text-figures.ts';

export const EVIDENCE_LABELS = { run: '统计运行', tool: '文件或工具结果', page: '已读原页' } as const;

export interface ClaimSupport extends RelationCheck {
  /** One of the addresses that the claim cites, or that its paragraph cites, was read. */
  hasReadCitation: boolean;
  /** What it cites is about the claim. */
  anchorMatched: boolean;
  /** The labels of the kinds of evidence that are about the claim. */
  matchedLabels: string[];
  supportedFigures: Set<string>;
  /** Whether the evidence that is about the claim holds a number. */
  sourcesHold(canonical: string): boolean;
}

const MIN_SHARED_TERMS = 2;
const SPEAKS_OF_THIS_RUN = /本轮|本次|当前|已核验|核验到|检出|归入|列出|返回|取得/;
/** The first that matches decides. */
const COUNT_CATEGORIES: [RetrievalCount['category'], RegExp][] = [
  ['theses', /学位论文|硕士论文|博士论文/],
  ['candidates', /候选|待核验/],
  ['formal-publications', /论文|文章|题录|文献|成果|记录/],
];

export function claimSupport(
  claim: Claim,
  ledger: ScientificClaimEvidenceLedger,
  userNumbers: Set<string>,
): ClaimSupport {
  const urls = [...claim.citedUrls, ...claim.paragraphUrls];
  const readPages = distinct(urls.flatMap((url) => ledger.readPageAnchorsByUrl.get(url) ?? [])).map(analysedPage);
  const pages = readPages.filter((page) => matchesTopic(claim, page));

  const figures = claimFigures(claim);
  const toolFigures = ledger.toolEvidence.map((evidence) => figuresInToolEvidence(claim, evidence));
  const tools = ledger.toolEvidence.filter(
    (evidence, index) =>
      (figures.length > 0 && toolFigures[index]?.length === figures.length) || matchesTopic(claim, evidence),
  );
  const given = new Set([
    ...figures.filter((figure) => userNumbers.has(figure) || retrievalCountSupportsClaim(claim, figure, ledger)),
    ...toolFigures.flat(),
    ...pages.flatMap((page) => figuresIn(claim, page)),
  ]);
  const runs = ledger.statisticalAnchors.filter((run) => runIsAbout(claim, run, given));

  const sources = [
    ...pages.map((page) => matchedSource(EVIDENCE_LABELS.page, claim, page, MIN_SHARED_TERMS)),
    ...runs.map((run) => matchedSource(EVIDENCE_LABELS.run, claim, run, 1)),
    ...tools.map((tool) => matchedSource(EVIDENCE_LABELS.tool, claim, tool, 1)),
  ];
  // An attached paper is the source behind its own DOI.
  const citesDocument = tools.some((tool) => claim.identifiers.some((doi) => tool.identifiers.has(doi)));
  return {
    ...relationAssessment(claim, sources),
    hasReadCitation: readPages.length > 0,
    anchorMatched: pages.length > 0 || citesDocument,
    matchedLabels: Object.values(EVIDENCE_LABELS).filter((label) => sources.some((source) => source.label === label)),
    supportedFigures: new Set([...given, ...runs.flatMap((run) => figuresIn(claim, run))]),
    sourcesHold: (canonical) => [...pages, ...runs, ...tools].some(({ numbers }) => numbers.has(canonical)),
  };
}

/** A p-value counts only where one of the evidence entails it, never as a plain number. */
export function figuresIn(claim: Claim, evidence: Anchors): string[] {
  return claimFigures({
    ...claim,
    numbers: claim.numbers.filter(({ canonical }) => evidence.numbers.has(canonical)),
    pConstraints: claim.pConstraints.filter((own) =>
      evidence.pConstraints.some((held) => pConstraintEntails(held, own)),
    ),
  });
}

/** Whether any evidence of the attempt holds a number, whatever it is about. */
export function ledgerHoldsNumber(ledger: ScientificClaimEvidenceLedger, canonical: string, decimals: number): boolean {
  const pages = distinct(ledger.readPageAnchorsByUrl.values());
  return (
    [...ledger.statisticalAnchors, ...pages].some(({ numbers }) => numbers.has(canonical)) ||
    ledger.toolEvidence.some((evidence) => toolHoldsNumber(evidence, canonical, decimals)) ||
    pages.some(({ pendingTexts }) => pendingTexts.some((text) => mentionsNumber(text, canonical)))
  );
}

function figuresInToolEvidence(claim: Claim, evidence: ToolEvidence): string[] {
  const numbers = claim.numbers.filter(({ canonical, decimals }) => toolHoldsNumber(evidence, canonical, decimals));
  const pConstraints = evidence.kind === 'file' ? [] : roundedPValues(claim, evidence);
  return distinct([...figuresIn(claim, evidence), ...claimFigures({ ...claim, numbers, pConstraints })]);
}

/** Those of the claim's exact p-values that are one of the evidence's with fewer digits. */
function roundedPValues(claim: Claim, evidence: Anchors): PValueConstraint[] {
  return claim.pConstraints.filter(({ comparator, value }) => {
    const decimals = /^0\.(\d+)$/.exec(`${value}`)?.[1]?.length;
    if (comparator !== '=' || decimals === undefined) return false;
    return evidence.pConstraints.some((held) => held.comparator === '=' && roundsTo(held.value, value, decimals));
  });
}

/** A program prints more digits than an answer repeats; a document is quoted as it stands. */
function toolHoldsNumber(evidence: ToolEvidence, canonical: string, decimals: number): boolean {
  if (evidence.numbers.has(canonical) || mentionsNumber(evidence.unanalysedTail, canonical)) return true;
  // A balance of -12.44 is reported as a deficit of 12.4.
  const shown = Number(canonical);
  return evidence.roundableValues.some((value) => roundsTo(shown < 0 ? value : Math.abs(value), shown, decimals));
}

function roundsTo(value: number, shown: number, decimals: number): boolean {
  return Math.abs(value - shown) <= 0.5 * 10 ** -decimals * (1 + 1e-9);
}

/** The figures that nothing else explains must all come from this one run. */
function runIsAbout(claim: Claim, run: EvidenceAnchors, given: Set<string>): boolean {
  const held = figuresIn(claim, run);
  if (!claimFigures(claim).every((figure) => given.has(figure) || held.includes(figure))) return false;
  const quotesItsPValue = claim.pConstraints.some(
    ({ comparator, value }) => comparator === '=' && held.includes(`${value}`),
  );
  return quotesItsPValue || matchesTopic(claim, run);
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

function matchedSource(
  label: string,
  claim: Claim,
  { segments }: EvidenceAnchors,
  minimumTerms: number,
): MatchedSource {
  return {
    label,
    segments: segments.filter((each) => each.origin === 'evidence' && segmentMatchesClaim(each, claim, minimumTerms)),
  };
}

function segmentMatchesClaim(segment: EvidenceSegment, claim: Claim, minimumTerms: number): boolean {
  return (
    claim.identifiers.some((doi) => segment.identifiers.has(doi)) ||
    sharedFigures(claim, segment) > 0 ||
    (segment.pConstraints.length > 0 && roundedPValues(claim, segment).length > 0) ||
    matchesTerms(claim, segment, segment.isChinese === claim.isChinese ? minimumTerms : 1)
  );
}

function matchesTerms({ terms }: Claim, evidence: Anchors, minimum: number): boolean {
  let lacking = Math.min(terms.size, minimum);
  for (const term of terms) if (evidence.terms.has(term) && --lacking === 0) return true;
  return false;
}

/** Two languages share few terms, so one number, Latin word or concept is enough. */
function matchesAcrossLanguages(claim: Claim, evidence: Anchors & { isChinese: boolean }): boolean {
  return (
    evidence.isChinese !== claim.isChinese && (matchesTerms(claim, evidence, 1) || sharedFigures(claim, evidence) > 0)
  );
}

function retrievalCountSupportsClaim({ prose }: Claim, figure: string, ledger: ScientificClaimEvidenceLedger): boolean {
  if (!SPEAKS_OF_THIS_RUN.test(prose) || !/^\d+$/.test(figure)) return false;
  const counted = new RegExp(`([^，。；、和\\d]{0,12})(?<!\\d)${figure}\\s*[篇条]\\s*([^，。；、和]{0,12})`);
  const [, before = '', after = ''] = counted.exec(prose) ?? [];
  const categoryOf = (label: string) => COUNT_CATEGORIES.find(([, words]) => words.test(label))?.[0];
  // What is counted may also stand first: "本轮检出文献 5 篇".
  const named = categoryOf(after) ?? categoryOf(before);
  return ledger.retrievalCounts.some(({ category, count }) => category === named && count === Number(figure));
}

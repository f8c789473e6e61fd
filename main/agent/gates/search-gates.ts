// Binds searches to the retrieval plan, so that nothing a page says can decide what leaves the machine.

import type { RetrievalPlan } from '../../../contracts/plans.ts';
import { refusals } from '../../../contracts/refusals.ts';
import { asList, asText, trimmedText } from '../../../contracts/values.ts';
import {
  materializeChallengeQuery,
  normalizeRetrievalQuery as normalizedPlannedQuery,
} from '../../guards/retrieval-falsification.ts';
import {
  nextUnrunPlannedQuery,
  plannedRetrievalQueryAllowed,
  resolvePlannedRetrievalQuery,
} from '../../guards/retrieval-plan-gate.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, rewriteArguments } from '../calls/call.ts';
import { confirmAfterContent } from './approval-gates.ts';

/**
 * Compares the arguments of a search with the attempt's retrieval plan and throws when they stray
 * from it. Calls that pass may be rewritten to the planned wording, so what runs is what was
 * planned. If the plan itself was made or changed after untrusted content had been read, following
 * it proves little, and the single search and the person lookup then also ask the user. The reach
 * query is not compared with a plan; what was read so far decides whether it needs a question.
 */
const BATCH_TOOL = 'research_search_batch';
const MIN_BATCH_QUERIES = 3;
/**
 * A target of 31 calls for the batch tool, 30 does not, and an unset target counts as 0.
 */
const MAX_TARGET_WITHOUT_BATCH = 30;
const CURRENT_DOCUMENT_PAGES = 3;

function plannedQueries(plan: RetrievalPlan, ...channels: string[]): string[] {
  return plan.queries.filter(({ channel }) => channels.includes(channel)).map(({ query }) => query);
}

/** The plan was made, or changed, after the model had read more than an empty listing. */
function isPlanDerivedFromContent({
  retrievalPlanContentRevision,
  firstContentfulUntrustedRevision,
}: Attempt): boolean {
  if (firstContentfulUntrustedRevision === undefined) return false;
  // If content first arrived at revision 2, a plan from revision 1 is independent of it, and one
  // from 2 or later is not. A plan without a known revision is treated as derived.
  return retrievalPlanContentRevision === undefined || retrievalPlanContentRevision >= firstContentfulUntrustedRevision;
}

export async function requirePlannedQuery(attempt: Attempt, call: Call): Promise<void> {
  const plan = attempt.retrievalPlan;
  if (!plan) throw new Error(refusals.retrievalPlanMissing(call.name));
  // This comes before the query is resolved, so a large plan is redirected even when the single
  // query is a planned one.
  if (call.name === 'research_search') redirectToBatch(attempt, plan);

  const query = resolveQuery(attempt, plan, call);
  if (query !== call.args.query) rewriteArguments(call, { query });
  const { fetchPages } = call.args;
  // A value of 5 is kept, while 2, a missing value or the string "5" becomes 3, because
  // Number.isInteger accepts no strings.
  const readsEnoughPages = Number.isInteger(fetchPages) && Number(fetchPages) >= CURRENT_DOCUMENT_PAGES;
  if (call.name === 'web_search' && attempt.intent.asksForCurrentDocument && !readsEnoughPages) {
    rewriteArguments(call, { fetchPages: CURRENT_DOCUMENT_PAGES });
  }

  // The question comes last, after both rewrites, so the user is shown the arguments that will
  // really be used.
  if (!isPlanDerivedFromContent(attempt)) return;
  await confirmAfterContent(attempt, call, {
    access: 'external',
    unconfirmable: refusals.derivedSearchUnconfirmable(query),
    rejected: refusals.derivedSearchRejected(query),
  });
}

function redirectToBatch({ intent, tools, recovery }: Attempt, plan: RetrievalPlan): void {
  const canBatch = tools.builtInNames.has(BATCH_TOOL) && !recovery.blockedToolNames.has(BATCH_TOOL);
  const queryCount = plannedQueries(plan, 'research').length;
  const isLarge = queryCount >= MIN_BATCH_QUERIES || (plan.targetCount ?? 0) > MAX_TARGET_WITHOUT_BATCH;
  // A run about an academic person keeps its single searches, however large the plan is.
  if (canBatch && isLarge && !intent.academicPersonSubject) {
    throw new Error(refusals.batchRequired(queryCount, plan.targetCount));
  }
}

/** Planning adds words to a counter-search that lacks them. A model that repeats its own wording has omitted nothing. */
function asPlanned({ queries, objective }: RetrievalPlan, supplied: string): string {
  // An exact match wins, so a query that is already planned is not completed a second time.
  if (queries.some(({ query }) => query === supplied)) return supplied;
  // The supplied words are completed with the purpose of each counter-query in turn and have to
  // equal that query exactly. Without a match they are returned unchanged, and the plan check that
  // follows decides.
  const completed = queries.find(
    ({ query, stance, purpose }) =>
      stance === 'challenge' && query === materializeChallengeQuery(supplied, purpose, objective),
  );
  return completed?.query ?? supplied;
}

function resolveQuery({ intent, retrievalEvidence: evidence }: Attempt, plan: RetrievalPlan, call: Call): string {
  const channel = call.name === 'research_search' ? 'research' : 'web';
  const tool = channel === 'research' ? 'research_search' : 'web_search';
  const requested = trimmedText(call.args.query);
  // A call without a query is not an error: it gets a planned one. A given query must resolve
  // against the plan, where anchors drawn from evidence are considered too.
  const planned = requested
    ? resolvePlannedRetrievalQuery(
        plan,
        tool,
        asPlanned(plan, requested),
        intent.academicPersonSubject,
        evidence.evidenceDerivedQueryAnchors,
      )
    : nextUnrunPlannedQuery(plan, tool, evidence.successfulQueryKeys);
  // Queries planned for either channel are offered along with those of this one.
  if (!planned) throw new Error(refusals.queryNotPlanned(requested, channel, plannedQueries(plan, channel, 'either')));
  return planned;
}

export function requirePlannedBatch({ retrievalPlan: plan, intent, retrievalEvidence }: Attempt, call: Call): void {
  if (!plan) throw new Error(refusals.batchPlanMissing());
  // Blank entries are dropped before the check for an empty batch, so a list of blanks is refused
  // like an empty one.
  const supplied = asList(call.args.queries)
    .map((query) => trimmedText(query))
    .filter(Boolean)
    .map((query) => asPlanned(plan, query));
  if (supplied.length === 0) throw new Error(refusals.batchEmpty());

  const anchors = retrievalEvidence.evidenceDerivedQueryAnchors;
  const unplanned = supplied.filter(
    (query) => !plannedRetrievalQueryAllowed(plan, 'research_search', query, intent.academicPersonSubject, anchors),
  );
  if (unplanned.length > 0) throw new Error(refusals.batchQueriesNotPlanned(unplanned));

  // Omissions are found by normalized key, so a mere difference in form is not reported as a
  // missing query. Only queries planned for the research channel are required; with three of them,
  // a batch of two is refused with 1 omitted.
  const suppliedKeys = new Set(supplied.map(normalizedPlannedQuery));
  const omitted = plannedQueries(plan, 'research').filter((query) => !suppliedKeys.has(normalizedPlannedQuery(query)));
  if (omitted.length > 0) throw new Error(refusals.batchIncomplete(omitted.length));
  // Written back only after all checks, so a refused batch keeps the arguments that the model
  // sent.
  rewriteArguments(call, { queries: supplied });
}

export async function requirePlannedPerson(attempt: Attempt, call: Call): Promise<void> {
  const subject = attempt.intent.academicPersonSubject;
  const subjectKey = normalizedPlannedQuery(subject);
  const name = asText(call.args.name)
    .replace(/[“”"']/g, '')
    .trim();
  // Without the test for a subject, an empty name would match an empty subject.
  if (!subject || normalizedPlannedQuery(name) !== subjectKey)
    throw new Error(refusals.personNameMismatch(name, subject));
  // The plan must mention the person in at least one query, on whichever channel.
  if (!attempt.retrievalPlan?.queries.some(({ query }) => normalizedPlannedQuery(query).includes(subjectKey))) {
    throw new Error(refusals.personPlanMissing(subject));
  }
  if (!isPlanDerivedFromContent(attempt)) return;
  await confirmAfterContent(attempt, call, {
    access: 'external',
    unconfirmable: refusals.derivedPersonUnconfirmable(),
    rejected: refusals.derivedPersonRejected(name),
  });
}

/** Having read nothing but the tool's own diagnostics is no reason to ask. */
export async function confirmDerivedReachQuery(attempt: Attempt, call: Call): Promise<void> {
  const { suspiciousObservations, sources } = attempt.untrustedContentState;
  // With no sources at all, every() is true and the call passes. One suspicious observation is
  // enough to ask, even if it came from the diagnostics.
  if (suspiciousObservations === 0 && sources.every((source) => source === 'agent-reach-diagnostic')) return;
  await confirmAfterContent(attempt, call, {
    access: 'external',
    unconfirmable: refusals.derivedReachUnconfirmable(),
    rejected: refusals.derivedReachRejected(),
  });
}

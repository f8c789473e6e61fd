// Binds every search to the reviewed retrieval plan, or to evidence that the attempt has already seen.

import type { RetrievalPlan } from '../../contracts/plans.ts';
import { normalizeRetrievalQuery } from './retrieval-falsification.ts';

type PlannedQueries = Pick<RetrievalPlan, 'queries'>;
export type PlannedSearchTool = 'research_search' | 'web_search';

/**
 * The lookarounds leave the blanks in place, so two neighbouring tokens are both found. The global
 * flag is needed by matchAll and makes replace remove each of them.
 */
const SITE_TOKEN = /(?<=^|\s)site:([a-z\d.-]+)(?=\s|$)/gi;
/**
 * Chinese text without blanks is one word after normalization, so "耕地质量" just reaches this length
 * while "政策" is too short to link anything.
 */
const MIN_TOPIC_WORD_LENGTH = 4;
const MIN_TITLE_LENGTH = 8;
const MIN_IDENTIFIER_LENGTH = 6;
/** Words that nearly every official title shares. */
const MINISTRY = '农业农村部';
const GENERIC_PLANNED_WORDS = [MINISTRY, '官方网站', '官方文件'];

/** The text to search for, or nothing when the query is not allowed. */
export function resolvePlannedRetrievalQuery(
  plan: PlannedQueries | undefined,
  toolName: PlannedSearchTool,
  query: string,
  academicPersonSubject = '',
  evidenceDerivedAnchors: Iterable<string> = [],
): string | undefined {
  const planned = channelQueries(plan, toolName);
  const key = normalizeRetrievalQuery(query);
  // The planned text is returned, not the requested one, so a difference in case or punctuation
  // never reaches the search.
  const exact = planned.find((text) => normalizeRetrievalQuery(text) === key);
  if (exact !== undefined) return exact;
  // A near copy counts only when it points to a single planned query. With two candidates the
  // choice would be arbitrary, so the request has to qualify through an anchor instead.
  const copied = planned.filter((text) => plannedQueryNearCopy(text, query));
  if (copied.length === 1) return copied[0];

  // Copied into an array first, because both checks below may go through the keys and an iterable
  // may be consumed by a single pass.
  const anchorKeys = [...evidenceDerivedAnchors].map(normalizeRetrievalQuery);
  // A seen title opens only web searches, while the planned person opens both tools. Such a query
  // runs in its own wording.
  const isAnchored =
    (toolName === 'web_search' && followsObservedTitle(planned, query, anchorKeys)) ||
    followsPlannedPerson(planned, key, normalizeRetrievalQuery(academicPersonSubject), anchorKeys);
  return isAnchored ? query : undefined;
}

export function plannedRetrievalQueryAllowed(...request: Parameters<typeof resolvePlannedRetrievalQuery>): boolean {
  return resolvePlannedRetrievalQuery(...request) !== undefined;
}

export function nextUnrunPlannedQuery(
  plan: PlannedQueries | undefined,
  toolName: PlannedSearchTool,
  successfulQueryKeys: ReadonlySet<string>,
): string | undefined {
  return channelQueries(plan, toolName).find((query) => !successfulQueryKeys.has(normalizeRetrievalQuery(query)));
}

/** The planned queries that serve a tool, in plan order. */
export function channelQueries(plan: PlannedQueries | undefined, toolName: PlannedSearchTool): string[] {
  const served = toolName === 'web_search' ? 'web' : 'research';
  // Without a plan the list is empty, and since each route to approval needs a planned query,
  // nothing is allowed.
  return (plan?.queries ?? [])
    .filter(({ channel }) => channel === served || channel === 'either')
    .map(({ query }) => query);
}

function plannedQueryNearCopy(planned: string, requested: string): boolean {
  // Sites are compared before the tokens are cut out below. Afterwards a request for another site
  // would look like a copy.
  if (!keepsSite(planned, requested)) return false;
  const plannedKey = normalizeRetrievalQuery(planned.replace(SITE_TOKEN, ' '));
  const requestedKey = normalizeRetrievalQuery(requested.replace(SITE_TOKEN, ' '));
  // A query that consists only of a site token leaves an empty key and is no copy of anything.
  if (!plannedKey || !requestedKey) return false;
  if (plannedKey === requestedKey) return true;

  const plannedWords = plannedKey.split(' ');
  const requestedWords = requestedKey.split(' ');
  // The blank after the key makes the request continue with a new word, not with a longer form of
  // the last one. "soil organic carbon 2024 china" adds two words and passes. With "north" it adds
  // three, and the plan's three words are too few for the overlap test.
  const extendsPlanned = plannedKey.length >= 4 && requestedKey.startsWith(`${plannedKey} `);
  if (extendsPlanned && requestedWords.length - plannedWords.length <= 2) return true;
  return overlapClosely(new Set(plannedWords), new Set(requestedWords));
}

function overlapClosely(planned: Set<string>, requested: Set<string>): boolean {
  if (planned.size < 4 || requested.size < 4) return false;
  const common = [...planned].filter((word) => requested.has(word)).length;
  // Three quarters of the planned words must return and make up three fifths of the request. For 3
  // common words of 4 and 5 that is 300 against 300 both times, which passes. Whole numbers keep
  // such limits exact.
  return common * 100 >= planned.size * 75 && common * 100 >= requested.size * 60;
}

function followsObservedTitle(planned: string[], query: string, anchorKeys: string[]): boolean {
  const key = normalizeRetrievalQuery(query);
  const words = topicWords(query, [MINISTRY]);
  // A title is recognized when the query contains it whole, shares two topic words with it, or
  // shares one long word. The first that fits is the only one compared with the plan.
  const title = anchorKeys.find((anchor) => {
    if (anchor.length < MIN_TITLE_LENGTH) return false;
    const shared = words.filter((word) => anchor.includes(word));
    return key.includes(anchor) || shared.length >= 2 || shared.some((word) => word.length >= MIN_TITLE_LENGTH);
  });
  if (!title) return false;
  // Having seen the title is not enough: the plan must share a topic with it. "科学施肥" links the
  // plan to the notice on fertilization, "耕地质量" does not.
  return planned.some(
    (text) => keepsSite(text, query) && topicWords(text, GENERIC_PLANNED_WORDS).some((word) => title.includes(word)),
  );
}

function followsPlannedPerson(planned: string[], key: string, personKey: string, anchorKeys: string[]): boolean {
  // The empty key must be ruled out first, since every text includes the empty string and each
  // query would then seem to name the person.
  if (!personKey || !planned.some((text) => normalizeRetrievalQuery(text).includes(personKey))) return false;
  // The query need not repeat the name if it contains an observed key of at least six characters,
  // such as a normalized DOI.
  return (
    key.includes(personKey) ||
    anchorKeys.some((anchor) => anchor.length >= MIN_IDENTIFIER_LENGTH && key.includes(anchor))
  );
}

/** A request may drop the planned site, but never name another one. */
function keepsSite(planned: string, requested: string): boolean {
  const site = siteOf(requested);
  return site === undefined || site === siteOf(planned);
}

function siteOf(query: string): string | undefined {
  const [token] = query.matchAll(SITE_TOKEN);
  return token?.[1]?.toLowerCase();
}

function topicWords(query: string, generic: string[]): string[] {
  // The site goes before normalization, which would otherwise split it at its punctuation and let
  // "site" and parts of the domain pass as topic words.
  const words = normalizeRetrievalQuery(query.replace(SITE_TOKEN, ' ')).split(' ');
  return words.filter((word) => word.length >= MIN_TOPIC_WORD_LENGTH && !generic.includes(word));
}

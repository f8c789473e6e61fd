// One source's share of a search. It never fails: a source that does becomes a status with advice.

import { errorMessage } from '../../../contracts/errors.ts';
import type { ResearchRecord, ResearchSourceStatus } from '../../../contracts/research.ts';
import {
  isOpenSource,
  RESEARCH_SOURCES,
  type ResearchSource,
  sourceQueryUrl,
} from '../../../contracts/research-sources.ts';
import { startStopwatch } from '../stopwatch.ts';
import type { RequestContext, SourceQuery } from './adapters/adapter.ts';
import { ADAPTERS } from './adapters/adapters.ts';
import { connector, type SourceAnswer } from './connector.ts';
import { connectorUrl } from './engine-options.ts';
import { researchFailure } from './failure-advice.ts';
import { deduplicateResearchRecords } from './merging.ts';
import { recordMatchesIdentity } from './person-identity.ts';
import { withoutAbsent } from './record-text.ts';
import type { SearchPlan } from './search-plan.ts';
import { isReachable } from './strategy.ts';

/**
 * How many wordings of a query a deep institutional search may send to one source.
 */
const DEEP_VARIANTS = { open: 4, connector: 3 };
const MIN_VARIANTS_BEFORE_GIVING_UP = 3;

export interface SourceRun {
  status: ResearchSourceStatus;
  records: ResearchRecord[];
}

interface Gathered extends SourceAnswer {
  attemptedQueries: string[];
}

/**
 * An open source's adapter delivers records only, without a total or word on whether that was
 * everything. Its status is therefore never exhausted, and a search that includes one can't be
 * reported as complete.
 */
async function ask(source: ResearchSource, input: SourceQuery, context: RequestContext): Promise<SourceAnswer> {
  return isOpenSource(source) ? { records: await ADAPTERS[source](input, context) } : connector(source, input, context);
}

/**
 * An ordinary search sends only the first variant. A deep one sends up to four to an open source
 * and up to three to a connector.
 */
function variantsFor(source: ResearchSource, { queryVariants, deepInstitutional }: SearchPlan): string[] {
  return queryVariants.slice(0, deepInstitutional ? DEEP_VARIANTS[isOpenSource(source) ? 'open' : 'connector'] : 1);
}

/** Some sources can't be asked for years. */
function isWithinYears({ year }: ResearchRecord, { yearFrom = 0, yearTo = Infinity }: SourceQuery): boolean {
  // A record without a year is kept, since nothing shows it to be outside the range. A missing
  // bound leaves that side open.
  return !year || (year >= yearFrom && year <= yearTo);
}

/**
 * Asks the variants one after another, because each answer decides whether the next is still
 * needed. An error in any of them ends the gathering, and `runSource` then reports the source as
 * failed, without the records of earlier variants.
 */
async function gather(source: ResearchSource, plan: SearchPlan, aliases: string[], context: RequestContext) {
  const all: Gathered = { records: [], attemptedQueries: [] };
  for (const query of variantsFor(source, plan)) {
    all.attemptedQueries.push(query);
    const answer = await ask(source, { ...plan, query }, context);
    // Variants of one query overlap in what they find, so the largest total stands and they are
    // not added up.
    if (answer.totalAvailable !== undefined)
      all.totalAvailable = Math.max(all.totalAvailable ?? 0, answer.totalAvailable);
    all.queryUrl ??= answer.queryUrl;
    // Once one variant has reported exhaustion, later ones can't take it back.
    all.exhausted ||= answer.exhausted;

    const countBefore = all.records.length;
    // Filtering before merging keeps a copy from outside the years from lending its fields to one
    // that belongs.
    const kept = answer.records.filter(
      (record) => isWithinYears(record, plan) && recordMatchesIdentity(record, aliases),
    );
    all.records = deduplicateResearchRecords([...all.records, ...kept]);
    // Stops when the third or a later variant adds nothing new. With 5 records after the second
    // variant and still 5 after the third, a fourth is not sent. While nothing has been found yet,
    // the next wording is still tried.
    const hasDriedUp =
      countBefore > 0 &&
      all.records.length === countBefore &&
      all.attemptedQueries.length >= MIN_VARIANTS_BEFORE_GIVING_UP;
    // The list may exceed the limit by whatever the last answer brought. It is not trimmed here;
    // `runSearch` does that after merging all sources.
    if (all.records.length >= plan.limit || hasDriedUp) break;
  }
  return all;
}

/** A portal that answered without a connector was read through the user's own browser session. */
function accessOf(
  source: ResearchSource,
  { settings }: RequestContext,
): Pick<ResearchSourceStatus, 'access' | 'warning'> {
  const { access, label, usesSession } = RESEARCH_SOURCES[source];
  if (usesSession && !connectorUrl(settings, source)) {
    return {
      access: 'institutional-session',
      warning: `${label} 使用公开题录页及 Quillfen 机构会话；校园网、Windows VPN、图书馆代理和已登录会话可直接生效，付费全文仍以机构许可为准。`,
    };
  }
  if (source !== 'google-scholar') return { access };
  return { access, warning: 'Google Scholar 没有正式 API；这里只接受公开页面或用户配置的合规连接器。' };
}

export async function runSource(
  source: ResearchSource,
  plan: SearchPlan,
  aliases: string[],
  context: RequestContext,
): Promise<SourceRun> {
  const elapsedMs = startStopwatch();
  // Computed outside the `try`, because the failure status links to the search page as well.
  const searchPage = sourceQueryUrl(source, plan.query);
  try {
    const { records, ...answer } = await gather(source, plan, aliases, context);
    // `withoutAbsent` leaves out what the source didn't report, such as a total.
    const status = withoutAbsent({
      source,
      ok: true,
      count: records.length,
      durationMs: elapsedMs(),
      configured: true,
      ...accessOf(source, context),
      totalAvailable: answer.totalAvailable,
      queryUrl: answer.queryUrl ?? searchPage,
      exhausted: answer.exhausted === true,
      resultLimit: plan.limit,
      attemptedQueries: answer.attemptedQueries,
    });
    return { status, records };
  } catch (error) {
    const { access, label } = RESEARCH_SOURCES[source];
    // A source may fail precisely because it has no connector, so `configured` is worked out anew
    // here, whereas an answer proves it.
    const status = {
      source,
      ok: false,
      count: 0,
      durationMs: elapsedMs(),
      configured: isReachable(source, context.settings),
      access,
      ...(source === 'google-scholar' && { warning: 'Google Scholar 不提供正式 API；不得用无授权爬虫补位。' }),
      queryUrl: searchPage,
      exhausted: false,
      resultLimit: plan.limit,
      attemptedQueries: plan.queryVariants,
      error: `${label}：${errorMessage(error)}`,
      ...researchFailure(errorMessage(error)),
    };
    return { status, records: [] };
  }
}

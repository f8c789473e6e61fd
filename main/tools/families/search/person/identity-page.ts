// Looks for a page of a university, an academy or the government that names the person, as a person would: in the browser.

import { errorMessage } from '../../../../../contracts/errors.ts';
import { encodeQuery } from '../../../../../contracts/research-sources.ts';
import { distinct } from '../../../../../contracts/values.ts';
import type { BrowserElement, BrowserSnapshot } from '../../../../research/research-browser.ts';
import { domainOf, isWithinDomain } from '../../../../research/web-research.ts';
import type { ToolContext } from '../../../define-tool.ts';
import { DEFENCE_WORDS, quotedQuery } from './channels.ts';
import { namesPerson, type Person } from './person.ts';
import type { WebRecord } from './web-records.ts';

const SOURCE = 'controlled-browser';
const RESULT_PAGE = 'https://www.baidu.com/s?wd=';
/** Its results lead through redirects of its own. */
const SEARCH_ENGINE_DOMAIN = 'baidu.com';
const OFFICIAL_DOMAINS = ['edu.cn', 'ac.cn', 'gov.cn'];
const MAX_RESULT_PAGES = 3;

/**
 * Three outcomes: a page that names the person, a challenge that the user must solve, or failures
 * with all the searches that were planned. When nothing was found and nothing went wrong, there is
 * no evidence at all.
 */
type IdentityPageEvidence = { source: typeof SOURCE } & (
  | { searchUrl: string; url: string; domain: string; matchedName: true }
  | { searchUrl: string; challenge: BrowserSnapshot['challenge']; requiresUserAction: true }
  | { searchUrls: string[]; errors: string[] }
);

export interface IdentityFindings {
  evidence?: IdentityPageEvidence;
  record?: WebRecord;
}

type Link = BrowserElement & { href: string };

function isOfficialIdentityHost(address: string): boolean {
  return OFFICIAL_DOMAINS.some((domain) => isWithinDomain(domainOf(address), domain));
}

/** Universities and colleges publish their students' names; academies of sciences seldom do. */
function institutionIdentityScore(hint: string): number {
  // A university outranks a college. The second test is needed because 科学院 itself contains 学院:
  // 南京农业大学 scores 2, 某某学院 1 and 中国科学院 0.
  if (hint.includes('大学')) return 2;
  return hint.includes('学院') && !hint.includes('科学院') ? 1 : 0;
}

function resultPages(person: Person): string[] {
  // Sorting is stable, so hints of equal score keep the order in which they were given, and
  // toSorted leaves the person's own list untouched.
  const hints = person.institutionHints.toSorted(
    (left, right) => institutionIdentityScore(right) - institutionIdentityScore(left),
  );
  // The defence words come last and are cut off when three or more distinct hints exist. Without
  // hints they make the one search.
  return distinct([...hints, DEFENCE_WORDS])
    .slice(0, MAX_RESULT_PAGES)
    .map((addition) => RESULT_PAGE + encodeQuery(quotedQuery(person, addition)));
}

/** From the strongest sign in a link's label to the weakest; the first link with the strongest sign is tried. */
function bestLink({ elements }: BrowserSnapshot, person: Person): Link | undefined {
  const signs = [
    (label: string) => /答辩|硕士研究生|博士研究生|毕业论文/.test(label),
    (label: string) => OFFICIAL_DOMAINS.some((domain) => label.toLowerCase().includes(domain)),
    (label: string) => namesPerson(label, person),
    (label: string) => /个人主页|师资/.test(label),
  ];
  // A link of the search engine passes because its address does not show where it leads; follow
  // checks the host after arrival. Links to other hosts are dropped however well their labels fit.
  const links = elements.filter(
    (element): element is Link =>
      element.href !== undefined &&
      (isOfficialIdentityHost(element.href) || isWithinDomain(domainOf(element.href), SEARCH_ENGINE_DOMAIN)),
  );
  // The order of signs outweighs the order on the page: a second link labelled 答辩公告 beats a first
  // one labelled 张伟. A link with several signs appears repeatedly, which does no harm as just the
  // first entry is used.
  return signs.flatMap((shows) => links.filter(({ label }) => shows(label)))[0];
}

async function openResults(address: string, { services, signal }: ToolContext): Promise<BrowserSnapshot | undefined> {
  const opened = await services.browserOpenPage?.(address, signal);
  // Results arrive after the page, and a new reading renews the ids by which links are clicked.
  return ((await services.browserInspectPage?.()) ?? opened)?.snapshot;
}

async function follow(link: Link, person: Person, { services, signal }: ToolContext): Promise<WebRecord | undefined> {
  // Opening the address is for an environment without a click service. The choice falls before the
  // click is awaited, so a click that fails is not followed by an attempt to open the address.
  const arrival =
    services.browserClick?.(link.id) ?? services.browserOpenPage?.(link.href.replace(/^http:/i, 'https:'), signal);
  const snapshot = (await arrival)?.snapshot;
  // The label was merely a sign. The page reached must itself name the person and lie on an
  // official host, or it is no evidence of identity.
  if (!snapshot || snapshot.challenge || !namesPerson(snapshot.text, person) || !isOfficialIdentityHost(snapshot.url))
    return undefined;
  const { url, title, text } = snapshot;
  return {
    title: title || link.label,
    url,
    domain: new URL(url).hostname,
    snippet: text,
    sourceKind: 'official',
    score: 1,
    page: { ok: true, title, fetchedAt: new Date().toISOString(), excerpt: text },
  };
}

/** Never fails: what goes wrong in the browser stands in the evidence. */
export async function findIdentityPage(person: Person, context: ToolContext): Promise<IdentityFindings> {
  const searchUrls = resultPages(person);
  const errors: string[] = [];
  // Returns undefined, so a caught failure looks like an empty reading and the loop goes on to the
  // next search.
  const noteFailure = (place: string) => (error: unknown) => void errors.push(`${place}: ${errorMessage(error)}`);
  let evidence: IdentityPageEvidence | undefined;
  for (const searchUrl of searchUrls) {
    const results = await openResults(searchUrl, context).catch(noteFailure(new URL(searchUrl).hostname));
    // A challenge does not end the search either. A later success replaces this evidence, and so
    // does a later challenge.
    if (results?.challenge)
      evidence = { source: SOURCE, searchUrl, challenge: results.challenge, requiresUserAction: true };
    // One link is followed for each result page; if it disappoints, the next search is tried
    // rather than the next link.
    const link = results && !results.challenge && bestLink(results, person);
    const record = link && (await follow(link, person, context).catch(noteFailure(link.label || link.href)));
    if (record)
      return {
        record,
        evidence: { source: SOURCE, searchUrl, url: record.url, domain: record.domain, matchedName: true },
      };
  }
  // Failures take precedence over a challenge met in another search.
  return { evidence: errors.length ? { source: SOURCE, searchUrls, errors } : evidence };
}

// Reads the answers of the search providers.

import { asList, asRecord, asText } from '../../../../contracts/values.ts';
import { domainOf, isWithinDomain, normalizedUrl } from '../addresses.ts';
import { safeDate } from '../dates.ts';
import { attributeValue, compact, xmlTag, xmlTags } from '../markup-text.ts';
import type { WebSearchProviderId, WebSearchRecord } from '../records.ts';
import { Markup, named, type Tag } from '../tag-scanner.ts';
import { sourceKind } from './source-kind.ts';

/**
 * The fields are unknown because some come straight from parsed JSON; toRecords is where they
 * become text.
 */
interface Hit {
  title: unknown;
  url: unknown;
  snippet?: unknown;
  date?: unknown;
}

const MAX_TITLE_CHARS = 500;
const MAX_SNIPPET_CHARS = 1_500;

/**
 * The common end of all parsers. A hit without a usable address or title is dropped. The score
 * stays 0 until rankRecords sets it, and providers starts with the one engine so that merging can
 * add others.
 */
function toRecords(provider: WebSearchProviderId, hits: Hit[]): WebSearchRecord[] {
  return hits.flatMap((hit) => {
    const url = normalizedUrl(asText(hit.url));
    const title = compact(hit.title, MAX_TITLE_CHARS);
    if (!url || !title) return [];
    const domain = domainOf(url);
    const snippet = compact(hit.snippet, MAX_SNIPPET_CHARS);
    const publishedAt = safeDate(hit.date);
    return [
      {
        title,
        url,
        domain,
        snippet,
        publishedAt,
        provider,
        providers: [provider],
        sourceKind: sourceKind(domain),
        score: 0,
      },
    ];
  });
}

const withClass = (names: string[], pattern: RegExp) => (tag: Tag) =>
  names.includes(tag.name) && pattern.test(attributeValue(tag.attributes, 'class'));

/**
 * An empty list is no error here, and the Bing provider takes it as the sign to try its fallback
 * client.
 */
export function parseBingRss(xml: string): WebSearchRecord[] {
  const hits = xmlTags(xml, 'item').map((item) => ({
    title: xmlTag(item, 'title'),
    url: xmlTag(item, 'link'),
    snippet: xmlTag(item, 'description'),
    date: xmlTag(item, 'pubDate'),
  }));
  return toRecords('bing-rss', hits);
}

/** Nothing for an advertisement, whose link ends on the engine's own domain. */
function duckDuckGoTarget(href: string): string | undefined {
  const isOwn = (address: string) => isWithinDomain(domainOf(address), 'duckduckgo.com');
  const link = href.startsWith('//') ? `https:${href}` : href;
  const target = isOwn(link) ? new URL(link).searchParams.get('uddg') : link;
  return target && !isOwn(target) ? target : undefined;
}

export function parseDuckDuckGoHtml(html: string, limit: number): WebSearchRecord[] {
  const page = new Markup(html);
  if (
    page.tags.some(({ name, attributes }) => name === 'form' && attributeValue(attributes, 'id') === 'challenge-form')
  ) {
    throw new Error('DuckDuckGo 要求人机验证，未返回结果。');
  }
  const hits: Hit[] = [];
  // Titles and snippets come as separate links in page order, so a snippet belongs to the latest
  // title. The first snippet wins, and one before any title is ignored.
  for (const { tag, content } of page.elements(withClass(['a'], /^result__(a|snippet)$/))) {
    const latest = hits.at(-1);
    if (attributeValue(tag.attributes, 'class') === 'result__a') {
      hits.push({ title: content, url: duckDuckGoTarget(attributeValue(tag.attributes, 'href')) });
    } else if (latest) {
      latest.snippet ??= content;
    }
  }
  // Hits without a target are removed only now. Skipping them in the loop would hand an
  // advertisement's snippet to the result before it.
  const targets = hits.filter(({ url }) => url);
  return toRecords('duckduckgo', targets.slice(0, Math.min(30, 3 * limit)));
}

function so360Hit(content: string): Hit[] {
  const item = new Markup(content);
  const heading = item.first(withClass(['h3'], /\bres-title\b/));
  // With a heading, only links inside it count; otherwise the first link of the whole item is
  // taken.
  const link = (heading ? new Markup(heading.content) : item).first(named('a'));
  if (!link) return [];
  const url = attributeValue(link.tag.attributes, 'data-mdurl') || attributeValue(link.tag.attributes, 'href');
  // Such a link hides its real target, so the hit is dropped rather than recorded under the
  // engine's domain. The domain test comes first, so new URL sees only addresses that passed it.
  const isUnresolvedRedirect = isWithinDomain(domainOf(url), 'so.com') && /\/link\b/.test(new URL(url).pathname);
  const summary = item.first(withClass(['p', 'div', 'span'], /\bres-(desc|list-summary)\b/));
  return isUnresolvedRedirect ? [] : [{ title: link.content, url, snippet: summary?.content }];
}

export function parseSo360Html(html: string, limit: number): WebSearchRecord[] {
  // Takes more items than the limit, since some yield no hit: a limit of 8 reads up to 32, and 40
  // is the maximum.
  const items = [...new Markup(html).elements(withClass(['li'], /\bres-list\b/))].slice(0, Math.min(40, 4 * limit));
  return toRecords(
    'so360',
    items.flatMap(({ content }) => so360Hit(content)),
  );
}

export function parseBraveJson(json: string): WebSearchRecord[] {
  // Malformed JSON throws here, and askProvider turns that into a failed status for this source.
  const results = asList(asRecord(asRecord(JSON.parse(json)).web).results).map(asRecord);
  return toRecords(
    'brave',
    results.map(({ title, url, description, page_age }) => ({ title, url, snippet: description, date: page_age })),
  );
}

export function parseTavilyJson(json: string): WebSearchRecord[] {
  // Reads "results" at the top level, whereas Brave's answer nests it under "web".
  const results = asList(asRecord(JSON.parse(json)).results).map(asRecord);
  return toRecords(
    'tavily',
    results.map(({ title, url, content, published_date }) => ({ title, url, snippet: content, date: published_date })),
  );
}

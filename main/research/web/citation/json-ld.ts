/*
 * Reads a page's JSON-LD scripts and reduces the first article or report among them to plain
 * title, journal, date, DOI and authors. Each script is parsed and flattened into a list of
 * objects, from which structuredRecord picks. The author and affiliation helpers accept plain
 * strings as well as objects, and missing values end as empty members.
 */
import { asList, asRecord, asText, isRecord, type JsonObject, parseJson } from '../../../../contracts/values.ts';
import { attributeValue, compact, decodeEntities } from '../markup-text.ts';
import type { Markup, Tag } from '../tag-scanner.ts';
import { readPageDoi, uniqueStrings } from './identifiers.ts';

export interface StructuredAuthor {
  name: string;
  affiliations: string[];
  orcid?: string;
}

/** What the page's JSON-LD says about its article; every member is empty when it says nothing. */
export interface StructuredRecord {
  title: string;
  journal: string;
  datePublished: string;
  doi?: string;
  authors: StructuredAuthor[];
}

export const MAX_AUTHOR_NAME_CHARS = 500;
const MAX_TITLE_CHARS = 1_000;
const ORCID_LINK = /orcid\.org\/(\d{4}-\d{4}-\d{4}-[\dX]{4})/i;

/**
 * A missing value becomes a list with one undefined in it, which the callers must drop or read as
 * empty.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [value]);

function jsonLdObjects(page: Markup): JsonObject[] {
  const isJsonLd = ({ name, attributes }: Tag) =>
    name === 'script' && attributeValue(attributes, 'type').toLowerCase() === 'application/ld+json';
  return [...page.elements(isJsonLd)].flatMap(({ content }) => {
    // A "&quot;" inside a valid text would break the JSON once decoded.
    const queue = listOf(parseJson(decodeEntities(content)) ?? parseJson(content));
    // The loop also visits what it pushes, so a graph nested in a graph is flattened too.
    for (const value of queue) for (const member of asList(asRecord(value)['@graph'])) queue.push(member);
    return queue.filter(isRecord);
  });
}

function affiliationNames(value: unknown): string[] {
  return uniqueStrings(listOf(value).flatMap((entry) => (isRecord(entry) ? [entry.name, entry.legalName] : [entry])));
}

function authorIdentity(value: unknown): StructuredAuthor {
  if (!isRecord(value)) return { name: compact(value, MAX_AUTHOR_NAME_CHARS), affiliations: [] };
  // A list in sameAs is searched alone; url counts only beside a single or missing sameAs.
  const links: unknown[] = Array.isArray(value.sameAs) ? value.sameAs : [value.sameAs, value.url];
  const orcid = links.map((link) => ORCID_LINK.exec(asText(link))?.[1]).find(Boolean);
  // Without any name this leaves a single blank, which compact trims away and structuredRecord
  // then filters out.
  const name = asText(value.name) || `${asText(value.givenName)} ${asText(value.familyName)}`;
  return {
    name: compact(name, MAX_AUTHOR_NAME_CHARS),
    affiliations: affiliationNames(value.affiliation ?? value.worksFor),
    ...(orcid && { orcid }),
  };
}

export function structuredRecord(page: Markup): StructuredRecord {
  const isArticle = (object: JsonObject) =>
    listOf(object['@type']).some((type) => /article|report/i.test(asText(type)));
  // With an empty object in place of a missing article, the fields below need no check of their
  // own.
  const article = jsonLdObjects(page).find(isArticle) ?? {};
  return {
    title: compact(article.headline, MAX_TITLE_CHARS) || compact(article.name, MAX_TITLE_CHARS),
    journal: compact(asRecord(article.isPartOf).name, MAX_TITLE_CHARS),
    datePublished: asText(article.datePublished),
    doi: listOf(article.identifier)
      .map((entry) => readPageDoi(isRecord(entry) ? entry.value : entry))
      .find(Boolean),
    authors: listOf(article.author)
      .map(authorIdentity)
      .filter(({ name }) => name),
  };
}

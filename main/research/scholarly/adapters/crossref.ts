/*
 * Searches Crossref by bibliographic text and converts the works in its JSON answer into research
 * records. Years become date filters and the contact address goes along as a parameter. Each work
 * is read defensively, member by member, and one without a usable title is left out.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { asList, type JsonObject } from '../../../../contracts/values.ts';
import { compactText, normalizeDoi, parseYear, yearOfDate } from '../record-text.ts';
import { isoDate, numberOf, realTitle, sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, dateFilters, getJson, pageSize } from './adapter.ts';
import { fullName, markupText, memberAt, objectsIn } from './answer-values.ts';

function dateParts(date: unknown): string | undefined {
  // The date is a list within a list, such as [[2021, 3, 1]], and only the first inner list is
  // read. An absent month or day becomes NaN and is left to isoDate.
  const [first, month, day] = asList(asList(memberAt(date, 'date-parts'))[0]);
  const year = parseYear(first);
  return year ? isoDate(year, Number(month), Number(day)) : undefined;
}

/** Crossref's texts are the publishers' XML: "P &lt; 0.05", "Soil &amp; Tillage Research". */
function workRecord(work: JsonObject): ResearchRecord | [] {
  const title = realTitle(markupText(asList(work.title)[0]));
  if (!title) return [];
  const doi = normalizeDoi(work.DOI);
  // The creation date steps in only when the published date has no readable year; the record's
  // year then follows from it too.
  const publishedAt = dateParts(work.published) ?? dateParts(work.created);
  return sourceRecord('crossref', doi, {
    title,
    authors: objectsIn(work.author).flatMap(({ given, family }) => fullName(given, family) ?? []),
    year: yearOfDate(publishedAt),
    publishedAt,
    journal: markupText(asList(work['container-title'])[0]),
    doi,
    abstract: markupText(work.abstract),
    citedByCount: numberOf(work['is-referenced-by-count']),
    type: compactText(work.type),
    url: workLink(doi, work.URL),
  });
}

export const crossref: Adapter = async (input, context) => {
  const address = apiAddress(context.settings.crossrefBaseUrl, 'works', {
    'query.bibliographic': input.query,
    rows: pageSize(input),
    filter: dateFilters(input, 'from-pub-date', 'until-pub-date').join(','),
    mailto: context.settings.contactEmail,
  });
  return objectsIn(memberAt(await getJson(address, context), 'message', 'items')).flatMap(workRecord);
};

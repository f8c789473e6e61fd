/*
 * Checks how records are merged into works and how records are ranked. Pairs built from one base
 * record differ in a few fields each, so that a case shows which difference keeps two works apart.
 * A longer run then covers the merge itself, and the last table pins the ranking scores.
 */
import { describe, expect, test } from 'vitest';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { deduplicateResearchRecords } from './merging.ts';
import { rankRecords } from './ranking.ts';

/**
 * Long enough that one added word doesn't take the similarity below the 0.9 that a match needs.
 */
const TITLE = 'Effects of long term straw return on soil organic carbon in paddy fields of southern China';
/**
 * The X gives way to a nutrient, which makes two titles that differ in one character.
 */
const CHINESE_TITLE = '长期不同施肥措施对华北平原冬小麦夏玉米轮作体系土壤X素平衡的影响';

function record(fields: Partial<ResearchRecord>): ResearchRecord {
  return {
    id: 'x',
    title: TITLE,
    authors: ['Zhang, San'],
    year: 2020,
    sources: ['crossref'],
    sourceIds: {},
    ...fields,
  };
}

describe('deduplicateResearchRecords', () => {
  test.each<[string, Partial<ResearchRecord>, Partial<ResearchRecord>, number]>([
    [
      'spellings of one DOI',
      { doi: 'https://dx.doi.org/10.1/AB', title: 'a' },
      { doi: 'doi: 10.1/ab', authors: [] },
      1,
    ],
    ['adjacent years', {}, { authors: ['Zhang San'], year: 2021 }, 1],
    ['one more word in a long title', {}, { title: `${TITLE} revisited` }, 1],
    ['years two apart', {}, { year: 2022 }, 2],
    ['no authors', { authors: [] }, { authors: [] }, 2],
    ['two parts', { title: `${TITLE}: Part 1` }, { title: `${TITLE}: Part 2` }, 2],
    ['two nutrients', { title: CHINESE_TITLE.replace('X', '氮') }, { title: CHINESE_TITLE.replace('X', '磷') }, 2],
  ])('%s', (_, first, second, works) => {
    expect(deduplicateResearchRecords([record(first), record(second)])).toHaveLength(works);
  });

  // The second record joins the first by author, year and title and brings the DOI. The third
  // joins by that DOI and its longer author list takes over, so the fourth, which has no DOI, must
  // be found under the new first author.
  test('merges field by field without changing its input, and follows a first author that a merge has changed', () => {
    const input = [
      record({ abstract: 'short', citedByCount: 3, evidenceGrade: 'candidate', sourceIds: { crossref: 'c' } }),
      record({
        doi: '10.1/a',
        abstract: 'much longer',
        sources: ['pubmed'],
        sourceIds: { pubmed: 'p' },
        evidenceGrade: 'conflict',
      }),
      record({ doi: '10.1/a', authors: ['San Zhang', 'Si Li'], citedByCount: 9 }),
      record({ authors: ['San Zhang'], sources: ['doaj'], openAccess: true }),
    ];
    const before = structuredClone(input);
    expect(deduplicateResearchRecords(input)).toStrictEqual([
      record({
        id: 'doi:10.1/a',
        doi: '10.1/a',
        authors: ['San Zhang', 'Si Li'],
        abstract: 'much longer',
        citedByCount: 9,
        openAccess: true,
        evidenceGrade: 'candidate',
        sources: ['crossref', 'pubmed', 'doaj'],
        sourceIds: { crossref: 'c', pubmed: 'p' },
      }),
    ]);
    // Ids are written onto the result objects, so this fails if one of them is still an input
    // object.
    expect(input).toEqual(before);
  });
});

test.each([
  ['relevance', 'fitting', 0.46],
  ['recent', 'new', 0.605],
  ['cited', 'famous', 0.605],
] as const)('ranking by %s puts the %s record first', async (sort, id, score) => {
  // Each record leads in one respect: year, citations or title. The scores are pinned too, so a
  // changed formula fails even if the order holds.
  const records = [
    record({ id: 'new', year: 2999 }),
    record({ id: 'famous', year: 1950, citedByCount: 9999 }),
    record({ id: 'fitting', year: 1950, title: 'Biochar liming' }),
  ];
  expect((await rankRecords(records, 'biochar liming', sort))[0]).toMatchObject({ id, score });
});

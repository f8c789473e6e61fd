/*
 * Runs the engine against simulated sites instead of the network. The cases cover the record built
 * from search and details, the order of candidates, what a failed request leaves behind, and the
 * refusal of bad input.
 */
import { expect, test } from 'vitest';
import { SOIL_CONCEPT, startScholarlySites } from '../../testing/scholarly-sites.ts';
import { TerminologyEngine } from './terminology-engine.ts';

async function open() {
  const sites = await startScholarlySites([]);
  return { sites, engine: new TerminologyEngine({ fetch: (url, init) => sites.fetch(url, init) }) };
}

test('reads a concept with its definitions in both languages, and remembers it', async () => {
  const { sites, engine } = await open();
  const phases: string[] = [];
  const { records } = await engine.search({ query: ' 土壤 ' }, ({ phase }) => phases.push(phase));
  expect(records).toEqual([
    {
      uri: SOIL_CONCEPT,
      preferred: { zh: '土壤', en: 'soil' },
      alternative: { zh: ['土'] },
      definition: { zh: '陆地表面能够生长植物的疏松表层。', en: 'The upper layer of earth in which plants grow.' },
      broaderUri: 'http://aims.fao.org/aos/agrovoc/c_330979',
      modifiedAt: '2024-05-06T10:00:00',
      source: 'AGROVOC',
    },
  ]);
  // The first "reading" tells how many candidates were found, the second that the only one has
  // been read.
  expect(phases).toEqual(['searching', 'reading', 'reading', 'completed']);
  expect(sites.requests[0]?.url.searchParams.get('query')).toBe('*土壤*');
  // The first query had blanks around it; both give the same cache key because the query is
  // trimmed first.
  expect(await engine.search({ query: '土壤' })).toMatchObject({ cached: true, records });
});

test('the concept that bears the very term comes first, whatever the alphabet says', async () => {
  const { sites, engine } = await open();
  const results = [
    { uri: 'c:1', prefLabel: 'acid soils' },
    { uri: 'c:2', prefLabel: 'earth', altLabel: 'soils' },
    { uri: 'c:3', prefLabel: 'ground', matchedPrefLabel: 'Soil' },
    { uri: 'c:2', prefLabel: 'earth' },
    { uri: 'c:4', prefLabel: 'soil' },
  ];
  sites.routes['agrovoc.fao.org/browse/rest/v1/search/'] = { json: { results } };
  const { records } = await engine.search({ query: 'soil', language: 'en', limit: 3 });
  // c:3 and c:4 both score 2 and keep the order of the answer. c:2 scores 1, as "soils" begins
  // with "soil", and its second, weaker entry doesn't lower that. c:1 scores 0 and falls outside
  // the limit of 3.
  expect(records.map(({ uri }) => uri)).toEqual(['c:3', 'c:4', 'c:2']);
});

test.each([
  ['search', { records: [], source: { ok: false, error: 'HTTP 503' } }],
  ['data', { records: [{ preferred: { zh: '土壤' }, definition: {} }], source: { ok: true } }],
])('answers when the %s request fails, and asks again next time', async (path, answer) => {
  const { sites, engine } = await open();
  sites.routes[`agrovoc.fao.org/browse/rest/v1/${path}/`] = { status: 503 };
  await engine.search({ query: '土壤' });
  expect(await engine.search({ query: '土壤' })).toMatchObject({ ...answer, cached: false });
});

test.each([
  ['  ', '请输入需要核对的专业术语。'],
  ['土'.repeat(121), '术语检索词请控制在 120 个字符以内。'],
])('refuses %j', async (query, message) => {
  // An engine with the default fetch will do, since the input is refused before any request is
  // made.
  await expect(new TerminologyEngine().search({ query })).rejects.toThrow(message);
});

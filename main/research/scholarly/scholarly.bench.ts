/*
 * Measures a batch of searches, the merging of a large library, and how long ranking and
 * romanising hold the thread. The searches run against local test sites, one of them slowed down
 * on purpose. The batch and the merging are set beside a bare cost measured in the same run, so
 * the figures depend less on the machine.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { longestHoldMs, medianMs, reportFigure } from '../../testing/bench.ts';
import { enginesOn, STRAW_PAPERS, startScholarlySites } from '../../testing/scholarly-sites.ts';
import { deduplicateResearchRecords } from './merging.ts';
import { identityAliases } from './person-identity.ts';
import { rankRecords } from './ranking.ts';

const SLOWEST_SOURCE_MS = 400;
const { meta } = STRAW_PAPERS;

/** One in ten repeats an earlier work, a third have no DOI, and each first author has four. */
function libraryOf(size: number): ResearchRecord[] {
  return Array.from({ length: size }, (_, index) => {
    // Index 9 repeats work 4, and 19 repeats 14. The DOI below depends on the index and not on the
    // work, so a repeat may lack the DOI of its original: 9 has none, while 4 has one.
    const work = index % 10 === 9 ? index - 5 : index;
    return {
      id: `crossref:${index}`,
      title: `Effects of practice ${work} on soil organic carbon at site ${work * 7} in northern China`,
      authors: [`Author Number${work % (size / 4)}`, ...meta.authors],
      year: 2000 + (work % 23),
      journal: meta.journal,
      ...(index % 3 > 0 && { doi: `10.1234/work.${work}` }),
      abstract: meta.abstract.repeat(6),
      sources: ['crossref', 'openalex'],
      sourceIds: { crossref: String(index) },
    };
  });
}

test('a batch of 12 queries', async () => {
  // Only titles and authors come from the made-up library. Each paper gets a DOI by its index, so
  // even the repeats differ there.
  const sites = await startScholarlySites(
    libraryOf(26).map(({ title, authors }, index) => ({ ...meta, title, authors, doi: `10.1234/${index}` })),
  );
  // A route may be a function or a fixed answer, so the delayed one has to serve both.
  const crossref = sites.routes['api.crossref.org/works'];
  sites.routes['api.crossref.org/works'] = async (request, response) => {
    await sleep(SLOWEST_SOURCE_MS);
    return typeof crossref === 'function' ? crossref(request, response) : crossref;
  };
  // The median runs the same queries several times, and answers from the cache would hide the cost
  // of searching.
  const { engine } = enginesOn(sites, { cacheMs: 0 });
  const queries = Array.from({ length: 12 }, (_, index) => `straw soil q${index}`);
  reportFigure({
    name: 'batch of 12 queries, beside one answer of its slowest source',
    measured: await medianMs(
      () => engine.searchBatch({ objective: '秸秆还田 土壤', queries, verifyOfficial: false }, undefined, () => {}),
      3,
    ),
    bare: await medianMs(async () => (await sites.fetch('https://api.crossref.org/works')).text(), 3),
    aim: 5,
  });
});

test('merging and ranking', async () => {
  const records = libraryOf(10_000);
  // Built before the measurement, so that only parsing counts as the bare cost.
  const json = JSON.stringify(records);
  reportFigure({
    name: 'merging 10,000 records, beside parsing their JSON',
    measured: await medianMs(() => deduplicateResearchRecords(records)),
    bare: await medianMs(() => JSON.parse(json)),
    aim: 4,
  });
  // What counts here is the longest stretch without a pause, not the total time. It would grow if
  // rank stopped yielding between records.
  const ranking = () => rankRecords(records.slice(0, 1_400), 'straw carbon', 'relevance');
  reportFigure({ name: 'longest hold while ranking 1,400 abstracts', measured: await longestHoldMs(ranking), aim: 50 });
  reportFigure({
    name: 'longest hold while romanising a name',
    measured: await longestHoldMs(() => identityAliases('曾小明')),
    aim: 50,
  });
});

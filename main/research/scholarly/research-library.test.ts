/*
 * Tests the library with real files in temporary folders, and the export against complete expected
 * texts. Two shared records serve both: one full of characters that need care, one with hardly any
 * members. Opening a second library on the same folder shows what really reached the disk.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { exportResearchRecords } from './reference-export.ts';
import { ResearchEngine } from './research-engine.ts';
import { ResearchLibrary } from './research-library.ts';

/**
 * The title and abstract hold marks that BibTeX must escape, the abstract also a line break that
 * RIS must flatten, and the second author an "and" that must not split the name.
 */
const record: ResearchRecord = {
  id: 'crossref:1',
  title: 'N & P in {50%} of plot_1',
  authors: ['Müller, Anna', 'Food and Agriculture Organization'],
  year: 2021,
  doi: '10.1234/a_b',
  abstract: 'Costs $5 #2\r\n~10^3 \\ more',
  sources: ['crossref', 'taylor-francis'],
  sourceIds: {},
};
/**
 * Without authors, year or DOI, this one exercises the fallbacks in ids and citation keys.
 */
const bare: ResearchRecord = { id: 'x', title: '无名', authors: [], sources: ['cnki'], sourceIds: {} };

async function openLibrary(folder: string): Promise<ResearchLibrary> {
  const library = new ResearchLibrary(join(folder, 'library.json'), new ResearchEngine());
  await library.initialize();
  return library;
}

describe('the library', () => {
  test('keeps overlapping changes, the newest record first and merged', async () => {
    const folder = temporaryFolder();
    const library = await openLibrary(folder);
    // The three saves start without waiting for one another. Each replaces the list in memory
    // before its first await, so none loses another's record, and the writes then queue up. The
    // third save lacks an abstract, and the merge has to keep the earlier one.
    await Promise.all([
      library.save(record),
      library.save(bare),
      library.save({ ...record, abstract: undefined, sources: ['doaj'] }),
    ]);
    expect((await openLibrary(folder)).list()).toMatchObject([
      { id: 'doi:10.1234/a_b', abstract: record.abstract, sources: ['doaj', 'crossref', 'taylor-francis'] },
      { id: 'meta:无名::' },
    ]);
    expect(await library.remove('doi:10.1234/a_b')).toHaveLength(1);
  });

  test('imports what has an id and a title, and adds nothing the second time', async () => {
    const library = await openLibrary(temporaryFolder());
    // The first two entries are accepted, the second without its unreadable year. The other two
    // have no id or are no record.
    const entries = [record, { id: 'y', title: 'no lists', year: 'soon' }, { title: 'no id' }, null];
    // The count is taken before merging, so it is 2 both times; the list below shows that nothing
    // was doubled.
    expect([await library.importRecords(entries), await library.importRecords(entries)]).toEqual([2, 2]);
    expect(library.list().slice(1)).toEqual([
      { id: 'meta:no lists::', title: 'no lists', authors: [], sources: [], sourceIds: {} },
    ]);
  });

  // One text is valid JSON of another version, the other is cut off and fails to parse. They mark
  // the file as unusable by different paths in initialize.
  test.each(['{"version":2,"records":[]}', '{"version":1,"rec'])(
    'sets %s aside before its first write',
    async (text) => {
      const folder = temporaryFolder({ 'library.json': text });
      const library = await openLibrary(folder);
      // Opening alone must leave the folder untouched.
      expect(readdirSync(folder)).toEqual(['library.json']);
      await library.save(record);
      // The second save shows that a file is set aside once: the library's own file must not
      // follow it.
      await library.save(bare);
      const others = readdirSync(folder).filter((name) => name !== 'library.json');
      expect(others.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([text]);
    },
  );
});

describe('the export', () => {
  test('RIS', () => {
    // The empty strings come from the blank line between entries and from the final line break.
    expect(exportResearchRecords([record, bare], 'ris').split('\r\n')).toEqual([
      'TY  - JOUR',
      'TI  - N & P in {50%} of plot_1',
      'AU  - Müller, Anna',
      'AU  - Food and Agriculture Organization',
      'PY  - 2021',
      'DO  - 10.1234/a_b',
      'AB  - Costs $5 #2 ~10^3 \\ more',
      'DB  - Crossref; Taylor & Francis',
      'ER  -',
      '',
      'TY  - JOUR',
      'TI  - 无名',
      'DB  - CNKI',
      'ER  -',
      '',
    ]);
  });

  test('BibTeX', () => {
    expect(exportResearchRecords([record, bare], 'bibtex')).toBe(String.raw`@article{mlleranna20211,
  title = {N \& P in 50\% of plot\_1},
  author = {Müller, Anna and {Food and Agriculture Organization}},
  year = {2021},
  doi = {10.1234/a_b},
  abstract = {Costs \$5 \#2 \textasciitilde{}10\textasciicircum{}3 \textbackslash{} more},
  note = {Metadata merged from Crossref, Taylor \& Francis}
}

@article{referencend2,
  title = {无名},
  note = {Metadata merged from CNKI}
}
`);
  });
});

/*
 * Feeds one tool result into a fresh evidence record per case and compares only the fields which
 * that case names. The cases share one query and one investigated person, so a single call shows
 * the folding of queries, the counting of records and the recognition of a person's page.
 */
import { expect, test } from 'vitest';
import { createRetrievalEvidence, recordRetrievalEvidence } from './retrieval-evidence.ts';

const page = (title: string) => ({ ok: true, title });
const snapshot = (url: string) => ({ snapshot: { url, text: '教师 张福锁' } });

// Some cases hinge on small differences. Two spellings of a DOI give one key, yet the three formal
// records count as 3. The title of five characters is one too short for an anchor, and `notgov.cn`
// only ends in the same letters as `gov.cn`. The third government record wasn't fetched, so that
// search counts 2.
test.each([
  {
    name: 'a failed search is only an attempt',
    tool: 'web_search',
    failed: true,
    output: { records: [{ url: 'https://a.cn', page: page('') }] },
    expected: { attempts: 1, version: 1, successfulSearches: 0 },
  },
  {
    name: 'a search without hits has run, and found nothing',
    tool: 'research_search',
    output: { formalRecords: [] },
    expected: { successfulQueryKeys: new Set(['soil carbon']), foundRecords: false },
  },
  {
    name: 'formal records are counted once each',
    tool: 'research_search',
    output: { formalRecords: [{ doi: '10.1/AB' }, { doi: '10.1/ab' }, { title: 'Soil', authors: ['Li'], year: 2020 }] },
    expected: { formalKeys: new Set(['10.1/ab', 'soil|li|2020']), evidenceCountByQuery: new Map([['soil carbon', 3]]) },
  },
  {
    name: 'only read government pages lend their document titles to later queries',
    tool: 'web_search',
    output: {
      records: [
        {
          url: 'https://moa.gov.cn/1',
          domain: 'MOA.gov.cn',
          sourceKind: 'official',
          page: page('《耕地保护条例》《五个字标题》'),
        },
        { url: 'https://notgov.cn/2', domain: 'notgov.cn', sourceKind: 'official', page: page('《别处来的文件名》') },
        { url: 'https://moa.gov.cn/3', page: { ok: false } },
      ],
    },
    expected: {
      evidenceCountByQuery: new Map([['soil carbon', 2]]),
      evidenceDerivedQueryAnchors: new Set(['耕地保护条例']),
    },
  },
  {
    name: 'a failed investigation still reports its coverage',
    tool: 'investigate_academic_person',
    failed: true,
    output: { coverage: { officialOriginalPageCount: 2, needsBrowserFollowUp: true } },
    expected: { personInvestigations: 1, personOfficialOriginalPages: 2, personNeedsBrowserFollowUp: true },
  },
  {
    name: "a university's page shows who the person is",
    tool: 'browser_inspect_page',
    output: snapshot('https://cau.edu.cn/p#top'),
    expected: { successfulSearches: 0, browserIdentityKeys: new Set(['https://cau.edu.cn/p']) },
  },
  {
    name: 'any other page does not',
    tool: 'browser_inspect_page',
    output: snapshot('https://blog.cn/p'),
    expected: { browserKeys: new Set(['https://blog.cn/p']), browserIdentityKeys: new Set() },
  },
])('$name', ({ tool, output, failed = false, expected }) => {
  // Recording changes the object in place, so a shared one would carry counts from case to case.
  const evidence = createRetrievalEvidence();
  // The query is written with a capital and a comma, while the expected key is 'soil carbon': this
  // checks the normalizing as well.
  recordRetrievalEvidence(evidence, tool, JSON.stringify(output), failed, 'Soil, Carbon', '张福锁');
  // Fields that a case leaves out aren't checked; sets and maps are compared by content.
  expect(evidence).toEqual(expect.objectContaining(expected));
});

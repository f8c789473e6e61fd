/*
 * Checks which evidence a result page yields through a stubbed browser, and that reading items
 * stays fast on text that nearly matches the item pattern.
 */
import { expect, test } from 'vitest';
import { readItems } from './database-items.ts';
import { readDatabasePage } from './database-page.ts';
import { readPerson } from './person.ts';

// The first two pages hold no items; only the stated total tells an empty list from a page that is
// no list.
test.each([
  ['HTTP 404', { error: '万方页面没有显示检索结果。', dynamicPageRead: false }],
  ['找到 0 条文献', { visibleItemCount: 0, dynamicPageRead: true }],
  ['1.稻田土壤 [期刊论文] 张伟-《土壤学报》 2021年3期', { matchedJournalCount: 1, dynamicPageRead: true }],
])('a page that shows %s', async (text, evidence) => {
  const browserOpenPage = async (url: string) => ({
    action: 'open' as const,
    detail: '',
    snapshot: { url, title: '', text, truncated: false, elements: [] },
  });
  const knowledge = { person: readPerson({ name: '张伟' }), collaborators: [], webRecords: [] };
  const findings = await readDatabasePage(knowledge, { root: '', services: { browserOpenPage } });
  expect(findings.evidence).toMatchObject(evidence);
});

test.each(['1.a[ ', '1.a [b] c-《', '1.a [b] -', '1.   ', ' 1.a]['])('a list made of %j holds nobody up', (piece) => {
  const start = performance.now();
  // A piece of five characters is repeated 6,000 times; fractional counts are rounded down by
  // repeat.
  readItems(piece.repeat(30_000 / piece.length) + ' '.repeat(5_000));
  expect(performance.now() - start).toBeLessThan(1_000);
});

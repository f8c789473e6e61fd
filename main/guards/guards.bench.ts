/*
 * Times the claim audit, the recording of the claim ledger and the untrusted content boundary on
 * large synthetic inputs. Each benchmark builds its input outside the measured function, then
 * reports a median time and a longest hold as separate figures, the latter with an aim of 50. The
 * inputs are built from numbered sentences, so they are the same on each run.
 */
import { expect, test } from 'vitest';
import { longestHoldMs, medianMs, reportFigure } from '../testing/bench.ts';
import { auditScientificClaims } from './scientific-claim-audit.ts';
import { claimLedgerAfter, type ToolStep } from './testing/tool-fixtures.ts';
import { auditUntrustedContent, renderUntrustedToolOutput } from './untrusted-content-boundary.ts';

const CROPS = ['玉米', '小麦', '水稻', '大豆', '棉花'];
/**
 * The number varies the plot, the crop and the percentage: 7 gives plot 7, crop 7 % 5 = 2 (水稻) and
 * 7.5%. Different numbers therefore make different claims.
 */
const finding = (n: number) => `第${n}区的生物炭使${CROPS[n % 5]}产量显著提高 ${n}.5%，同时降低了土壤容重`;
/**
 * A sentence has at least 32 characters with its full stop, so one per 25 characters overshoots
 * the length and the slice trims it exactly.
 */
const prose = (length: number) =>
  Array.from({ length: length / 25 }, (_, n) => `${finding(n)}。`)
    .join('')
    .slice(0, length);

const OTHER_TOPICS = [
  '试验地年均气温较低，属于半湿润地区',
  'Samples were air-dried and sieved before use',
  '各小区随机排列，四周设保护行',
];
/** Every `step`-th sentence is a finding; the others describe the site and the methods. */
const article = (step: number) =>
  Array.from({ length: 2_400 }, (_, n) => `${n % step === 0 ? finding(n / step) : OTHER_TOPICS[n % 3]}。`)
    .join('')
    .slice(0, 60_000);

test.each([
  ['a finding in every tenth sentence', 10],
  ['nothing but findings on one topic', 1],
])('a 10,000-character answer against 50 pages with %s', async (shape, step) => {
  // All 50 pages carry this one text and differ only in address. Findings 0 to 49, which the
  // answer cites, come early enough to survive the cut at 60,000 even at step 10.
  const text = article(step);
  const read = (n: number): ToolStep => ['read_web_page', { url: `https://a.cn/${n}` }, { text }];
  const ledger = await claimLedgerAfter(...Array.from({ length: 50 }, (_, n) => read(n)));
  // Cutting at 10,000 characters can split a sentence, so the replacement drops whatever follows
  // the last full stop and leaves only whole claims.
  const answer = Array.from({ length: 200 }, (_, n) => `${finding(n % 50)}（https://a.cn/${n % 50}）。`)
    .join('\n\n')
    .slice(0, 10_000)
    .replace(/[^。]*$/, '');
  // Confirms first that the answer passes, so the figures below time an audit that finds support
  // for its claims.
  expect((await auditScientificClaims(answer, ledger)).findings).toEqual([]);
  reportFigure({
    name: `claim audit: 50 pages, ${shape}`,
    measured: await medianMs(() => auditScientificClaims(answer, ledger)),
  });
  reportFigure({
    name: `claim audit: longest hold, ${shape}`,
    measured: await longestHoldMs(() => auditScientificClaims(answer, ledger)),
    aim: 50,
  });
});

const formalRecords = Array.from({ length: 500 }, (_, n) => ({
  title: finding(n),
  doi: `10.1000/${n}`,
  abstract: prose(1_500),
}));

test.each<[string, ToolStep]>([
  ['a page of 60,000 characters', ['read_web_page', { url: 'https://a.cn' }, { text: prose(60_000) }]],
  ['a document of 120,000 characters', ['read_workspace_file', {}, { content: prose(120_000) }]],
  ['a batch of 500 records', ['research_search_batch', {}, { formalRecords }]],
])('recording %s', async (name, step) => {
  reportFigure({
    name: `claim ledger: record ${name}`,
    measured: await medianMs(() => claimLedgerAfter(step)),
  });
  reportFigure({
    name: `claim ledger: longest hold, ${name}`,
    measured: await longestHoldMs(() => claimLedgerAfter(step)),
    aim: 50,
  });
});

// The shapes load the boundary differently: many sentences, a 16-character phrase repeated 125,000
// times without a sentence end, and 30,000 small records.
test.each([
  ['prose', JSON.stringify({ content: prose(2_000_000) })],
  ['one segment', JSON.stringify({ content: 'use 12.5, run 7 '.repeat(125_000) })],
  [
    'records',
    JSON.stringify(Array.from({ length: 30_000 }, (_, n) => ({ title: finding(n), year: 2020, doi: `10.1000/${n}` }))),
  ],
])('the boundary over 2 MB of %s', async (shape, output) => {
  // Rendering needs the finished audit, so both steps are timed as one.
  const fence = async () => renderUntrustedToolOutput(await auditUntrustedContent(output, 'workspace-file'), 1);
  // `bare` times a plain parse and stringify of the same text, for comparison with the full cost.
  reportFigure({
    name: `content boundary: 2 MB of ${shape}`,
    measured: await medianMs(fence, 3),
    bare: await medianMs(() => JSON.stringify(JSON.parse(output))),
  });
  reportFigure({ name: `content boundary: longest hold, ${shape}`, measured: await longestHoldMs(fence), aim: 50 });
});

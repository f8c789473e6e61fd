// Each figure stands beside a native tool on the same file. Debian: poppler-utils, gnumeric, ripgrep.

import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { longestHoldMs, medianMs, reportFigure } from '../testing/bench.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { readProfessionalDocument } from './document-reader.ts';
import { pdfOf, workbookParts, zipOf } from './fixtures/documents.ts';
import { searchWorkspace } from './workspace.ts';

/**
 * Must not contain the word sorghum, or the search test would find more than its ten files.
 */
const SENTENCE = 'Winter wheat yield rose with the nitrogen rate on all plots of the long-term trial';
const times = <T>(length: number, make: (index: number) => T) => Array.from({ length }, (_, index) => make(index));

/**
 * Measures the work beside a command-line tool, then the longest time it holds the event loop. A
 * missing tool only drops the comparison, so the benchmark also runs on a machine without it.
 */
async function compare(name: string, work: () => Promise<unknown>, tool: string, args: string[]): Promise<void> {
  const runTool = () => spawnSync(tool, args, { stdio: 'ignore' });
  // A trial run with the real arguments. A command that cannot be started has the status null, so
  // it counts as not installed, as does one that fails on this file.
  const isInstalled = runTool().status === 0;
  const measured = await medianMs(work);
  if (isInstalled) reportFigure({ name: `${name} (${tool})`, measured, bare: await medianMs(runTool), aim: 5 });
  else reportFigure({ name: `${name} (${tool} cannot be run)`, measured });
  reportFigure({ name: `${name}: longest hold of the loop`, measured: await longestHoldMs(work), aim: 50 });
}

test('text of a 200-page PDF', async () => {
  // 200 pages of 45 lines make 9,000 lines, each begun with its page and line index so that no two
  // are alike.
  const pages = times(200, (page) => times(45, (line) => `${page}.${line} ${SENTENCE}`));
  const file = join(temporaryFolder({ 'a.pdf': pdfOf(pages) }), 'a.pdf');
  await compare('text of a 200-page PDF', () => readProfessionalDocument(file), 'pdftotext', [file, '-']);
});

const canPrint = spawnSync('chromium', ['--version']).status === 0;

test.runIf(canPrint)('text of a 200-page Chinese PDF that a browser printed', async () => {
  const paragraph = `<p>${`华北平原的冬小麦产量随施氮量增加而提高，土壤硝态氮残留也明显上升。${SENTENCE}. `.repeat(4)}</p>`;
  // Three paragraphs of four repeats fill a page, and the forced break starts the next one.
  const page = `<div style="break-after:page">${paragraph.repeat(3)}</div>`;
  const folder = temporaryFolder({ 'a.html': `<meta charset="utf-8">${page.repeat(200)}` });
  const file = join(folder, 'a.pdf');
  const flags = ['--headless', '--no-sandbox', `--user-data-dir=${join(folder, 'profile')}`, `--print-to-pdf=${file}`];
  spawnSync('chromium', [...flags, join(folder, 'a.html')]);
  // Checks before timing that the print worked and that each block took exactly one page. A block
  // that spilled over would raise the count.
  expect((await readProfessionalDocument(file)).itemCount).toBe(200);
  await compare('text of a printed 200-page PDF', () => readProfessionalDocument(file), 'pdftotext', [file, '-']);
});

test('a workbook of 50,000 rows', async () => {
  // Nine number cells in columns B to J. In row 1, column B holds 1 / 8 = 0.125, so the values
  // include fractions.
  const cells = (row: number) => times(9, (n) => `<c r="${'BCDEFGHIJ'[n]}${row}"><v>${(row * (n + 1)) / 8}</v></c>`);
  // Column A points into the shared strings by index, and n % 500 stays within the 500 strings
  // made below. Row numbers start at 1, hence n + 1.
  const rows = times(
    50_000,
    (n) => `<row r="${n + 1}"><c r="A${n + 1}" t="s"><v>${n % 500}</v></c>${cells(n + 1).join('')}</row>`,
  );
  const workbook = await zipOf(
    workbookParts(
      rows.join(''),
      times(500, (n) => `处理 ${n}`),
    ),
  );
  const folder = temporaryFolder({ 'a.xlsx': workbook });
  const file = join(folder, 'a.xlsx');
  // One text cell and nine numbers in each of 50,000 rows give 500,000 filled cells, which proves
  // that the whole sheet was read.
  expect((await readProfessionalDocument(file)).structure).toMatchObject({ sheets: [{ nonEmptyCells: 500_000 }] });
  await compare('workbook of 50,000 rows', () => readProfessionalDocument(file), 'ssconvert', [
    file,
    join(folder, 'a.csv'),
  ]);
});

test('a search through 5,000 files', async () => {
  const text = `${SENTENCE}，冬小麦产量随施氮量增加。\n`.repeat(40);
  // The remainder is 0 for 0, 500 and so on up to 4,500, so ten files hold the word and 4,990 hold
  // the long text. Files are spread over 50 folders.
  const root = temporaryFolder(
    Object.fromEntries(times(5_000, (n) => [`${n % 50}/${n}.md`, n % 500 ? text : 'Sorghum'])),
  );
  expect(await searchWorkspace(root, 'sorghum')).toHaveLength(10);
  // The tool is told to ignore case and to stop at the first match in each file, which suits a
  // lower-case query for "Sorghum" and ten expected results.
  await compare('search through 5,000 files', () => searchWorkspace(root, 'sorghum'), 'rg', [
    '-i',
    '-m1',
    'sorghum',
    root,
  ]);
});

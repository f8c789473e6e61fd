/*
 * Tests the builders of reports, workbooks and slides, mostly by writing a file and reading it
 * back. `written` creates the file in a temporary folder, unzips it, checks its parts and returns
 * their markup by name; the tests then pick values out with `found`. Refusals call the builders
 * directly, and sheet layout and sheet names are tested on the functions that make them, without a
 * file. The last block converts finished files with LibreOffice and is skipped where a needed
 * program is missing.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { describe, expect, test } from 'vitest';
import { openPromise } from 'yauzl';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import {
  createAcademicPresentation,
  createDataWorkbook,
  createProfessionalDocument,
  type OutputInput,
} from './office-files.ts';
import { buildPresentation } from './office/presentation.ts';
import { buildDocument } from './office/word-document.ts';
import { buildWorkbook, safeSheetNames } from './office/workbook.ts';
import { columnName, workbookSheetXml } from './office/worksheet.ts';
import { readWellFormedXml } from './svg/well-formed-xml.ts';
import { convertWithOffice, hasProgram, printedText, trialReport, trialSlides, trialWorkbook } from './testing.ts';

/**
 * Repeats one reference, not copies of the item.
 */
const times = <Item>(length: number, item: Item) => Array.from({ length }, () => item);
/**
 * Gives the first group of each match, or `undefined` where an optional group took no part. The
 * pattern needs the `g` flag, or `matchAll` throws. A part that does not exist reads as empty
 * markup.
 */
const found = (markup = '', pattern: RegExp) => [...markup.matchAll(pattern)].map((match) => match[1]);

/** Every part is checked to be well-formed, and every relationship to lead to a part. */
async function written<Result>(create: (root: string, input: OutputInput) => Promise<Result>, input: OutputInput) {
  const root = temporaryFolder();
  const result = await create(root, input);
  const file = join(root, input.path);
  const zip = await openPromise(file);
  const parts: Record<string, string> = {};
  // Parts are added in archive order, and the workbook test relies on that when it compares the
  // keys. Names that end in a slash are folders.
  for await (const entry of zip.eachEntry()) {
    if (!entry.fileName.endsWith('/')) parts[entry.fileName] = await text(await zip.openReadStreamPromise(entry));
  }
  for (const [name, markup] of Object.entries(parts)) {
    expect(readWellFormedXml(markup.replace(/^<\?xml[^>]*>/, '')), name).toBeDefined();
    // Targets are relative to the folder above `_rels`: from `xl/_rels/workbook.xml.rels`,
    // `worksheets/sheet1.xml` leads to `xl/worksheets/sheet1.xml`. The array makes
    // `toHaveProperty` take the path as one key; in a plain string the dots would mean nesting.
    for (const target of found(markup, /Target="([^"]+)"/g))
      expect(parts).toHaveProperty([join(name, '../..', `${target}`)]);
  }
  return { result, file, parts };
}

describe('refusals', () => {
  const [report, workbook, deck] = [trialReport, trialWorkbook, trialSlides];
  const rowsOf = (rows: unknown) => ({ ...workbook, sheets: [{ columns: ['a'], rows }] });
  // The slide under test comes second, because the first is laid out as a cover, which shows no
  // bullets.
  const laterSlide = (slide: object) => ({ ...deck, slides: [{ title: '一' }, { title: '二', ...slide }] });
  const empty = '成果内容不能留空。';

  // Many cases go one past a limit, such as 301 characters or 81 sections. Two hold two faults and
  // so fix the order of the checks: a title that is too long is reported before the missing
  // sections, and a blank section before the 501 references. The 100,000 empty rows exceed their
  // limit through the header row that `columns` adds.
  test.each<[(input: OutputInput) => Promise<unknown>, OutputInput, string]>([
    [buildDocument, { ...report, path: '.docx' }, '目标路径必须使用 .docx 扩展名。'],
    [buildDocument, { ...report, title: '题'.repeat(301), sections: [] }, '单个文本字段不能超过 300 个字符。'],
    [buildDocument, { ...report, title: ' \0\u3000' }, empty],
    [buildDocument, { ...report, sections: times(81, { content: 'a' }) }, 'DOCX 需包含 1–80 个正文节。'],
    [buildDocument, { ...report, sections: [{ content: ' ' }], references: times(501, 'a') }, empty],
    [buildDocument, { ...report, references: times(501, 'a') }, '参考文献不能超过 500 条。'],
    [buildWorkbook, { ...workbook, sheets: times(31, { rows: [] }) }, 'XLSX 需包含 1–30 个工作表。'],
    [buildWorkbook, rowsOf(times(100_000, [])), '单次生成的工作簿不能超过 100000 行。'],
    [buildWorkbook, rowsOf([times(301, 1)]), '工作表行数据格式无效或列数超过 300。'],
    [buildWorkbook, rowsOf([['字'.repeat(32_768)]]), '单个文本字段不能超过 32767 个字符。'],
    [buildPresentation, { ...deck, slides: times(81, { title: 'a' }) }, 'PPTX 需包含 1–80 页幻灯片。'],
    [buildPresentation, { ...deck, author: ' ', affiliation: '' }, empty],
    [buildPresentation, laterSlide({ leftTitle: ' ', leftBullets: ['a'] }), empty],
    [buildPresentation, laterSlide({ rightBullets: ['a'.repeat(801)] }), '单个文本字段不能超过 800 个字符。'],
  ])('case %#', async (build, input, message) => {
    await expect(build(input)).rejects.toThrow(message);
  });

  // The first call is refused for its content and the second for its path; neither may leave a
  // file or folder in the root. `toThrow` accepts a part of the message.
  test('leave the workspace empty', async () => {
    const root = temporaryFolder();
    await expect(createAcademicPresentation(root, laterSlide({ bullets: [''] }))).rejects.toThrow(empty);
    await expect(createDataWorkbook(root, { ...workbook, path: '../a.xlsx' })).rejects.toThrow('路径超出');
    expect(readdirSync(root)).toEqual([]);
  });
});

test('a report has its headings, lists and properties', async () => {
  // The folder does not exist yet and the extension is in capitals. Both are accepted, and the
  // path comes back as it was given.
  const { result, parts } = await written(createProfessionalDocument, { ...trialReport, path: '成果/报告.DOCX' });
  expect(result).toMatchObject({ path: '成果/报告.DOCX', sections: 3 });
  const body = parts['word/document.xml'];
  expect(found(body, /pStyle w:val="(Title|Heading\d)"/g)).toEqual([
    'Title',
    'Heading1',
    'Heading2',
    'Heading3',
    'Heading1',
  ]);
  // Each match runs from a `w:numId` to the first text after it, so this lists the items that are
  // numbered or bulleted, in order.
  expect(found(body, /<w:numId .*?<w:t [^>]*>([^<]*)/g)).toEqual(['整地', '播种', '施肥', '基肥', '取土', '风干过筛']);
  expect(parts['docProps/core.xml']).toContain('<dc:creator>张三</dc:creator>');
  // With the rule `auto`, `w:line` is a multiple of the normal line height and not a fixed height.
  expect(`${body}${parts['word/styles.xml']}`).not.toMatch(/w:line="\d+"(?! w:lineRule="auto")/);
  // The inner lookahead stops at the end of a style, so the value is refused within the three
  // heading styles only.
  expect(parts['word/styles.xml']).not.toMatch(/styleId="Heading[123]"(?:(?!<\/w:style>).)*2E74B5/);
});

test('a report has its tables, the numbers of its text and references to be found', async () => {
  // Covers an escaped bar, a bar inside backticks, a short row, a line without a bar that ends the
  // table, and asterisks that must survive as text. The `N180` row has three cells, so the header
  // and the other rows are filled up to three.
  const tables = '处理 | 产量\n:-: | --:\nN0 \\| 对照 | 5.12\nN180 | `a|b` | 多\n平均|\n注\n|r|\n|-|\n|0.72**|';
  // Only `1.` and `2.` count as a list. `2023.` and `4.` do not continue the numbering and must
  // stay as written, like the leading asterisk.
  const steps = '1. 整地\n2023. 年度\n2. 播种\n4. 收获\n* 表示差异显著\n见 [1]。';
  const { parts } = await written(createProfessionalDocument, {
    ...trialReport,
    sections: [{ content: tables }, { content: steps }],
    references: ['甲', '[2] 乙'],
  });
  const body = parts['word/document.xml'] ?? '';
  // Goes from rows to cells to text runs, and joins the runs because one cell may hold several.
  const rows = found(body, /<w:tr>(.*?)<\/w:tr>/g).map((row) =>
    found(row, /<w:tc>(.*?)<\/w:tc>/g).map((cell) => found(cell, /<w:t [^>]*>([^<]*)/g).join('')),
  );
  expect(rows).toEqual([
    ['处理', '产量', ''],
    ['N0 | 对照', '5.12', ''],
    ['N180', '`a|b`', '多'],
    ['平均', '', ''],
    ['r'],
    ['0.72**'],
  ]);
  expect(found(body, /<w:jc w:val="(\w+)"\/><\/w:pPr><w:r><w:(?:rPr|t)/g)).toContain('right');
  // The lookahead singles out the last table, which must be followed by a paragraph.
  expect(body).toMatch(/<\/w:tbl><w:p>(?!.*<w:tbl>)/);
  // The note right after a table is set off by 240 twentieths of a point, which is 12 pt.
  expect(body).toMatch(/<\/w:tbl><w:p><w:pPr><w:spacing [^>]*w:before="240"(?:(?!<w:p>).)*>注</);
  expect(found(body, /<w:numId .*?<w:t [^>]*>([^<]*)/g)).toEqual(['整地', '播种']);
  for (const text of ['2023. 年度', '4. 收获', '* 表示差异显著', '[1] 甲', '[2] 乙'])
    expect(body).toContain(`>${text}<`);
});

describe('a workbook', () => {
  const sheetOf = (rows: unknown[][], hasHeader = false) =>
    workbookSheetXml({ name: '', rows, hasHeader, freezeHeader: true });

  test('lists its parts in order and counts its header rows', async () => {
    const { result, parts } = await written(createDataWorkbook, trialWorkbook);
    expect(result).toMatchObject({ sheets: 1, rows: 5 });
    expect(Object.keys(parts).join(' ')).toBe(
      '[Content_Types].xml _rels/.rels xl/workbook.xml xl/_rels/workbook.xml.rels xl/styles.xml xl/worksheets/sheet1.xml docProps/core.xml docProps/app.xml',
    );
    expect(parts['docProps/core.xml']).toContain('<dc:title>数据.xlsx</dc:title>');
  });

  test('keeps the type of each value', () => {
    // The group holds what follows the style number, up to the end of the cell. Negative zero
    // loses its sign, null leaves an empty cell, a text with an outer blank needs `xml:space`, and
    // infinity is written as text, since a number cell cannot hold it.
    expect(
      found(sheetOf([[-0, 1e21, true, null, ' 3<', Number.POSITIVE_INFINITY]]), /<c r="\w1" s="\d"(\/>|.*?<\/c>)/g),
    ).toEqual([
      '><v>0</v></c>',
      '><v>1e+21</v></c>',
      ' t="b"><v>1</v></c>',
      '/>',
      ' t="inlineStr"><is><t xml:space="preserve"> 3&lt;</t></is></c>',
      ' t="inlineStr"><is><t>Infinity</t></is></c>',
    ]);
    // Indexes start at 0, and the letters have no zero digit: `Z` (25) is followed by `AA` (26),
    // and `ZZ` (701) by `AAA` (702).
    expect([0, 25, 26, 701, 702].map(columnName)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']);
  });

  test('sets a heading over its numbers', () => {
    const sheet = sheetOf(
      [
        ['处理', '产量', 'pH'],
        ['N0', 5.12, '未检出'],
        ['N90', 6, 7.1],
        ['N180', null, 8],
      ],
      true,
    );
    // The styles run from A1 to C1, then from A2 to C2. `pH` gets the same style 3 as `产量`
    // although one of its values is text; that cell itself has style 0, like the other text.
    expect(found(sheet, /<c r="\w[12]" s="(\d)"/g)).toEqual(['1', '3', '3', '0', '2', '0']);
  });

  test('fits columns to their longest text and rows to their lines', () => {
    const sheet = sheetOf([['a', '土壤有机碳含量'], [1], [2, '', '字'.repeat(50)], ['甲\n乙']], true);
    expect(found(sheet, / width="(\d+)"/g)).toEqual(['10', '19', '42']);
    // The row with 50 characters wraps in its column and gets 50, the cell with a line break gets
    // 34, and the plain row sets no height.
    expect(found(sheet, /<row r="\d"(?: ht="(\d+)")?/g)).toEqual(['24', undefined, '50', '34']);
    expect(sheet).toContain('state="frozen"');
    // Page setup follows the width: three columns fit a portrait page, ten such texts a landscape
    // one, and sixty are not scaled at all. A sheet without rows still names the range `A1:A1` and
    // has no frozen pane.
    expect(sheet).toMatch(/fitToPage="1"[^]*orientation="portrait" fitToWidth="1" fitToHeight="0"/);
    const wide = (count: number) => sheetOf([Array.from({ length: count }, () => '土壤有机碳')]);
    expect(wide(10)).toMatch(/fitToPage="1".*orientation="landscape" fitToWidth="1"/);
    expect(wide(60)).not.toContain('fitTo');
    expect(sheetOf([])).toMatch(/"A1:A1".*workbookViewId="0"><\/sheetView>.*width="42".*"A1:A1"/);
  });

  // Names are compared without regard to case, and a name with nothing usable becomes `Sheet` with
  // its position. A repeated name is shortened to make room for its suffix. Quotes at the ends go
  // even after the cut: 30 letters and `'y` are cut to 31 characters, then lose the quote.
  test.each([
    [
      ['Data', 'data', 'DATA'],
      ['Data', 'data-2', 'DATA-3'],
    ],
    [
      ['Sheet2', '', '[?]', 'a/b:c'],
      ['Sheet2', 'Sheet2-2', 'Sheet3', 'a b c'],
    ],
    [times(2, 'x'.repeat(40)), ['x'.repeat(31), `${'x'.repeat(28)}-2`]],
    [
      [" 'it's' ", `${'x'.repeat(30)}'y`, "''"],
      ["it's", 'x'.repeat(30), 'Sheet3'],
    ],
  ])('names the sheets %j', (given, names) => {
    expect(safeSheetNames(given.map((name) => ({ name })))).toEqual(names);
  });
});

test('slides show what fits their kind and report the points that they leave out', async () => {
  // One slide for each case: a cover, more points than fit, two columns beside an unused
  // `bullets`, a subtitle that stands in for missing bullets, and an empty list that keeps the
  // subtitle from doing so.
  const slides = [
    { title: '封面', bullets: ['不显示'] },
    { title: '单栏', bullets: times(19, '点'), sourceNote: ' ' },
    { title: '双栏', leftBullets: ['左'], bullets: ['不显示'], sourceNote: '表 1' },
    { title: '副题', subtitle: '唯一要点' },
    { title: '空白', subtitle: '不显示', bullets: [] },
  ];
  const { result, parts } = await written(createAcademicPresentation, { ...trialSlides, slides });
  // `notShown` counts slides from 1. The second is listed because 18 of its 19 points are shown;
  // the fifth is not, as it has no points to lose.
  expect(result).toMatchObject({ slides: 5, notShown: [1, 2, 3] });
  expect(slides.map((_, index) => found(parts[`ppt/slides/slide${index + 1}.xml`], /<a:t>([^<]*)/g))).toEqual([
    ['封面', '张三 · 某农业大学', '01'],
    ['单栏', ...times(18, '点'), '02'],
    ['双栏', '左', '来源：表 1', '03'],
    ['副题', '唯一要点', '04'],
    ['空白', '05'],
  ]);
  // Shape ids must be unique within a slide; here they run from 1 without a gap.
  expect(found(parts['ppt/slides/slide3.xml'], /cNvPr id="(\d+)"/g)).toEqual(['1', '2', '3', '4', '5', '6', '7']);
});

describe.skipIf(!hasProgram('soffice', '--version') || !hasProgram('pdftotext', '-v'))(
  'LibreOffice',
  { timeout: 120_000 },
  () => {
    test('numbers the lists of a report as its text does', async () => {
      const { file } = await written(createProfessionalDocument, trialReport);
      const shown = readFileSync(join(await convertWithOffice(file, 'txt:Text (encoded):UTF8'), '报告.txt'), 'utf8');
      // Blanks are collapsed so that only the order counts. The second list has to start at 1
      // again.
      expect(shown.replace(/\s+/g, ' ')).toMatch(
        /2022、2023 两年降水.* 2\.5 t\/ha.* 1\. 整地 2\. 播种 3\. 施肥.* -追肥.* 1\. 取土.* 2\. 风干过筛/,
      );
    });

    test('finds every value of a workbook', async () => {
      const { file } = await written(createDataWorkbook, trialWorkbook);
      const folder = await convertWithOffice(file, 'csv:Text - txt - csv (StarCalc):44,34,76');
      expect(readFileSync(join(folder, '数据.csv'), 'utf8')).toMatch(
        /^施氮量（kg\/ha）,产量,倒伏,备注\n0,5.12,\w+,\n90,6.84,\w+,p < 0.05\n/,
      );
    });

    test('prints every slide', async () => {
      const { file } = await written(createAcademicPresentation, trialSlides);
      // `pdftotext` ends each page with a form feed, so the pattern expects the numbers 01 to 03
      // at the foot of three pages.
      expect(await printedText(file)).toMatch(/01\s*\f[^]*N180 & N270[^]*02\s*\f[^]*03\s*\f$/);
    });
  },
);

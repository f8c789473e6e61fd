/*
 * Feeds fixtures and small archives built in memory to readProfessionalDocument and compares the
 * returned text, structure, warnings and truncated flag with fixed expectations. A case built with
 * zipOf holds just the XML parts it is about, so the reader has to cope when the other parts are
 * absent. Page text, radical replacement and rasterising are also tested by direct calls, without
 * going through the document reader. The expected strings pin blank lines, marks and messages to
 * the character, so a change of wording or layout in a reader has to be matched here. The cases
 * share helpers but no state.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, PDFDocument, type SKRSContext2D } from '@napi-rs/canvas';
import { describe, expect, test } from 'vitest';
import type { DocumentReadOptions } from '../../contracts/workspace.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { readProfessionalDocument, renderPdfPages } from './document-reader.ts';
import { fixture, fixturePath, pdfOf, workbookParts, zipOf } from './fixtures/documents.ts';
import { pdfText } from './pdf/page-text.ts';
import { withoutRadicals } from './pdf/radicals.ts';

const readFixture = (name: string, options?: DocumentReadOptions) =>
  readProfessionalDocument(fixturePath(name), options);
/**
 * The name matters as much as the bytes, because the reader takes a path and picks the format by
 * its extension.
 */
const readBytes = (name: string, bytes: Buffer | string, options?: DocumentReadOptions) =>
  readProfessionalDocument(join(temporaryFolder({ [name]: bytes }), name), options);
/**
 * The upper-case extension makes these cases also depend on extensions being matched without
 * regard to case. The body goes in as raw XML, so a caller can pass malformed markup.
 */
const readWord = async (body: string, options?: DocumentReadOptions) =>
  readBytes(
    'A.DOCX',
    await zipOf({ 'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>` }),
    options,
  );
/**
 * The text is not escaped; a caller that needs & or < has to write the entity itself.
 */
const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;

describe('entry', () => {
  test('refuses what it cannot or must not read', async () => {
    // The slash in the key makes folder.pdf a directory, so a folder with a readable extension
    // gets as far as the check for ordinary files.
    const folder = temporaryFolder({ 'folder.pdf/a': '' });
    // The link leads to a readable document, so the refusal can only come from the link itself.
    symlinkSync(fixturePath('trial.docx'), join(folder, 'link.docx'));
    const refusals = {
      'a.ppt': '旧版二进制',
      a: '深度文档读取支持',
      'link.docx': '符号链接',
      'folder.pdf': '不是普通文档',
      'gone.pdf': 'ENOENT',
    };
    // Neither a.ppt nor a exists in the folder, yet both are refused for their extension, so that
    // check comes before the disk is asked. gone.pdf passes it and fails with ENOENT.
    for (const [name, message] of Object.entries(refusals)) {
      await expect(readProfessionalDocument(join(folder, name))).rejects.toThrow(message);
    }
    await expect(readFixture('trial.docx', { maxChars: 1999 })).rejects.toThrow('2,000–240,000');
    // A ZIP keeps its directory at the end, so the cut leaves a valid beginning without the index
    // of its parts. It must give the same message as bytes that were never an archive.
    const cutShort = fixture('trial.docx').subarray(0, 3_000);
    for (const bytes of ['no archive', cutShort]) {
      await expect(readBytes('a.xlsx', bytes)).rejects.toThrow('此文件已损坏，或不是有效的 Office 文档');
    }
    // These leading bytes alone must lead to the password message and not to the one for a damaged
    // archive.
    await expect(readBytes('a.docx', Buffer.from('d0cf11e0a1b11ae1', 'hex'))).rejects.toThrow('此文件带有密码');
    // A sound Word archive under a .pptx name goes to the PPTX reader, which misses its own parts.
    await expect(readBytes('a.pptx', fixture('trial.docx'))).rejects.toThrow('PPTX 缺少');
  });

  test('a stop ends a read that is under way', async () => {
    const stop = new AbortController();
    const reading = readProfessionalDocument(fixturePath('printed.pdf'), {}, stop.signal);
    // The stop comes in the same turn as the call, before the promise can settle, so the read has
    // to reject and may not deliver a late result.
    stop.abort();
    await expect(reading).rejects.toMatchObject({ name: 'AbortError', message: '文档读取已停止。' });
  });

  // A paragraph is followed by two line breaks, which count towards the limit: 1998 + 2 = 2000
  // just fits, while 1999 + 2 = 2001 loses one character and sets truncated.
  test.each([
    [1998, false],
    [1999, true],
  ])('a paragraph of %i characters is cut at 2,000: %s', async (length, truncated) => {
    const result = await readWord(paragraph('土'.repeat(length)), { maxChars: 2000 });
    // Without a heading the title comes from the paragraph and is cut at 160 characters, whatever
    // maxChars allows.
    expect([result.text.length, result.truncated, result.title?.length]).toEqual([2000, truncated, 160]);
  });

  test('a part is refused at its limit, whatever size it declares', async () => {
    // Three MiB of spaces compress to almost nothing, so only the unpacked size can reveal that
    // the part is over its limit of 2 MB.
    const bytes = await zipOf({ 'word/document.xml': '<w:body/>', 'docProps/core.xml': ' '.repeat(3 * 2 ** 20) });
    await expect(readBytes('a.docx', bytes)).rejects.toThrow('docProps/core.xml 超过 2 MB 上限。');
    // In a ZIP directory entry the unpacked size stands 24 bytes after the signature. The last
    // entry belongs to docProps/core.xml, because that part was added last.
    const declaredSizeAt = bytes.lastIndexOf('PK\x01\x02') + 24;
    bytes.writeUInt32LE(10, declaredSizeAt);
    // With 10 bytes declared, the check of the declared size passes. The other message shows that
    // the limit is also enforced while unpacking.
    await expect(readBytes('a.docx', bytes)).rejects.toThrow('docProps/core.xml 解压后超过 2 MB 上限。');
  });
});

describe('DOCX', () => {
  test('a heading is known by the name of its style, whatever its id', async () => {
    // "toc 2" and "标题栏" resemble heading names but must stay plain text. The ids 1 and a3 say
    // nothing of a heading, so only the style's name can give their levels.
    const names = { 1: 'heading 1', 2: 'toc 2', a3: '标题 3', a4: '标题栏' };
    const styles = Object.entries(names).map(
      ([id, name]) => `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/></w:style>`,
    );
    // Heading9 has no entry in styles.xml, so its id has to serve, and level 9 is held to six
    // marks. Each paragraph's text is its style id, which shows in the output which style was
    // applied.
    const body = [...Object.keys(names), 'Heading9'].map(
      (id) => `<w:p><w:pPr><w:pStyle w:val="${id}"/></w:pPr><w:r><w:t>${id}</w:t></w:r></w:p>`,
    );
    const parts = { 'word/document.xml': body.join(''), 'word/styles.xml': `<w:styles>${styles.join('')}</w:styles>` };
    const { text } = await readBytes('a.docx', await zipOf(parts));
    expect(text.trim().split('\n\n')).toEqual(['# 1', '2', '### a3', 'a4', '###### Heading9']);
  });

  test('an item of a list keeps the mark that Word draws before it', async () => {
    // The position of a level in the arguments becomes its w:ilvl, counted from 0, whereas the
    // placeholders in a pattern count from 1: %2 is the number of level 1.
    const outline = (id: string, ...levels: [format: string, pattern: string][]) => {
      const rules = levels.map(
        ([format, pattern], level) =>
          `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${pattern}"/></w:lvl>`,
      );
      return `<w:abstractNum w:abstractNumId="${id}">${rules.join('')}</w:abstractNum>`;
    };
    const list = (id: string, outlineId: string, override = '') =>
      `<w:num w:numId="${id}"><w:abstractNumId w:val="${outlineId}"/>${override}</w:num>`;
    // Lists 1, 2 and 3 share outline 0 and so share its counters; only list 3 carries this
    // override and starts again at 1.
    const restart = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>';
    const numbering = [
      outline('0', ['decimal', '%1.'], ['decimal', '%1.%2'], ['lowerLetter', '%3)']),
      outline('1', ['bullet', '●']),
      outline('2', ['chineseCountingThousand', '%1、']),
      list('1', '0'),
      list('2', '0'),
      list('3', '0', restart),
      list('4', '1'),
      list('5', '2', restart.replace('startOverride w:val="1"', 'startOverride w:val="20"')),
    ];
    // Each item is a list id and a level. The second "1 0" gives 2. and resets the level below, so
    // the next "1 1" is 2.1 and not 2.3. "2 0" continues the shared outline with 3., and the two
    // items of list 3 give 1. and 2.
    const items = ['1 0', '1 1', '1 2', '1 1', '1 0', '1 1', '2 0', '3 0', '3 0', '4 0', '5 0', '5 0', '0 0', '9 0'];
    const body = items.map((place) => {
      const [listId, level] = place.split(' ');
      const properties = `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${listId}"/></w:numPr>`;
      return `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>项</w:t></w:r></w:p>`;
    });
    const parts = {
      'word/document.xml': body.join(''),
      'word/numbering.xml': `<w:numbering>${numbering.join('')}</w:numbering>`,
    };
    const { text } = await readBytes('a.docx', await zipOf(parts));
    // These marks run parallel to items. List 5 starts at 20 and counts in Chinese numerals. List
    // id 0 means no numbering and gives no mark, while the undefined list 9 still gets a dash, so
    // that the item is recognisable as one.
    const marks = [
      '1. ',
      '1.1 ',
      'a) ',
      '1.2 ',
      '2. ',
      '2.1 ',
      '3. ',
      '1. ',
      '2. ',
      '- ',
      '二十、 ',
      '二十一、 ',
      '',
      '- ',
    ];
    expect(text.trim().split('\n\n')).toEqual(marks.map((mark) => `${mark}项`));
  });

  test('characters of the Symbol font are read', async () => {
    const symbol = (place: string, font = 'Symbol') => `<w:sym w:font="${font}" w:char="${place}"/>`;
    const others = ['F0B4', 'F0BB', '0044', 'F05A', 'F07E', 'F0FF'].map((place) => symbol(place)).join('');
    // The Wingdings character leaves nothing in the output: its code must not be looked up in the
    // table for Symbol.
    const run = `${symbol('F0A8', 'Wingdings')}<w:t>10</w:t>${symbol('F0B1')}<w:t>2 </w:t>${symbol('F06D')}<w:t>g</w:t>`;
    expect((await readWord(`<w:p><w:r>${run}${others}</w:r></w:p>`)).text).toBe('10±2 μg×≈ΔΖ∼\ufffd\n\n');
  });

  test('each figure stands under its heading, also beside cells that span columns', async () => {
    const cell = (text: string, properties = '') => `<w:tc>${properties}${paragraph(text)}</w:tc>`;
    const spanning = '<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>';
    // The nested cell's gridSpan belongs to the inner table. Were it applied to the outer cell,
    // 98.2 would move one column too far to the right.
    const inner = `<w:tc><w:tbl><w:tr>${cell('内', spanning)}</w:tr></w:tbl></w:tc>`;
    // The second row has three cells for four headings; its spanning cell is followed by an empty
    // one, which keeps 7465 under 产量. In the third row gridBefore stands for two empty cells at
    // the start.
    const rows = [
      cell('地点') + cell('处理') + cell('产量') + cell('残留'),
      cell('平均', spanning) + cell('7465') + cell('107.1'),
      `<w:trPr><w:gridBefore w:val="2"/></w:trPr>${inner}${cell('98.2')}`,
    ];
    const { text } = await readWord(`<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`);
    // Title, blank line, headings and separator take indexes 0 to 3, so the two body rows are at 4
    // and 5.
    expect(text.split('\n').slice(4, 6)).toEqual(['| 平均 |  | 7465 | 107.1 |', '|  |  | 内 | 98.2 |']);
  });

  test('a raised number is kept apart from the digit before it', async () => {
    const run = (text: string, format = '') => `<w:r><w:rPr>${format}</w:rPr><w:t>${text}</w:t></w:r>`;
    const raised = (text: string) => run(text, '<w:vertAlign w:val="superscript"/>');
    const lowered = run('2', '<w:vertAlign w:val="subscript"/>');
    // rPrChange records the formatting before a tracked change. Its superscript is no longer in
    // force, so the text must read 15 and not 1^5.
    const formerlyRaised = run('5', '<w:rPrChange><w:rPr><w:vertAlign w:val="superscript"/></w:rPr></w:rPrChange>');
    // Adjoining raised runs share one caret, so 10, − and 6 become 10^−6. The 2 after m gets none
    // because no digit precedes it, nor does ** because it is not a number. The lowered 2 after 7
    // is joined without a mark.
    const runs = [
      run('10'),
      raised('−'),
      raised('6'),
      run(' m'),
      raised('2'),
      run('，0.72'),
      raised('**'),
      run('，1'),
      formerlyRaised,
      run('，7'),
      lowered,
    ];
    expect((await readWord(`<w:p>${runs.join('')}</w:p>`)).text).toBe('10^−6 m2，0.72**，15，72\n\n');
  });

  test('a comment is read with the words that it is about', async () => {
    // The range marks stand between runs and share id 7 with the comment; the words between them
    // are quoted before its text.
    const mark = (place: string) => `<w:commentRange${place} w:id="7"/>`;
    const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
    const body = `<w:p>${run('全县共调查了')}${mark('Start')}${run('若干乡镇')}${mark('End')}${run('的麦田。')}</w:p>`;
    const { text } = await readBytes(
      'a.docx',
      await zipOf({
        'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>`,
        'word/comments.xml': `<w:comments><w:comment w:id="7">${paragraph('写清楚是哪几个')}</w:comment></w:comments>`,
      }),
    );
    expect(text).toContain('### 批注\n\n“若干乡镇”：写清楚是哪几个');
  });

  test('a real document reads back complete and in order', async () => {
    const { title, text, structure } = await readFixture('trial.docx');
    // Text box paragraphs follow the paragraph that holds the box, instead of splitting it. A pipe
    // inside a cell is escaped so that it does not open a new column. The last empty string comes
    // from the closing blank line.
    expect(text.split('\n\n')).toEqual([
      '# 试验概况',
      '取样深度 10-20 cm，pH < 7。',
      '框前文字框后文字',
      '文本框第一段',
      '文本框第二段',
      '- 冬小麦',
      '- 夏玉米',
      '### 表格 1',
      '| 处理 | 产量 / kg/亩 |\n| --- | --- |\n| N\\|0 | 412 |\n| 合并的说明 |  |',
      '结论：施氮增产。',
      '### 页眉',
      '表1\n2020年',
      '### 页脚',
      '农业资源研究室',
      '### 脚注',
      '按五点法取样。',
      '### 批注',
      '请核对单位。',
      '',
    ]);
    expect(title).toBe('氮肥试验报告');
    // The eight paragraphs are those of the body and the text boxes; text in table cells, headers,
    // footers, notes and comments is not counted.
    expect(structure).toMatchObject({ paragraphs: 8, headings: 1, tables: 1, tableRows: 3, comments: 1, headers: 1 });
  });

  test('ranges', async () => {
    // An end beyond the document is lowered to the last paragraph, 8. The table has no number of
    // its own and comes along with the paragraph after it, so the text begins with the table.
    const last = await readFixture('trial.docx', { start: 8, end: 50 });
    expect(last).toMatchObject({ truncated: true, warnings: ['本轮提取 DOCX 第 8–8 段；全文共 8 段。'] });
    expect(last.text).toMatch(/^### 表格 1/);
    await expect(readFixture('trial.docx', { start: 9 })).rejects.toThrow('DOCX 起始段落 9 超过文档总段落数 8。');
    await expect(readFixture('trial.docx', { start: 0 })).rejects.toThrow('DOCX 段落范围无效');
  });

  test('shows the result of revisions and fields, and decodes references once', async () => {
    const result = await readWord(
      `<w:p><w:pPr><w:rPr><w:del/></w:rPr></w:pPr><w:del><w:t>删</w:t></w:del><w:moveFrom><w:t>移</w:t></w:moveFrom>
      <w:instrText>PAGE</w:instrText><w:ins><w:t>&#x4E2D;&#20013;&amp;lt;&#x110000;</w:t></w:ins><w:tab/><w:t a=">">b</w:t>
      <w:br w:type='page'/><w:t>c</w:t><m:oMathPara><m:oMath/></m:oMathPara></w:p>`,
    );
    expect(result.text).toBe('中中&lt;\ufffd b\nc\n\n');
    // The equation counts once although oMath is nested in oMathPara, and the page break is found
    // although its attribute is in single quotes.
    expect(result.structure).toMatchObject({ equations: 1, pageBreaks: 1, trackedInsertions: 1, trackedDeletions: 2 });
    expect(result.warnings).toEqual([expect.stringContaining('字段代码')]);
  });

  test('a document of nothing but a long, nested table is read', async () => {
    const row = (content: string) => `<w:tr><w:tc>${content}</w:tc></w:tr>`;
    // The nested table is flattened into its cell, where a slash separates its text from the
    // paragraph after it.
    const nested = row(`<w:tbl>${row(paragraph('内'))}</w:tbl>${paragraph('外')}`);
    const { text, structure } = await readWord(`<w:tbl>${nested}${row(paragraph('x')).repeat(599)}</w:tbl>`);
    // The limit of 500 rows includes the first one, which serves as the heading: 1 + 499 are
    // shown, while tableRows still reports all 600.
    expect(text).toBe(`### 表格 1\n\n| 内 / 外 |\n| --- |\n${'| x |\n'.repeat(499)}[表格仅展示前 500 行]\n\n`);
    expect(structure).toMatchObject({ paragraphs: 0, tableRows: 600 });
  });

  test('unclosed elements take linear time', async () => {
    // This is 3.9 million characters in which no paragraph is ever closed. A scan that searched to
    // the end again from each opening tag would take quadratic time and run into the test's time
    // limit.
    expect((await readWord('<w:p><w:t a="'.repeat(300_000))).itemCount).toBe(0);
  });
});

describe('PPTX', () => {
  test('a real deck reads back with titles and notes', async () => {
    // The third slide has no text, so its number stands in for the title.
    expect((await readFixture('trial.pptx')).text).toBe(
      '## 幻灯片 1：土壤肥力评价\n\n土壤肥力评价\n有机质\n全氮\n速效钾\n\n### 演讲者备注\n\n先讲取样方法。\n\n' +
        '## 幻灯片 2：施肥建议\n\n施肥建议\n\n## 幻灯片 3：幻灯片 3\n\n\n',
    );
    const first = await readFixture('trial.pptx', { end: 1, includeNotes: false });
    // itemCount is the size of the whole deck, and leaving out slides by choice does not count as
    // truncation.
    expect(first).toMatchObject({
      itemCount: 3,
      truncated: false,
      structure: { slides: [{ textBlocks: 3, hasNotes: false }] },
    });
    // Unlike the paragraph range of a DOCX, an end past the last slide is refused and not lowered.
    await expect(readFixture('trial.pptx', { end: 4 })).rejects.toThrow('幻灯片范围必须位于 1–3');
  });

  test('a table keeps its empty cells, and raised numbers are marked', async () => {
    const run = (text: string, baseline = 0) => `<a:r><a:rPr baseline="${baseline}"/><a:t>${text}</a:t></a:r>`;
    // An empty text gives a cell with an empty paragraph, which must still hold its column;
    // otherwise 412 would slide under 2023.
    const row = (...cells: string[]) =>
      `<a:tr>${cells.map((text) => `<a:tc><a:p>${text && run(text)}</a:p></a:tc>`).join('')}</a:tr>`;
    // A positive baseline raises the text and a negative one lowers it. Only the raised 6 is
    // marked, so the title reads 10^6 but CO2.
    const title = `<a:p>${run('10')}${run('6', 30_000)}${run(' 株 CO')}${run('2', -25_000)}</a:p>`;
    const deck = await zipOf({
      'ppt/presentation.xml': '',
      'ppt/slides/slide1.xml': `${title}<a:tbl>${row('处理', '2023', '2024')}${row('N0', '', '412')}</a:tbl>`,
    });
    const { text, structure } = await readBytes('a.pptx', deck);
    expect(text).toBe(
      '## 幻灯片 1：10^6 株 CO2\n\n10^6 株 CO2\n\n| 处理 | 2023 | 2024 |\n| --- | --- | --- |\n| N0 |  | 412 |\n\n\n',
    );
    // The title and the five filled cells make six text blocks; the empty cell is not counted.
    expect(structure).toMatchObject({ slides: [{ textBlocks: 6 }] });
  });

  // The first list names b before a, so slide10 comes first. With an empty list the numbers in the
  // file names decide, and 2 must precede 10, which sorting them as text would reverse.
  test.each([
    ['<p:sldId id="1" r:id="b"/><p:sldId id="2" r:id="a"/>', ['十', '二']],
    ['', ['二', '十']],
  ])('the slide list "%s" decides the order', async (list, titles) => {
    // One target is relative to the ppt folder and the other climbs out of it and back in; both
    // have to resolve to parts of the archive.
    const deck = await zipOf({
      'ppt/presentation.xml': list,
      'ppt/_rels/presentation.xml.rels':
        '<Relationship Id="a" Target="slides/slide2.xml"/><Relationship Id="b" Target="../ppt/slides/slide10.xml"/>',
      'ppt/slides/slide10.xml': '<a:p><a:t>十</a:t></a:p>',
      'ppt/slides/slide2.xml': '<a:p><a:t>二</a:t></a:p>',
    });
    expect((await readBytes('a.pptx', deck)).structure).toMatchObject({ slides: titles.map((title) => ({ title })) });
  });
});

describe('XLSX', () => {
  test('a real workbook reads back with formulas, merged cells and hidden sheets', async () => {
    const { text, structure } = await readFixture('trial.xlsx');
    // Row 4 is empty and skipped, but the last row keeps its number 5, so references such as B2:B3
    // still fit. A formula is shown with its stored result, and an error value is labelled as one.
    expect(text).toContain(
      '1\t小麦产量\t\t\n2\tN0\t412.5\t\n3\tN&P\t530\t\n5\t合计\t=SUM(B2:B3) → 942.5\t=B2/0 → [错误 #DIV/0!]\n',
    );
    expect(structure).toMatchObject({ sheets: [{ mergedRanges: ['A1:B1'], nonEmptyCells: 8, formulaCells: 2 }, {}] });
    // Sheet names are matched without regard to case or surrounding spaces, and the blank name is
    // ignored instead of being reported as unknown.
    expect((await readFixture('trial.xlsx', { sheetNames: [' notes', ''] })).text).toMatch(
      /^## 工作表：Notes（hidden）/,
    );
    await expect(readFixture('trial.xlsx', { sheetNames: ['x'] })).rejects.toThrow(
      '工作表“x”不存在。可用工作表：产量、Notes',
    );
  });

  test.each(['', 'x:'])('cells of every type, with the prefix "%s"', async (prefix) => {
    // The cells have no r attribute, so their order gives the position. Shared string 12 does not
    // exist and is shown as a placeholder, and the cell without a value keeps its column. The
    // shared formula has no text of its own, so just its value 2 appears.
    const rows = `<row><c t="s"><v>0</v></c><c t="s"><v>12</v></c><c t="s"></c><c t="b"><v>0</v></c></row>
      <row><c t="inlineStr"><is><t>a\nb</t></is></c><c><f>NOW()</f></c><c><f t="shared"/><v>2</v></c><c><v>8.3000000000000007</v></c></row>`;
    // Putting the prefix after each < and </ turns <row> into <x:row>; the output must be the same
    // as without it.
    const parts = Object.entries(workbookParts(rows, ['氮'])).map(([name, xml]) => [
      name,
      xml.replace(/<\/?/g, `$&${prefix}`),
    ]);
    const result = await readBytes('a.xlsm', await zipOf({ ...Object.fromEntries(parts), 'xl/vbaProject.bin': '' }));
    expect(result.text).toContain('行\tA\tB\tC\tD\n1\t氮\t[共享字符串 12]\t\tFALSE\n2\ta b\t=NOW()\t2\t8.3\n');
    expect(result).toMatchObject({ format: 'xlsx', title: 'a', warnings: [expect.stringContaining('VBA 宏')] });
  });

  test('raised numbers are marked in shared and in inline texts', async () => {
    // The same runs are wrapped in si for the shared table and in is for the inline cell, so both
    // ways must give 7420^1.
    const text = (tag: string) =>
      `<${tag}><r><t>7420</t></r><r><rPr><vertAlign val="superscript"/></rPr><t>1</t></r><r><t> kg</t></r></${tag}>`;
    const parts = workbookParts(`<row><c t="s"><v>0</v></c><c t="inlineStr">${text('is')}</c></row>`);
    const bytes = await zipOf({ ...parts, 'xl/sharedStrings.xml': `<sst>${text('si')}</sst>` });
    expect((await readBytes('a.xlsx', bytes)).text).toContain('\n1\t7420^1 kg\t7420^1 kg\n');
  });

  test('dates, times and percentages read as they are meant, other numbers as they are stored', async () => {
    // A number is the id of a built-in format, a string a custom code. The fraction of a serial is
    // the time of day, so 0.354166… × 24 = 8.5 gives 08:30. Format 46 counts elapsed hours, so
    // 1.2538… days are 30:05:30 and not 06:05:30. Letters in quotes or in [Red] must not turn a
    // number into a date. Decimals are not rounded to the format, as 1234.5678 shows, and 0 and -3
    // have no calendar date and stay as stored.
    const cases: [format: number | string, stored: string, shown: string][] = [
      [14, '45026', '2023-04-10'],
      [22, '45046.3784722222', '2023-04-30 09:05'],
      [20, '0.35416666666666669', '08:30'],
      [46, '1.2538194444444444', '30:05:30'],
      [10, '0.92300000000000004', '92.3%'],
      [31, '1', '1900-01-01'],
      ['yyyy"年"m"月"d"日";@', '45026.9', '2023-04-10'],
      ['[$-804]mmm', '45026', '2023-04-10'],
      ['yyyy\\-mm\\-dd hh:mm:ss.000', '45026.500005787', '2023-04-10 12:00:00.500'],
      ['mm:ss', '0.0087152777777777784', '00:12:33'],
      ['[Red]-0%;0%', '-0.07', '-7%'],
      ['0.0" m/s"', '8.3000000000000007', '8.3'],
      ['#,##0.00_);[Red]\\(#,##0.00\\)', '1234.5678', '1234.5678'],
      ['0.00E+00', '45026', '45026'],
      ['General', '45026', '45026'],
      ['yyyy/m/d', '0', '0'],
      ['yyyy/m/d', '-3', '-3'],
    ];
    // Custom ids are 200 plus the case's index, which keeps them apart from the built-in ids used
    // above. Quotes are escaped because the code sits in an attribute.
    const custom = cases.map(([format], n) =>
      typeof format === 'string'
        ? `<numFmt numFmtId="${200 + n}" formatCode="${format.replaceAll('"', '&quot;')}"/>`
        : '',
    );
    // The nth xf belongs to the cell with s="n", so the cases, styles and rows have to stay in the
    // same order.
    const styles = cases.map(([format], n) => `<xf numFmtId="${typeof format === 'string' ? 200 + n : format}"/>`);
    const rows = cases.map(([, stored], n) => `<row><c s="${n}"><v>${stored}</v></c></row>`);
    // The xf in cellStyleXfs is a decoy: a cell's s counts within cellXfs alone, and including
    // this one would shift all the formats by one.
    const parts: Record<string, string> = {
      ...workbookParts(rows.join('')),
      'xl/styles.xml': `<styleSheet><numFmts>${custom.join('')}</numFmts><cellStyleXfs><xf numFmtId="9"/></cellStyleXfs>
        <cellXfs>${styles.join('')}</cellXfs></styleSheet>`,
    };
    const shown = ({ text }: { text: string }) => [...text.matchAll(/^\d+\t(.*)$/gm)].map(([, cell]) => cell);
    expect(shown(await readBytes('a.xlsx', await zipOf(parts)))).toEqual(cases.map(([, , text]) => text));

    // In the 1904 date system a serial lies 1462 days later, so 45026 moves from 2023-04-10 to
    // 2027-04-11. A bare time such as 08:30 does not move.
    const since1904 = parts['xl/workbook.xml']?.replace('<sheets>', '<workbookPr date1904="1"/>$&') ?? '';
    const [date, , time] = shown(await readBytes('a.xlsx', await zipOf({ ...parts, 'xl/workbook.xml': since1904 })));
    expect([date, time]).toEqual(['2027-04-11', '08:30']);
  });

  test('the rest of a long sheet is announced and read by its row numbers', async () => {
    // Row 1 holds 1.5 and row 300 holds 300.5, so a value under the wrong row number would show.
    // Column A is empty, hence the two tabs in the pattern below.
    const rows = Array.from({ length: 300 }, (_, n) => `<row><c r="B${n + 1}"><v>${n + 1.5}</v></c></row>`).join('');
    const bytes = await zipOf(workbookParts(rows));
    const read = async (options?: DocumentReadOptions) => {
      const { text, truncated } = await readBytes('a.xlsx', bytes, options);
      const numbers = [...text.matchAll(/^(\d+)\t\t(.+)$/gm)].map(([, row, cell]) => `${row} ${cell}`);
      return [numbers[0], numbers.at(-1), truncated, /\[此表到第 300 行，(.+)；/.exec(text)?.[1]];
    };
    // Without a range a sheet stops after 250 rows and is marked as truncated; the notice tells
    // which rows were shown.
    expect(await read()).toEqual(['1 1.5', '250 250.5', true, '以上为第 1–250 行']);
    expect(await read({ start: 251 })).toEqual(['251 251.5', '300 300.5', false, '以上为第 251–300 行']);
    // An end past the last row is accepted, and as the whole sheet was shown there is no notice.
    expect(await read({ end: 400 })).toEqual(['1 1.5', '300 300.5', false, undefined]);
    // A start past the last row is not an error either; the notice says that the chosen rows are
    // empty.
    expect(await read({ start: 301 })).toEqual([undefined, undefined, false, '所选的行没有内容']);
    // No figure is torn where the characters run out.
    expect(await read({ end: 300, maxChars: 2_000 })).toEqual(['1 1.5', '154 154.5', true, '以上为第 1–154 行']);
    await expect(read({ start: 9, end: 8 })).rejects.toThrow('行号范围必须位于 1–1048576');
  });

  test('columns that are left out are counted', async () => {
    // BR is column 70 (2 × 26 + 18) and BH, the last one listed, is column 60. The only value is
    // therefore left out of the text, but it still counts in nonEmptyCells and sets truncated.
    const read = await readBytes('a.xlsx', await zipOf(workbookParts('<row><c r="BR1"><v>1</v></c></row>')));
    expect(read.text).toMatch(/\tBH\n1\t+\n```\n\[此表到 BR 列，只列出前 60 列\]\n/);
    expect(read).toMatchObject({ truncated: true, structure: { sheets: [{ nonEmptyCells: 1, maxColumn: 70 }] } });
  });
});

describe('PDF', () => {
  test('a PDF printed by a browser reads back with real characters', async () => {
    expect(await readFixture('printed.pdf')).toMatchObject({
      title: '冬小麦试验',
      text:
        '## 第 1 页\n\n冬小麦氮肥试验\n华北平原的小麦产量随施氮量增加而提高。\nSoil samples were taken from 30 m² plots.\n\n' +
        '## 第 2 页\n\n第二页\n玉米生长良好，详见附录。\n\n',
      structure: {
        pages: [{}, { annotationTypes: { Link: 1 } }],
        outline: [{ depth: 0 }, { title: '第二页', depth: 1 }],
      },
      warnings: [],
    });
    // The radicals have code points of their own and must become the ordinary characters, or a
    // search for 小麦 would miss them. The ² has to survive, which rules out a general compatibility
    // normalisation: that would make it m2.
    expect(withoutRadicals('\u2f29\u2ee8\u2f3e，m²')).toBe('小麦户，m²');
  });

  test('large and small images are counted, each on its page', async () => {
    const document = new PDFDocument();
    // Each inner list is one page and its numbers are the sides of the pictures in pixels. All are
    // drawn at 100 by 100, so only the size of the source differs, and the empty second page must
    // report 0.
    for (const sides of [[600, 20, 700], [], [20], [600]]) {
      const context = document.beginPage(200, 200);
      for (const side of sides) {
        const picture = createCanvas(side, side);
        picture.getContext('2d').fillRect(0, 0, side, side / 2);
        (context as SKRSContext2D).drawImage(picture, 0, 0, 100, 100);
      }
      document.endPage();
    }
    const { structure } = await readBytes('a.pdf', document.close());
    expect(structure).toMatchObject({ pages: [3, 0, 1, 1].map((imageOperations) => ({ imageOperations })) });
  });

  test('scans, passwords and limits', async () => {
    expect(await readFixture('scan.pdf')).toMatchObject({
      text: '## 第 1 页\n\n[本页未提取到文本]\n\n',
      structure: { pages: [{ imageOperations: 1 }] },
      warnings: [expect.stringContaining('需要 OCR'), expect.stringContaining('可提取文本很少')],
    });
    await expect(readFixture('locked.pdf')).rejects.toThrow('PDF 已加密或需要密码');
    await expect(readFixture('printed.pdf', { end: 0 })).rejects.toThrow('页码范围必须位于 1–2');
    // The limit applies to the whole document, so asking for page 1 alone does not get a file of
    // 301 pages through.
    await expect(readBytes('a.pdf', pdfOf(Array(301).fill([])), { end: 1 })).rejects.toThrow('PDF 超过 300 页');
  });

  // The first item starts at 0 and is 10 wide, so it ends at x = 10. A gap of 3 gives a space and
  // one of 1.5 does not; a vertical shift of 5 stays on the line and one of 6 starts a new one.
  // The end-of-line flag on the second item adds nothing.
  test.each([
    [13, 0, false, 'a b'],
    [11.5, 0, false, 'ab'],
    [10, 5, false, 'ab'],
    [10, 6, false, 'a\nb'],
    [10, 0, true, 'ab'],
  ])('a second item at %d, %d (end of line: %s)', (x, y, hasEOL, expected) => {
    // The last two numbers of the transform are the x and y position; the 10 before them is the
    // vertical scale, which gives the text its size.
    const item = (str: string, ...position: number[]) => ({ str, transform: [1, 0, 0, 10, ...position], width: 10 });
    expect(pdfText([item('a', 0, 0), { ...item('b', x, y), hasEOL }])).toBe(expected);
  });

  test('pages are rendered within the limits of a profile', async () => {
    const bytes = fixture('printed.pdf');
    const limits = { maxRenderedPdfPages: 1, maxRenderDimension: 2000, maxRenderPixels: 1_500_000 };
    const { pages, rendered } = await renderPdfPages(bytes, limits);
    // A PNG stores its width as a big-endian integer at byte 16, so no decoder is needed.
    const widths = rendered.map((png) => png.readUInt32BE(16));
    // pages is the length of the document, 2, although only one page was rendered.
    expect([pages, widths]).toEqual([2, [840]]);
    // The pixel limit that lets one page through refuses two, and the call rejects instead of
    // returning the first page alone.
    await expect(renderPdfPages(bytes, { ...limits, maxRenderedPdfPages: 2 })).rejects.toThrow('渲染像素超过');
  });
});

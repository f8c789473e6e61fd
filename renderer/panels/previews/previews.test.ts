/*
 * Checks the previews through their public functions: Markdown and extracted documents by way of
 * parseDocument, then GeoJSON summaries and structure rows. Slices arrive as JSON strings, so the
 * helpers parse them back into trees and gather elements or text across all slices. That lets a
 * test compare a document as a whole, wherever it was cut.
 */
import type { Element, Nodes, Root } from 'hast';
import { describe, expect, test } from 'vitest';
import type { DocumentFormat } from '../../../contracts/workspace.ts';
import { summarizeGeoJson } from './geojson-summary.ts';
import { parseDocument } from './markdown/parse-document.ts';
import { textOf } from './markdown/syntax-tree.ts';
import { structureRows } from './structure-rows.ts';

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

/**
 * Collects matches depth first, a parent before its descendants, so the results stand in document
 * order.
 */
function elementsOf(node: Nodes, tagName: string): Element[] {
  const inner = 'children' in node ? node.children.flatMap((child) => elementsOf(child, tagName)) : [];
  return node.type === 'element' && node.tagName === tagName ? [node, ...inner] : inner;
}

/**
 * Flattens the slices, so a table cut into three parts counts as three table elements here.
 */
function drawn(text: string, tagName: string): Element[] {
  return parseDocument(text, '').slices.flatMap((slice) => elementsOf(JSON.parse(slice) as Root, tagName));
}

describe('a Markdown file', () => {
  test('has the headings that are drawn as its outline', () => {
    // Holds look-alikes beside real headings: a # line inside a code fence, an underlined heading,
    // one within a quote, a level 4 heading and a # without its space. Only levels 1 to 3 are
    // expected in the outline.
    const text = '# **一** `a_b`\n\n```\n# 注释\n```\n\n二\n---\n\n> ### 三 ##\n\n#### 四\n\n#五[^1]\n\n[^1]: 注';
    expect(parseDocument(text, '').outline).toEqual([
      { level: 1, text: '一 a_b' },
      { level: 2, text: '二' },
      { level: 3, text: '三' },
    ]);
    // dataOutline is the heading's index in the outline, counted from 0, so the third entry
    // carries 2.
    expect(drawn(text, 'h3')[0]?.properties.dataOutline).toBe(2);
    // Of 70 headings the outline keeps 60.
    expect(parseDocument('# 题\n'.repeat(70), '').outline).toHaveLength(60);
  });

  test('is drawn whole, with only the line breaks that are marked as such', () => {
    // Two spaces after 乙 mark the one real break. The line end after 甲 stays a plain line break in
    // the text, and the unpaired asterisks, dollars and tilde must survive as written.
    const text = '甲 0.72**\n乙  \n丙 $2~$3\n\n## 其他检索来源\n\n***';
    expect(drawn(text, 'p').map(textOf)).toEqual(['甲 0.72**\n乙\n丙 $2~$3']);
    expect(['br', 'h2', 'hr'].map((name) => drawn(text, name).length)).toEqual([1, 1, 1]);
  });

  test('loses no row, item or line where a long block continues in the next slice', () => {
    // With 1 for each tr and td, 1,500 rows weigh at least 3,000, above the 2,800 up to which a
    // table is kept whole.
    const all = numbers(1_500).map(String);
    const table = `| 小区 |\n|---|\n${all.map((row) => `| ${row} |`).join('\n')}`;
    expect(drawn(table, 'td').map(textOf)).toEqual(all);
    // The head is repeated in each part, so more than one thead proves that the table was really
    // cut.
    expect(drawn(table, 'thead').length).toBeGreaterThan(1);

    const lists = drawn(
      numbers(3_000).reduce((list, item) => `${list}${item}. ${item}\n`, ''),
      'ol',
    );
    expect(lists.length).toBeGreaterThan(1);
    // Every item's text is its own number, so a part's start must equal the text of its first
    // item.
    for (const list of lists) expect(String(list.properties.start)).toBe(elementsOf(list, 'li').map(textOf)[0]);

    // 17 characters repeated 5,000 times make 85,000, a weight of about 4,250 at 20 characters
    // each. The blank lines show whether cutting between lines loses any.
    const code = 'x <- c(1, 2, 3)\n\n'.repeat(5_000);
    expect(drawn(`\`\`\`r\n${code}\`\`\``, 'pre').map(textOf).join('')).toBe(code);
  });

  test("shows a workbook's sheet as a table with its empty cells", () => {
    // Head cells are th and so missing from this list. The last empty string comes from the tab
    // that ends the second row.
    expect(drawn('```tsv\n行\tA\tB\n1\t\t5.2\n2\tN0\t\n```', 'td').map(textOf)).toEqual([
      '1',
      '',
      '5.2',
      '2',
      'N0',
      '',
    ]);
  });
});

describe('the text of a document', () => {
  // Writes each top-level block as its tag and text, so one string shows both how a block was
  // understood and what it says.
  const shown = (text: string, format: DocumentFormat) =>
    parseDocument(text, '', format).slices.flatMap((slice) =>
      (JSON.parse(slice) as Root).children.map((block) => `${'tagName' in block && block.tagName} ${textOf(block)}`),
    );

  test('stands as it is written, apart from the marks of our readers', () => {
    // Nearly every line would mean something in Markdown: a quote, a list, an entity, a footnote,
    // a heading, a rule. Only the blank line may have an effect here, parting two paragraphs.
    const written = '亩产=6*7*8，0.72**\n> 0.25 mm\n* 表示差异显著\n2023. 年度 &lt; $12.5 … $30.1 [^1]\n# 注释\n\n---';
    const [first, last] = written.split('\n\n');
    expect(shown(`## 第 1 页\n\n${written}\n\n`, 'pdf')).toEqual(['h2 第 1 页', `p ${first}`, `p ${last}`]);
    expect(shown('## 幻灯片 1：甲\n\n## 乙\n\n### 演讲者备注\n\n丙', 'pptx')).toEqual([
      'h2 幻灯片 1：甲',
      'p ## 乙',
      'h3 演讲者备注',
      'p 丙',
    ]);
  });

  test('has the tables of Word and Excel files', () => {
    // The escaped pipe belongs to its cell, *1* keeps its asterisks, and a lone line that begins
    // with a pipe is no table. Cell texts are joined without a gap, hence "a | b*1*".
    const table = '### 表格 1\n\n| a \\| b |  |\n| --- | --- |\n|  | *1* |\n\n| 丙';
    expect(shown(table, 'docx')).toEqual(['h3 表格 1', 'table a | b*1*', 'p | 丙']);
    expect(shown('## 工作表：甲\n\n```tsv\n行\tA\n1\t5*3\n```\n\n', 'xlsx')).toEqual([
      'h2 工作表：甲',
      'table 行A15*3',
    ]);
  });
});

describe('a GeoJSON summary', () => {
  test('counts every feature, but samples the first 2,000 for at most 24 fields', () => {
    const properties = Object.fromEntries(numbers(30).map((field) => [`f${field}`, 0]));
    // Only feature 2,001 is a Polygon. It counts towards featureCount but lies beyond the sample,
    // so geometryTypes lists Point alone.
    const features = numbers(2_001).map((at) => ({ properties, geometry: { type: at > 2_000 ? 'Polygon' : 'Point' } }));
    const crs = { type: 'name', properties: { name: 'EPSG:4490' } };
    expect(summarizeGeoJson(JSON.stringify({ type: 'FeatureCollection', crs, features }))).toEqual({
      dataType: 'FeatureCollection',
      featureCount: 2_001,
      geometryTypes: ['Point'],
      fields: Object.keys(properties).slice(0, 24),
      coordinateReference: 'EPSG:4490',
    });
  });

  test('counts a feature that stands alone', () => {
    expect(summarizeGeoJson('{"type":"Feature","geometry":{"type":"Point"}}')).toMatchObject({
      featureCount: 1,
      coordinateReference: 'WGS 84 / 未显式声明',
    });
  });

  // Covers JSON that breaks off, a bare null and a collection whose only feature is null; each
  // gives undefined instead of throwing.
  test.each(['{"features":[', 'null', '{"features":[null]}'])('is not made of %s', (text) => {
    expect(summarizeGeoJson(text)).toBeUndefined();
  });
});

test("a document's structure reads as rows", () => {
  // The unnamed sheet is counted but not listed, pageBreaks has no label and keeps its key, and
  // extractedRange and the nested object yield no row.
  const structure = {
    sheets: [{ name: '产量' }, {}, '附表'],
    pages: [{}],
    pageBreaks: 2,
    macros: false,
    extractedRange: 1,
    nested: {},
  };
  expect(structureRows(structure)).toEqual([
    { label: '工作表', value: '3 · 产量、附表' },
    { label: '页面', value: '1' },
    { label: 'pageBreaks', value: '2' },
    { label: '宏', value: '否' },
  ]);
});

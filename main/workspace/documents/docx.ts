/*
 * Turns the parts of a Word package into Markdown-like text with counts and warnings. readDocx
 * checks the asked range, builds the heading and list lookups from the style and numbering parts,
 * then lets writeBody walk the body once, writing what lies in the range and counting everything.
 * Headers, footers, notes and comments follow into the same output, so they get only the room that
 * the body leaves. The paragraph total is known only after the walk, which is why the start is
 * compared with it, and the partial flag is set, after the body is written.
 */
import { posix } from 'node:path';
import type { DocumentReadOptions, DocumentReadResultOf, ItemRange } from '../../../contracts/workspace.ts';
import { markdownTable } from '../markdown-table.ts';
import { coreTitle, countParts, MAX_SIDE_PART_BYTES, type OfficeZip, partNames, zipText } from './office-package.ts';
import type { OutputBuilder, Reading } from './reading.ts';
import { type HeadingLevels, headingLevels } from './word-headings.ts';
import { type ListMarks, listMarks } from './word-lists.ts';
import { visibleWordText, wordParagraphs, wordTable } from './word-text.ts';
import {
  attributesOf,
  countElements,
  elements,
  firstElement,
  tags,
  withoutElements,
  xmlAttribute,
} from './xml-scan.ts';

const MAX_TITLE_CHARS = 160;
const MAX_SUBJECT_CHARS = 80;

const HEADER_PARTS = /^word\/header.*\.xml$/;
const FOOTER_PARTS = /^word\/footer.*\.xml$/;
/**
 * The order here is the order in the output. writeSideParts compares the label 批注 to tell comments
 * from the other parts, so that label must change in both places.
 */
const SIDE_PARTS = [
  ['页眉', HEADER_PARTS],
  ['页脚', FOOTER_PARTS],
  ['脚注', /^word\/footnotes\.xml$/],
  ['尾注', /^word\/endnotes\.xml$/],
  ['批注', /^word\/comments\.xml$/],
] as const;

const LIMITATIONS = [
  'DOCX 读取保留标题、段落、表格、页眉页脚、脚注尾注和可见修订结果，但不等同于 Word 的分页排版结果。',
  '文本框、SmartArt、图表数据标签和嵌入对象可能只统计存在性；需要视觉判断时应在 Word/WPS 中打开或渲染复核。',
];

export async function readDocx(zip: OfficeZip, reading: Reading): Promise<DocumentReadResultOf<'docx'>> {
  const { source, options, output } = reading;
  const xml = await wordPart(zip, 'word/document.xml');
  if (xml === undefined) throw new Error('DOCX 缺少 word/document.xml，文件可能损坏或不是有效 Word 文档。');
  const title = await coreTitle(zip);
  const range = paragraphRange(options);

  const headingLevel = headingLevels((await zipText(zip, 'word/styles.xml', MAX_SIDE_PART_BYTES)) ?? '');
  const listMark = listMarks((await zipText(zip, 'word/numbering.xml', MAX_SIDE_PART_BYTES)) ?? '');
  const body = writeBody(firstElement(xml, 'w:body')?.content ?? xml, range, { headingLevel, listMark }, output);
  const count = body.paragraphs;
  // With no paragraphs the default start of 1 still passes, because the limit is at least 1; a
  // start of 2 then fails.
  if (range.start > Math.max(1, count)) throw new Error(`DOCX 起始段落 ${range.start} 超过文档总段落数 ${count}。`);
  const comments = await writeSideParts(zip, xml, output);

  const { start, end } = { start: range.start, end: Math.min(range.end, count) };
  // For 40 paragraphs, an asked end of 100 is clipped to 40 and the reading is whole, while 1–20
  // is partial and is reported as truncated even if the output had room left.
  const isPartial = start > 1 || end < count;
  const holds = (...names: string[]) => names.some((name) => countElements(xml, name) > 0);
  return {
    format: 'docx',
    source,
    title: title ?? body.firstText?.slice(0, MAX_TITLE_CHARS),
    itemCount: count,
    itemLabel: '段落',
    text: output.value(),
    truncated: output.truncated() || isPartial,
    structure: {
      paragraphs: count,
      extractedRange: { start, end },
      headings: body.headings,
      tables: body.tables,
      tableRows: body.tableRows,
      images: countParts(zip, /^word\/media\//),
      equations: countElements(xml, 'm:oMath'),
      pageBreaks: attributesOf(xml, 'w:br').filter((br) => xmlAttribute(br, 'w:type') === 'page').length,
      trackedInsertions: countElements(xml, 'w:ins'),
      trackedDeletions: countElements(xml, 'w:del'),
      comments,
      headers: countParts(zip, HEADER_PARTS),
      footers: countParts(zip, FOOTER_PARTS),
      embeddedObjects: countParts(zip, /^word\/embeddings\//),
    },
    warnings: [
      isPartial && `本轮提取 DOCX 第 ${start}–${end} 段；全文共 ${count} 段。`,
      holds('w:altChunk') && '文档包含 altChunk 外部/嵌入内容；当前只记录其存在，不执行或展开该内容。',
      holds('w:fldSimple', 'w:instrText') && '文档包含字段代码；已读取可见结果，但未在后台刷新目录、页码或交叉引用。',
    ].filter((warning) => warning !== false),
    limitations: LIMITATIONS,
  };
}

/** Word stores a text box twice, the second time as a fallback for older programs. */
async function wordPart(zip: OfficeZip, name: string, maximumBytes?: number): Promise<string | undefined> {
  const xml = await zipText(zip, name, maximumBytes);
  return xml && withoutElements(xml, 'mc:Fallback');
}

/**
 * An open end becomes infinity and is clipped to the paragraph count later. Zero, fractions and an
 * end before the start are refused before any body text is written.
 */
function paragraphRange({ start = 1, end }: DocumentReadOptions): ItemRange {
  if (Number.isInteger(start) && start >= 1 && (end === undefined || (Number.isInteger(end) && end >= start))) {
    return { start, end: end ?? Number.POSITIVE_INFINITY };
  }
  throw new Error('DOCX 段落范围无效：start/end 必须是从 1 开始且 end 不小于 start 的整数。 ');
}

interface BodyCounts {
  /**
   * Only paragraphs with text count, so these are the numbers that a range refers to.
   */
  paragraphs: number;
  headings: number;
  tables: number;
  tableRows: number;
  firstText?: string;
}

/** Writes what lies within the range and counts the whole body. */
function writeBody(
  xml: string,
  { start, end }: ItemRange,
  { headingLevel, listMark }: { headingLevel: HeadingLevels; listMark: ListMarks },
  output: OutputBuilder,
): BodyCounts {
  const counts: BodyCounts = { paragraphs: 0, headings: 0, tables: 0, tableRows: 0 };
  for (const element of elements(xml, 'w:p', 'w:tbl')) {
    if (element.name === 'w:tbl') {
      const rows = wordTable(element.content);
      // For the range 3–5, a table is written when two to five paragraphs have been counted before
      // it. The number in its caption counts from the start of the body, so it stays the same in
      // every range.
      counts.tables++;
      counts.tableRows += rows.length;
      // A table belongs to the ranges on both of its sides.
      if (counts.paragraphs < start - 1 || counts.paragraphs > end) continue;
      output.append(`### 表格 ${counts.tables}\n\n${markdownTable(rows)}\n`);
      continue;
    }
    for (const paragraph of wordParagraphs(xml.slice(element.start, element.end))) {
      // This call comes before both skips below, so listMark also sees list paragraphs that are
      // empty or outside the range. Moved further down, it would see a different sequence for each
      // range.
      const itemMark = paragraph.list ? listMark(paragraph.list) : '';
      if (!paragraph.text) continue;
      const level = headingLevel(paragraph.style);
      counts.paragraphs++;
      // Set before the range test, so the fallback title is the same whichever range is read.
      counts.firstText ??= paragraph.text;
      if (level) counts.headings++;
      if (counts.paragraphs < start || counts.paragraphs > end) continue;
      // A heading of level 2 begins with "## " and drops its list mark; other paragraphs keep
      // theirs.
      output.append(`${level ? `${'#'.repeat(level)} ` : itemMark}${paragraph.text}\n\n`);
    }
  }
  return counts;
}

/** Writes headers, footers, notes and comments, and gives the number of comments. */
async function writeSideParts(zip: OfficeZip, document: string, output: OutputBuilder): Promise<number> {
  let comments = 0;
  for (const [label, pattern] of SIDE_PARTS) {
    const names = partNames(zip, pattern);
    for (const name of names) {
      const xml = (await wordPart(zip, name, MAX_SIDE_PART_BYTES)) ?? '';
      const text = label === '批注' ? commentTexts(xml, document) : visibleWordText(xml);
      // With header1.xml and header2.xml the captions carry （header1） and （header2）; a single part
      // needs no name.
      const which = names.length > 1 ? `（${posix.basename(name, '.xml')}）` : '';
      if (text) output.append(`### ${label}${which}\n\n${text}\n\n`);
      comments += countElements(xml, 'w:comment');
    }
  }
  return comments;
}

/** Each comment behind the words that it is about: "太啰嗦" alone doesn't say what to shorten. */
function commentTexts(xml: string, document: string): string {
  const places = new Map<string | undefined, number>();
  const subjects = new Map<string | undefined, string>();
  for (const { name, attributes, start, end } of tags(document, 'w:commentRangeStart', 'w:commentRangeEnd')) {
    const id = xmlAttribute(attributes, 'w:id');
    // The names from tags are in lower case, so the comparison must be too. A subject runs from
    // the end of the start tag to the start of the end tag; an end tag without a known start gives
    // an empty subject.
    if (name === 'w:commentrangestart') places.set(id, end);
    else subjects.set(id, visibleWordText(`<w:p>${document.slice(places.get(id) ?? start, start)}</w:p>`));
  }
  return Array.from(elements(xml, 'w:comment'), ({ attributes, content }) => {
    const subject = subjects.get(xmlAttribute(attributes, 'w:id'))?.replaceAll('\n', ' ');
    // A subject of 80 characters is shown in full, one of 81 as its first 80 and “…”. Without a
    // subject the comment stands alone.
    const shown = subject && subject.length > MAX_SUBJECT_CHARS ? `${subject.slice(0, MAX_SUBJECT_CHARS)}…` : subject;
    return `${shown ? `“${shown}”：` : ''}${visibleWordText(content)}`;
  }).join('\n');
}

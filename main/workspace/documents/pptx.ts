/*
 * Reads a presentation slide by slide into Markdown-like text and a summary of each slide.
 * readPptx resolves the slide list through the relationships of the presentation part, checks the
 * range against it and calls writeSlide for the slides asked for. Slide text, table cells, titles
 * and speaker notes pass through runText, which joins the runs of the piece it is given. Slides
 * are awaited one after the other because they append to one shared output, where order counts.
 */
import type { DocumentReadResultOf, PptxStructure, SlideSummary } from '../../../contracts/workspace.ts';
import { markdownTable } from '../markdown-table.ts';
import {
  coreTitle,
  countParts,
  MAX_SIDE_PART_BYTES,
  type OfficeZip,
  partNames,
  relatedPart,
  relationshipMap,
  zipText,
} from './office-package.ts';
import { cleanText, type Reading, rangeWithin } from './reading.ts';
import { RunText } from './run-text.ts';
import { attributesOf, countElements, elements, tags, textAfter, xmlAttribute } from './xml-scan.ts';

const PRESENTATION_PART = 'ppt/presentation.xml';
const MAX_SLIDES = 500;
const MAX_TITLE_CHARS = 180;
const EMU_PER_INCH = 914_400;
const TITLE_PLACEHOLDER = /^(?:title|ctrTitle|subTitle)$/i;

const LIMITATIONS = [
  'PPTX 文本按幻灯片与 OOXML 段落顺序提取；复杂自由布局、组合形状和视觉阅读顺序仍需渲染复核。',
  '图表、SmartArt、公式、视频和嵌入对象只提取可见文本或记录存在性，不执行宏、链接或嵌入内容。',
];

export async function readPptx(zip: OfficeZip, reading: Reading): Promise<DocumentReadResultOf<'pptx'>> {
  const { source, options, output } = reading;
  const xml = await zipText(zip, PRESENTATION_PART);
  if (xml === undefined) throw new Error('PPTX 缺少 ppt/presentation.xml，文件可能损坏或不是有效演示文稿。');
  const relationships = await relationshipMap(zip, PRESENTATION_PART);
  // The list in the presentation part gives the order of the slides. An entry that names no
  // internal part drops out, and only an empty result falls back to part names, where slide2 comes
  // before slide10.
  const listed = attributesOf(xml, 'p:sldId').flatMap((slide) => relatedPart(slide, relationships) ?? []);
  const parts = listed.length > 0 ? listed : partNames(zip, /^ppt\/slides\/slide\d+\.xml$/i);
  if (parts.length > MAX_SLIDES) throw new Error(`PPTX 超过 ${MAX_SLIDES} 张幻灯片上限。`);
  const range = rangeWithin(parts.length, options);
  if (!range) throw new Error(`幻灯片范围必须位于 1–${parts.length}，且结束编号不小于开始编号。`);

  const slides: SlideSummary[] = [];
  // For the range 3–5 the slice takes indexes 2 to 4 and numbers them 3, 4 and 5. A slide whose
  // part is missing is left out without shifting the other numbers.
  for (const [index, part] of parts.slice(range.start - 1, range.end).entries()) {
    const slide = await writeSlide(zip, part, range.start + index, reading);
    if (slide) slides.push(slide);
  }

  const externals = [...relationships.values()].filter(({ external }) => external).length;
  return {
    format: 'pptx',
    source,
    title: (await coreTitle(zip)) ?? slides[0]?.title,
    itemCount: parts.length,
    itemLabel: '幻灯片',
    text: output.value(),
    truncated: output.truncated(),
    structure: {
      slides,
      extractedRange: range,
      slideSize: slideSize(xml),
      mediaFiles: countParts(zip, /^ppt\/media\//),
      chartParts: countParts(zip, /^ppt\/charts\/chart\d+\.xml$/i),
      embeddedObjects: countParts(zip, /^ppt\/embeddings\//),
    },
    warnings: externals > 0 ? [`演示文稿包含 ${externals} 个外部关系；已记录但未访问。`] : [],
    limitations: LIMITATIONS,
  };
}

async function writeSlide(
  zip: OfficeZip,
  part: string,
  number: number,
  { options, output }: Reading,
): Promise<SlideSummary | undefined> {
  const xml = await zipText(zip, part);
  if (xml === undefined) return undefined;
  const lines = slideText(xml);
  const title = slideTitle(xml, lines) ?? `幻灯片 ${number}`;
  // Notes are read unless the option is exactly false; with false, hasNotes is false whatever the
  // slide holds.
  const notes = options.includeNotes === false ? '' : await speakerNotes(zip, part);
  output.append(`## 幻灯片 ${number}：${title}\n\n`);
  for (const block of slideBlocks(xml)) output.append(`${block}\n`);
  if (notes) output.append(`\n### 演讲者备注\n\n${notes}\n`);
  output.append('\n');
  return {
    number,
    title,
    textBlocks: lines.length,
    shapes: countElements(xml, 'p:sp'),
    tables: countElements(xml, 'a:tbl'),
    charts: countElements(xml, 'c:chart'),
    imageReferences: countElements(xml, 'a:blip'),
    hasNotes: notes !== '',
  };
}

function runText(xml: string, lineBreak = '\n'): string {
  const runs = new RunText();
  // RunText needs beginRun, then format, then append. The tags come in that order: a run opens,
  // its a:rPr states the format and a:t holds the text.
  for (const tag of tags(xml, 'a:r', 'a:br', 'a:fld', 'a:rPr', 'a:t')) {
    if (tag.kind === 'close') continue;
    // A baseline of 30000 is raised; a negative one, or a missing one that parses to NaN, is not.
    if (tag.name === 'a:rpr') runs.format(Number.parseFloat(xmlAttribute(tag.attributes, 'baseline') ?? '') > 0);
    else if (tag.name === 'a:t') runs.append(textAfter(xml, tag));
    else {
      runs.beginRun();
      if (tag.name === 'a:br') runs.append(lineBreak);
    }
  }
  return cleanText(runs.text);
}

function slideText(xml: string): string[] {
  return Array.from(elements(xml, 'a:p'), ({ content }) => runText(content)).filter(Boolean);
}

/** Paragraphs and tables. Cells without text stay, so that each figure keeps its column. */
function slideBlocks(xml: string): string[] {
  return Array.from(elements(xml, 'a:p', 'a:tbl'), ({ name, content }) => {
    if (name === 'a:p') return runText(content);
    const rows = Array.from(elements(content, 'a:tr'), (row) =>
      Array.from(elements(row.content, 'a:tc'), (cell) => slideText(cell.content).join(' / ')),
    );
    // The leading line break sets the table apart from a paragraph above it.
    return `\n${markdownTable(rows)}`;
  }).filter(Boolean);
}

function slideTitle(xml: string, lines: string[]): string | undefined {
  for (const { content } of elements(xml, 'p:sp')) {
    const isTitle = attributesOf(content, 'p:ph').some((ph) => TITLE_PLACEHOLDER.test(xmlAttribute(ph, 'type') ?? ''));
    // Breaks add nothing here, so a title set over two lines doesn't split the “## ” heading.
    const text = isTitle && runText(content, '');
    if (text) return text;
  }
  return lines[0]?.slice(0, MAX_TITLE_CHARS);
}

async function speakerNotes(zip: OfficeZip, slidePart: string): Promise<string> {
  const relationships = [...(await relationshipMap(zip, slidePart)).values()];
  const notes = relationships.find(({ external, type }) => !external && type.endsWith('/notesSlide'));
  const xml = notes && (await zipText(zip, notes.target, MAX_SIDE_PART_BYTES));
  // A line of digits alone, such as “12”, is taken for the slide number and dropped; “12 items”
  // stays.
  const isSlideNumber = (line: string) => /^\d+$/.test(line);
  return slideText(xml ?? '')
    .filter((line) => !isSlideNumber(line))
    .join('\n');
}

function slideSize(xml: string): PptxStructure['slideSize'] {
  const [size = ''] = attributesOf(xml, 'p:sldSz');
  const widthEmu = Number(xmlAttribute(size, 'cx'));
  const heightEmu = Number(xmlAttribute(size, 'cy'));
  // A missing element or attribute gives NaN, which counts as no size, as zero does. 9144000 by
  // 6858000 EMU gives 10 by 7.5 inches.
  if (!widthEmu || !heightEmu) return undefined;
  return { widthEmu, heightEmu, widthInches: widthEmu / EMU_PER_INCH, heightInches: heightEmu / EMU_PER_INCH };
}

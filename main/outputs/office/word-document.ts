import {
  AlignmentType,
  Document,
  Footer,
  HeadingLevel,
  type INumberingOptions,
  type IStylesOptions,
  LevelFormat,
  LineRuleType,
  Packer,
  PageNumber,
  Paragraph,
  Table,
  TextRun,
} from 'docx';
import { isSignificanceNote } from '../../../contracts/emphasis.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { listField, type OutputInput, requireExtension, requireRecords } from '../fields.ts';
import { cleanOptionalText, cleanText } from './clean-text.ts';
import { tableLinesAt, wordTable } from './word-table.ts';

// Spacing, indents and margins are in twentieths of a point, line spacing in 240ths of a line, sizes in half-points.

const MAX_SECTIONS = 80;
const MAX_REFERENCES = 500;
/** The library searches the whole document once for every list. Items of later lists keep their numbers as text. */
const MAX_NUMBERED_LISTS = 300;
const INK = '202820';
const PAGE_MARGIN = 1440;
/** Of an A4 page, which the library takes unless told otherwise. */
const TEXT_WIDTH = 11_906 - 2 * PAGE_MARGIN;
/** A table has no spacing of its own. With this, what follows stands as far off as paragraphs from each other. */
const SPACE_BELOW_TABLE = 240;
const NUMBERING_REFERENCE = 'quillfen-numbering';

const BULLET_ITEM = /^[-*•]\s+(\S.*)$/;
/** A digit right behind the marker makes it part of a number: "2.5 t/ha", "2022、2023 两年". */
const NUMBERED_ITEM = /^(\d+)[.)、](?!\d)\s*(\S.*)$/;

/** "[1]", and the beginning of "[1, 3]" or "[1–3]" */
const NUMBERED_CITATION = /\[1(?:\]|\s*[,，、–—~-]\s*\d)/;
const NUMBERED_REFERENCE = /^(?:[[［【(（]\s*\d+\s*[\]］】)）]|\d{1,3}\s*[.、．)）]\D)/;

/** Without the rule LibreOffice takes the spacing as a fixed height, and the lines of a title overlap. */
const lineSpacing = (line: number) => ({ line, lineRule: LineRuleType.AUTO });

const headingStyle = (size: number, outlineLevel?: number) => ({
  run: { size, bold: true, color: INK },
  paragraph: { keepNext: true, outlineLevel },
});

const STYLES: IStylesOptions = {
  default: {
    document: { run: { font: 'Microsoft YaHei', size: 21, color: INK }, paragraph: { spacing: lineSpacing(360) } },
    title: headingStyle(44),
    heading1: headingStyle(32, 0),
    heading2: headingStyle(26, 1),
    heading3: headingStyle(23, 2),
  },
};

const NUMBERING: INumberingOptions = {
  config: [
    {
      reference: NUMBERING_REFERENCE,
      levels: [
        {
          level: 0,
          format: LevelFormat.DECIMAL,
          text: '%1.',
          alignment: AlignmentType.LEFT,
          style: { paragraph: { indent: { left: 720, hanging: 360 } } },
        },
      ],
    },
  ],
};

/** A list runs on across paragraphs and sections, until the text numbers an item 1 again. */
interface NumberedLists {
  current: number;
  nextNumber: number;
}

function headingLevel(level: unknown) {
  if (level === 3) return HeadingLevel.HEADING_3;
  return level === 2 ? HeadingLevel.HEADING_2 : HeadingLevel.HEADING_1;
}

/** The number of the list that an item belongs to. Word counts by itself, so only the number that comes next fits. */
function listOf(number: number, lists: NumberedLists): number | undefined {
  if (number === 1) lists.current += 1;
  else if (number !== lists.nextNumber) return undefined;
  lists.nextNumber = number + 1;
  return lists.current > MAX_NUMBERED_LISTS ? undefined : lists.current;
}

function lineParagraph(line: string, lists: NumberedLists, before?: number): Paragraph {
  if (!line) return new Paragraph({ children: [new TextRun('')] });
  const spacing = { before, after: 80, ...lineSpacing(360) };
  const [, point] = BULLET_ITEM.exec(line) ?? [];
  if (point && !isSignificanceNote(line)) return new Paragraph({ text: point, bullet: { level: 0 }, spacing });
  const [, number, item] = NUMBERED_ITEM.exec(line) ?? [];
  const instance = item && listOf(Number(number), lists);
  if (instance)
    return new Paragraph({ text: item, numbering: { reference: NUMBERING_REFERENCE, level: 0, instance }, spacing });
  const textSpacing = { before, after: 120, ...lineSpacing(400) };
  return new Paragraph({ text: line, alignment: AlignmentType.BOTH, spacing: textSpacing });
}

function contentBlocks(content: string, lists: NumberedLists): (Paragraph | Table)[] {
  const lines = content.split('\n').map((line) => line.trim());
  const blocks: (Paragraph | Table)[] = [];
  for (let index = 0; index < lines.length; ) {
    const tableLines = tableLinesAt(lines, index);
    const table = wordTable(tableLines, TEXT_WIDTH);
    const taken = tableLines.length || 1;
    if (table) blocks.push(table);
    else {
      for (const line of lines.slice(index, index + taken))
        blocks.push(lineParagraph(line, lists, blocks.at(-1) instanceof Table ? SPACE_BELOW_TABLE : undefined));
    }
    index += taken;
    // Word joins a table to one that follows it directly.
    if (table && index === lines.length) blocks.push(lineParagraph('', lists));
  }
  return blocks;
}

function sectionBlocks(section: JsonObject, lists: NumberedLists): (Paragraph | Table)[] {
  const text = cleanOptionalText(section, 'heading', 300);
  const content = contentBlocks(cleanText(section.content, 80_000), lists);
  if (!text) return content;
  return [
    new Paragraph({ text, heading: headingLevel(section.level), spacing: { before: 300, after: 160 } }),
    ...content,
  ];
}

function titleParagraphs(title: string, subtitle: string, author: string): Paragraph[] {
  const alignment = AlignmentType.CENTER;
  const centred = (text: string, after: number, look: { color: string; size?: number }) =>
    text ? [new Paragraph({ alignment, spacing: { after }, children: [new TextRun({ text, ...look })] })] : [];
  return [
    new Paragraph({ text: title, heading: HeadingLevel.TITLE, alignment, spacing: { before: 1000, after: 360 } }),
    ...centred(subtitle, 240, { color: '526054', size: 24 }),
    ...centred(author, 720, { color: '6B746B' }),
  ];
}

/** When the text cites "[1]", each reference needs a number to be found by. */
function referenceParagraphs(references: unknown[], isCitedByNumber: boolean): Paragraph[] {
  if (references.length === 0) return [];
  if (references.length > MAX_REFERENCES) throw new Error('参考文献不能超过 500 条。');
  const entry = { indent: { left: 420, hanging: 420 }, spacing: { after: 90, ...lineSpacing(320) } };
  return [
    new Paragraph({ text: '参考文献', heading: HeadingLevel.HEADING_1, spacing: { before: 360, after: 160 } }),
    ...references.map((reference, index) => {
      const text = cleanText(reference, 2000);
      const number = isCitedByNumber && !NUMBERED_REFERENCE.test(text) ? `[${index + 1}] ` : '';
      return new Paragraph({ text: `${number}${text}`, ...entry });
    }),
  ];
}

function pageFooter(): Footer {
  const look = { color: '7A847A', size: 18 };
  const children = [
    new TextRun({ text: 'Quillfen  ·  ', ...look }),
    new TextRun({ children: [PageNumber.CURRENT], ...look }),
  ];
  return new Footer({ children: [new Paragraph({ alignment: AlignmentType.CENTER, children })] });
}

export async function buildDocument(input: OutputInput): Promise<{ file: Buffer; sections: number }> {
  requireExtension(input.path, '.docx');
  const title = cleanText(input.title, 300);
  const sections = requireRecords(input, 'sections', MAX_SECTIONS, 'DOCX 需包含 1–80 个正文节。');
  const subtitle = cleanOptionalText(input, 'subtitle', 500);
  const author = cleanOptionalText(input, 'author', 200);
  const lists = { current: 0, nextNumber: 1 };
  const isCitedByNumber = sections.some(({ content }) => NUMBERED_CITATION.test(String(content)));
  const children = [
    ...titleParagraphs(title, subtitle, author),
    ...sections.flatMap((section) => sectionBlocks(section, lists)),
    ...referenceParagraphs(listField(input, 'references'), isCitedByNumber),
  ];

  const creator = author || 'Quillfen';
  const margin = { top: PAGE_MARGIN, right: PAGE_MARGIN, bottom: PAGE_MARGIN, left: PAGE_MARGIN };
  const document = new Document({
    creator,
    lastModifiedBy: creator,
    title,
    description: 'Quillfen professional research deliverable',
    numbering: NUMBERING,
    styles: STYLES,
    sections: [{ properties: { page: { margin } }, footers: { default: pageFooter() }, children }],
  });
  return { file: await Packer.toBuffer(document), sections: sections.length };
}

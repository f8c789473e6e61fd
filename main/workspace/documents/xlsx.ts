/*
 * Turns an opened workbook package into one read result: the text of the chosen sheets, a summary
 * for each and counts for the whole package. The workbook part comes first, because it names the
 * sheets and its relationships lead to their parts. Shared strings and number formats are loaded
 * once and handed to the parse of each sheet, whose text is then appended to the one output of the
 * reading. A cut in a single sheet marks the whole result as truncated.
 */
import { parse } from 'node:path';
import type { DocumentReadResultOf, SheetSummary } from '../../../contracts/workspace.ts';
import { addCellText, CELL_TEXT_TAGS } from './cell-text.ts';
import { coreTitle, countParts, type OfficeZip, relatedPart, relationshipMap, zipText } from './office-package.ts';
import { numberFormats } from './number-formats.ts';
import { cleanText, rangeWithin, type Reading } from './reading.ts';
import { parseSheetCells, type SheetCells, sheetText } from './sheet-cells.ts';
import { RunText } from './run-text.ts';
import { attributesOf, countElements, elements, tags, withoutRootPrefix, xmlAttribute } from './xml-scan.ts';

const WORKBOOK_PART = 'xl/workbook.xml';
/**
 * Compared with all sheets of the workbook before any are selected, so a workbook of 201 sheets
 * fails even when one sheet is asked for.
 */
const MAX_SHEETS = 200;
/** Of the format itself. */
const MAX_ROWS = 1_048_576;
/**
 * The summary keeps the first merged ranges in document order and the lowest style indexes; what
 * lies beyond these two limits is dropped without a warning.
 */
const MAX_MERGED_RANGES = 2_000;
const MAX_STYLE_INDEXES = 500;

/**
 * Sent unchanged with every result. The row and column counts are plain words here, so a change of
 * those defaults must be repeated in them.
 */
const LIMITATIONS = [
  '公式只读取公式文本与文件内缓存值，不执行宏、不访问外部链接，也不重新计算工作簿。',
  '日期、时间和百分比按单元格格式写出，其他数字为原始值；用脚本读取同一工作簿时，92.3% 的值是 0.923。',
  '每个工作表默认展示前 250 行，最多 60 列；其余行可用 start、end 指定行号读取，也可用 sheetNames 只读部分工作表。',
];

interface Worksheet {
  name: string;
  state: string;
  /**
   * The name of the sheet's part within the package, as the relationships give it.
   */
  part: string;
}

export async function readXlsx(zip: OfficeZip, reading: Reading): Promise<DocumentReadResultOf<'xlsx'>> {
  const { source, options, output } = reading;
  const workbook = await workbookPart(zip, WORKBOOK_PART);
  if (workbook === undefined) throw new Error('XLSX 缺少 xl/workbook.xml，文件可能损坏或不是有效工作簿。');
  if (!rangeWithin(MAX_ROWS, options)) throw new Error(`行号范围必须位于 1–${MAX_ROWS}，且结束行不小于开始行。`);
  const worksheets = await listWorksheets(zip, workbook);
  if (worksheets.length > MAX_SHEETS) throw new Error(`XLSX 超过 ${MAX_SHEETS} 个工作表上限。`);
  const selected = selectWorksheets(worksheets, options.sheetNames);
  // A workbook without this part has no shared strings, which is no error.
  const strings = sharedStrings((await workbookPart(zip, 'xl/sharedStrings.xml')) ?? '');
  const showNumber = numberFormats((await workbookPart(zip, 'xl/styles.xml')) ?? '', workbook);

  const sheets: SheetSummary[] = [];
  let lacksCells = false;
  for (const worksheet of selected) {
    const xml = await workbookPart(zip, worksheet.part);
    // A sheet whose part is absent gets neither text nor summary, yet still counts in `itemCount`
    // and `selectedSheets`.
    if (xml === undefined) continue;
    const cells = parseSheetCells(xml, strings, showNumber);
    output.append(`## 工作表：${worksheet.name}${worksheet.state === 'visible' ? '' : `（${worksheet.state}）`}\n\n`);
    // The room is asked for anew for each sheet, after its heading has been appended.
    const { text, isCut } = sheetText(cells, options, output.room());
    output.append(`${text}\n`);
    lacksCells ||= isCut;
    // The parse is given no row range, so these figures don't shrink with the rows that were asked
    // for.
    sheets.push(summaryOf(worksheet, xml, cells));
  }

  const externalLinks = countParts(zip, /^xl\/externalLinks\/.*\.xml$/);
  const macros = zip.files.has('xl/vbaProject.bin');
  return {
    format: 'xlsx',
    source,
    title: (await coreTitle(zip)) ?? parse(source.path).name,
    itemCount: worksheets.length,
    itemLabel: '工作表',
    text: output.value(),
    truncated: output.truncated() || lacksCells,
    structure: {
      sheets,
      selectedSheets: selected.map(({ name }) => name),
      sharedStrings: strings.length,
      definedNames: countElements(workbook, 'definedName'),
      externalLinks,
      macros,
      tableParts: countParts(zip, /^xl\/tables\/table\d+\.xml$/i),
      chartParts: countParts(zip, /^xl\/charts\/chart\d+\.xml$/i),
      pivotTables: countParts(zip, /^xl\/pivotTables\/pivotTable\d+\.xml$/i),
      mediaFiles: countParts(zip, /^xl\/media\//),
    },
    warnings: [
      externalLinks > 0 && `工作簿包含 ${externalLinks} 个外部链接部件；已记录但未访问或刷新。`,
      macros && '工作簿包含 VBA 宏；Quillfen 只读取 OOXML 内容，不加载或执行宏。 ',
    ].filter((warning) => warning !== false),
    limitations: LIMITATIONS,
  };
}

/**
 * Without this step a scan for `sheet` would miss `<x:sheet>`. An absent part stays undefined,
 * which callers tell apart from an empty one.
 */
async function workbookPart(zip: OfficeZip, name: string): Promise<string | undefined> {
  const xml = await zipText(zip, name);
  return xml && withoutRootPrefix(xml);
}

async function listWorksheets(zip: OfficeZip, workbook: string): Promise<Worksheet[]> {
  const relationships = await relationshipMap(zip, WORKBOOK_PART);
  // Keeps the order of the workbook. An entry without a name or a resolvable part is left out, and
  // so doesn't count towards the sheet limit either.
  return attributesOf(workbook, 'sheet').flatMap((sheet) => {
    const name = xmlAttribute(sheet, 'name');
    const part = relatedPart(sheet, relationships);
    return name && part ? { name, state: xmlAttribute(sheet, 'state') || 'visible', part } : [];
  });
}

/**
 * Returns sheets in the order asked for, and a name given twice yields its sheet twice. Blank
 * names are ignored: a list of nothing but blanks selects every sheet, like no list at all.
 */
function selectWorksheets(worksheets: Worksheet[], sheetNames: string[] = []): Worksheet[] {
  const wanted = sheetNames.map((name) => name.trim()).filter(Boolean);
  if (wanted.length === 0) return worksheets;
  return wanted.map((name) => {
    // A sheet's own name may end in a blank, and could otherwise never be asked for.
    const found =
      worksheets.find((sheet) => sheet.name.toLowerCase() === name.toLowerCase()) ??
      worksheets.find((sheet) => sheet.name.trim().toLowerCase() === name.toLowerCase());
    if (found) return found;
    // One unknown name fails the whole read, and the message lists the names that would work.
    throw new Error(`工作表“${name}”不存在。可用工作表：${worksheets.map((sheet) => sheet.name).join('、')}`);
  });
}

/**
 * Cells refer to a shared string by its position, so each `si` must yield exactly one entry, even
 * an empty one; dropping one would shift all that follow.
 */
function sharedStrings(xml: string): string[] {
  return Array.from(elements(xml, 'si'), ({ content }) => {
    const runs = new RunText();
    // Tag positions count from the start of `content`, so that string, not the whole part, must go
    // along with the tag.
    for (const tag of tags(content, ...CELL_TEXT_TAGS)) addCellText(runs, content, tag);
    return cleanText(runs.text);
  });
}

function summaryOf({ name, state }: Worksheet, xml: string, cells: SheetCells): SheetSummary {
  // Elements without a `ref` drop out, so a sheet with no `dimension` has an undefined
  // `usedRange`.
  const references = (element: string) => attributesOf(xml, element).flatMap((tag) => xmlAttribute(tag, 'ref') ?? []);
  return {
    name,
    state,
    usedRange: references('dimension')[0],
    nonEmptyCells: cells.nonEmpty,
    formulaCells: cells.formulas,
    maxRow: cells.maxRow,
    maxColumn: cells.maxColumn,
    mergedRanges: references('mergeCell').slice(0, MAX_MERGED_RANGES),
    styleIndexes: [...cells.styleIndexes].sort((a, b) => a - b).slice(0, MAX_STYLE_INDEXES),
    tableReferences: countElements(xml, 'tablePart'),
    drawingReferences: countElements(xml, 'drawing'),
  };
}

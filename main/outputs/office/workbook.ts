/*
 * Builds an XLSX package from sheet records. The total of rows is checked first, then every record
 * is validated and gets its header, if it has one, put in front of its rows. The workbook part
 * lists the sheets under names made acceptable and unique, and each sheet becomes a part of its
 * own. Names and parts are tied by position alone, so both must come from the same array in the
 * same order.
 */
import { win32 } from 'node:path';
import { asList, type JsonObject } from '../../../contracts/values.ts';
import { listField, type OutputInput, requireExtension, requireRecords, textField } from '../fields.ts';
import { type Attributes, element, withoutForbiddenCharacters } from '../markup.ts';
import {
  DOCUMENT_RELATIONSHIPS,
  OFFICE_TYPES,
  type PackagePart,
  packOfficeFile,
  relationship,
} from './office-package.ts';
import { SPREADSHEET_NS, type WorkbookSheet, workbookSheetXml } from './worksheet.ts';

const MAX_SHEETS = 30;
const MAX_ROWS = 100_000;
const MAX_ROW_VALUES = 300;
/** Column XFD, the format's last. */
const MAX_HEADER_NAMES = 16_384;
const MAX_NAME_CHARS = 31;
/**
 * Leaves 3 characters for a suffix such as `-30`. With at most 30 sheets the number never goes
 * beyond 30, so the name stays within 31.
 */
const MAX_NUMBERED_NAME_CHARS = 28;

const WRAPPED = { wrapText: 1 };
/** The indent keeps a heading clear of its filter's button, and its numbers below it. */
const RIGHT = { horizontal: 'right', indent: 2 };

/**
 * Font and fill ids are positions in the lists of `STYLES`: font 1 is bold white, fill 2 the solid
 * green. Spreadsheet programs reserve fills 0 and 1, so the heading's fill can't move up.
 */
function cellFormat(isHeading: boolean, alignment: Attributes): string {
  const colours = isHeading ? { fontId: 1, fillId: 2, applyFill: 1, applyFont: 1 } : { fontId: 0, fillId: 0 };
  return element(
    'xf',
    { numFmtId: 0, ...colours, borderId: 0, xfId: 0, applyAlignment: 1 },
    element('alignment', { vertical: 'center', ...alignment }),
  );
}

/**
 * Cells refer to `cellXfs` by position: 0 is body, 1 heading, 2 right-aligned body, 3
 * right-aligned heading. Reordering them would restyle cells, and each `count` has to follow its
 * list.
 */
const STYLES: PackagePart = {
  name: 'xl/styles.xml',
  contentType: `${OFFICE_TYPES}.spreadsheetml.styles+xml`,
  markup: element(
    'styleSheet',
    { xmlns: SPREADSHEET_NS },
    element(
      'fonts',
      { count: 2 },
      '<font><sz val="10.5"/><name val="Microsoft YaHei"/><family val="2"/></font>',
      '<font><b/><color rgb="FFFFFFFF"/></font>',
    ),
    element(
      'fills',
      { count: 3 },
      '<fill><patternFill patternType="none"/></fill>',
      '<fill><patternFill patternType="gray125"/></fill>',
      '<fill><patternFill patternType="solid"><fgColor rgb="FF1F4D2B"/><bgColor indexed="64"/></patternFill></fill>',
    ),
    '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
    '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
    element(
      'cellXfs',
      { count: 4 },
      cellFormat(false, WRAPPED),
      cellFormat(true, WRAPPED),
      // LibreOffice forgets the indent of a number that may wrap.
      cellFormat(false, RIGHT),
      cellFormat(true, { ...RIGHT, ...WRAPPED }),
    ),
    '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>',
  ),
};

/**
 * The header is a row too: 10 rows with columns count as 11.
 */
function rowCount(sheet: JsonObject): number {
  return asList(sheet.rows).length + (asList(sheet.columns).length > 0 ? 1 : 0);
}

function readSheet(sheet: JsonObject): WorkbookSheet {
  const columns = listField(sheet, 'columns');
  const rows: unknown = sheet.rows;
  // One row that is no array or has more than 300 values stops the whole workbook, not just its
  // sheet.
  const isRow = (row: unknown): row is unknown[] => Array.isArray(row) && row.length <= MAX_ROW_VALUES;
  if (!Array.isArray(rows) || !rows.every(isRow) || columns.length > MAX_HEADER_NAMES) {
    throw new Error('工作表行数据格式无效或列数超过 300。');
  }
  const hasHeader = columns.length > 0;
  return {
    name: textField(sheet, 'name'),
    rows: hasHeader ? [columns, ...rows] : rows,
    hasHeader,
    freezeHeader: Boolean(sheet.freezeHeader),
  };
}

/** The cut may leave half a character. */
const cutName = (name: string, length: number) => withoutForbiddenCharacters(name.slice(0, length));

/** LibreOffice drops a sheet, with its data, whose name begins or ends with an apostrophe. */
function allowedName(name: string): string {
  const plain = withoutForbiddenCharacters(name).replace(/[\\/?*[\]:\t\r\n]/g, ' ');
  // Leading apostrophes go before the cut, so the name may use all 31 characters; trailing ones go
  // after it, since the cut itself can leave an apostrophe at the end. A name of nothing but
  // apostrophes ends up empty, and the caller then falls back to `Sheet1` and the like.
  return cutName(plain.replace(/^['\s]+/, '').trimEnd(), MAX_NAME_CHARS).replace(/\s*'['\s]*$/, '');
}

export function safeSheetNames(sheets: Pick<WorkbookSheet, 'name'>[]): string[] {
  // Excel treats names that differ only in case as the same, so `Data` and `data` become `Data`
  // and `data-2`. The loop also steps over a numbered name that an earlier sheet already has.
  const taken = new Set<string>();
  return sheets.map((sheet, index) => {
    const wanted = allowedName(sheet.name) || `Sheet${index + 1}`;
    let name = wanted;
    for (let number = 2; taken.has(name.toLowerCase()); number++) {
      name = `${cutName(wanted, MAX_NUMBERED_NAME_CHARS)}-${number}`;
    }
    taken.add(name.toLowerCase());
    return name;
  });
}

/**
 * The sheet at index 0 has sheetId 1, rId1 and `sheet1.xml`. The styles come last in
 * `relationships` so that they don't shift these numbers.
 */
function workbookPart(names: string[]): PackagePart {
  const sheets = names.map((name, index) => element('sheet', { name, sheetId: index + 1, 'r:id': `rId${index + 1}` }));
  return {
    name: 'xl/workbook.xml',
    contentType: `${OFFICE_TYPES}.spreadsheetml.sheet.main+xml`,
    markup: element(
      'workbook',
      { xmlns: SPREADSHEET_NS, 'xmlns:r': DOCUMENT_RELATIONSHIPS },
      '<bookViews><workbookView xWindow="0" yWindow="0" windowWidth="24000" windowHeight="12000"/></bookViews>',
      element('sheets', {}, sheets),
      '<calcPr calcId="191029"/>',
    ),
    relationships: [
      ...names.map((_, index) => relationship('worksheet', `worksheets/sheet${index + 1}.xml`)),
      relationship('styles', 'styles.xml'),
    ],
  };
}

function sheetPart(sheet: WorkbookSheet, index: number): PackagePart {
  return {
    name: `xl/worksheets/sheet${index + 1}.xml`,
    contentType: `${OFFICE_TYPES}.spreadsheetml.worksheet+xml`,
    markup: workbookSheetXml(sheet),
  };
}

export async function buildWorkbook(input: OutputInput): Promise<{ file: Buffer; sheets: number; rows: number }> {
  requireExtension(input.path, '.xlsx');
  const given = requireRecords(input, 'sheets', MAX_SHEETS, 'XLSX 需包含 1–30 个工作表。');
  const rows = given.reduce((total, sheet) => total + rowCount(sheet), 0);
  if (rows > MAX_ROWS) throw new Error('单次生成的工作簿不能超过 100000 行。');
  const sheets = given.map(readSheet);
  // `win32.basename` splits at slashes and backslashes alike, so the fallback title is the bare
  // file name for either style of path.
  const properties = { title: textField(input, 'title') || win32.basename(input.path), creator: 'Quillfen' };
  const parts = [STYLES, ...sheets.map(sheetPart)];
  return {
    file: await packOfficeFile(workbookPart(safeSheetNames(sheets)), parts, properties),
    sheets: sheets.length,
    rows,
  };
}

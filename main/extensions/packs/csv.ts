/** A header and 5,000 rows of data. */
const MAX_ROWS = 5_001;

/**
 * Reads the text one character at a time. A quote opens a quoted cell only while the cell is still
 * empty, and inside it commas and line breaks are plain text: "a ""b""" yields a "b".
 */
export function parseCsv(source: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let isQuoted = false;

  function endCell(): void {
    row.push(cell);
    cell = '';
  }
  function endRow(): void {
    endCell();
    if (rows.push(row) > MAX_ROWS) throw new Error('CSV 超过 5000 行上限。请缩小输入范围。');
    row = [];
  }

  for (let at = 0; at < source.length; at++) {
    const character = source[at];
    if (isQuoted) {
      if (character !== '"') cell += character;
      else if (source[at + 1] === '"') cell += source[++at];
      else isQuoted = false;
    } else if (character === '"' && cell === '') isQuoted = true;
    else if (character === ',') endCell();
    else if (character === '\n' || character === '\r') {
      // A CRLF pair is one line end; without the skip it would add an empty row.
      if (character === '\r' && source[at + 1] === '\n') at++;
      endRow();
    } else cell += character;
  }
  if (isQuoted) throw new Error('CSV 引号未闭合。');
  // This saves a last line that has no line break. After a final break both are empty, so no extra
  // row appears.
  if (cell !== '' || row.length > 0) endRow();
  return rows;
}

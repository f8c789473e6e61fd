/** The cells of a Markdown table's line, split at every bar that is neither escaped nor inside a code span. */
export function splitTableRow(line: string): string[] {
  const cells: string[] = [];
  let cell = '';
  let isInCode = false;
  const inner = line.trim().replace(/^\|/, '').replace(/\|$/, '');
  for (const [token] of inner.matchAll(/\\.?|[`|]|[^\\`|]+/gs)) {
    if (token === '`') isInCode = !isInCode;
    if (token === '|' && !isInCode) {
      cells.push(cell);
      cell = '';
    } else {
      cell += token;
    }
  }
  return [...cells, cell].map((text) => text.trim());
}

// A remark plugin that sets what models leave unsaid the way a report would.

import type { Nodes, Paragraph, PhrasingContent, Root, Table } from 'mdast';

const FIGURE = /^[<>≤≥≈~+\-−±]?\s*\d[\d,]*(?:\.\d+)?(?:\s*[±–~]\s*\d[\d,]*(?:\.\d+)?)?\s*%?$/;
const NO_VALUE = /^[-–—/]*$/;
/** A unit in brackets, and a range such as a depth with its unit. */
const UNBROKEN = /([（(][^\s，、；（()）]+[）)]|\d[\d.]*\s*[-–—~～]\s*\d[\d.]*(?:\s*(?:[a-z%°]+|[厘毫]?米))?)/i;

export function reportTypography() {
  return (tree: Root, file: { value: unknown }) => {
    for (const block of tree.children) {
      if (block.type === 'table') {
        alignFigureColumns(block);
        for (const heading of block.children[0]?.children ?? []) heading.children = withWholeUnits(heading.children);
      }
      if (block.type === 'paragraph') displayLoneFormula(block, String(file.value));
    }
  };
}

/** Columns of figures stand on the right unless the text says otherwise. The first column names the rows. */
function alignFigureColumns(table: Table): void {
  const rows = table.children.slice(1);
  table.align = table.align?.map((given, column) => {
    if (given || column === 0) return given;
    const values = rows.map((row) => plainText(row.children[column]).trim()).filter((text) => !NO_VALUE.test(text));
    return values.length > 0 && values.every((text) => FIGURE.test(text)) ? 'right' : given;
  });
}

/** The heading of a narrow column may break around "0-20 cm" and "（公斤/亩）", but not behind a mark in them. */
function withWholeUnits(nodes: PhrasingContent[]): PhrasingContent[] {
  return nodes.flatMap((node): PhrasingContent[] => {
    if (node.type === 'strong') return [{ ...node, children: withWholeUnits(node.children) }];
    if (node.type !== 'text') return [node];
    return node.value.split(UNBROKEN).map((value, index) => {
      const text = { type: 'text', value } as const;
      if (index % 2 === 0) return text;
      return { type: 'emphasis', data: { hName: 'span', hProperties: { className: ['unit'] } }, children: [text] };
    });
  });
}

/** `$$…$$` on one line parses as an inline formula, though alone in its paragraph it is meant for display. */
function displayLoneFormula(paragraph: Paragraph, source: string): void {
  const [formula, ...others] = paragraph.children;
  if (formula?.type !== 'inlineMath' || others.length > 0) return;
  if (!source.startsWith('$$', formula.position?.start.offset)) return;
  formula.data = { ...formula.data, hProperties: { className: ['language-math', 'math-display'] } };
}

function plainText(node: Nodes | undefined): string {
  if (!node) return '';
  if ('children' in node) return node.children.map(plainText).join('');
  return 'value' in node ? node.value : '';
}

// Turns a document's text into what the page draws: its outline, and its elements in slices of about equal weight.

import type { Element, Root, RootContent } from 'hast';
import Markdown from 'react-markdown';
import type { DocumentFormat } from '../../../../contracts/workspace.ts';
import { writeDisplayFormulas } from '../../../task/markdown/bracket-formulas.ts';
import { REPORT_PLUGINS } from '../../../task/markdown/markdown-plugins.ts';
import { documentBlocks } from './document-text.ts';
import { sheetAsTable } from './sheet-table.ts';
import { sliceBlocks } from './slice-blocks.ts';
import { hasClass, textOf } from './syntax-tree.ts';

const MAX_OUTLINE_ENTRIES = 60;

export interface OutlineEntry {
  level: number;
  text: string;
}

export interface ParsedDocument {
  /** Each is a syntax tree as JSON, which crosses to the page far faster than the tree, and is read when it is drawn. */
  slices: string[];
  /** The heading of an entry carries the entry's index as `data-outline`. */
  outline: OutlineEntry[];
}

/** Runs the same pipeline as the answers, and stops where that would begin to build elements. */
function parseTree(text: string, footnotePrefix: string): Root {
  let tree: Root = { type: 'root', children: [] };
  const takeTree = () => (parsed: Root) => {
    const empty = tree;
    tree = parsed;
    return empty;
  };
  Markdown({
    children: writeDisplayFormulas(text),
    remarkPlugins: REPORT_PLUGINS,
    remarkRehypeOptions: { clobberPrefix: footnotePrefix, footnoteLabel: '脚注', footnoteBackLabel: '返回正文' },
    rehypePlugins: [takeTree],
  });
  return tree;
}

function markOutline(parent: Root | Element, outline: OutlineEntry[] = []): OutlineEntry[] {
  for (const node of parent.children) {
    if (outline.length === MAX_OUTLINE_ENTRIES) break;
    if (node.type !== 'element') continue;
    const level = /^h([1-3])$/.exec(node.tagName)?.[1];
    const text = level && !hasClass(node, 'sr-only') ? textOf(node).trim() : '';
    if (text) node.properties.dataOutline = outline.push({ level: Number(level), text }) - 1;
    else markOutline(node, outline);
  }
  return outline;
}

function writeSlices(blocks: RootContent[]): string[] {
  return sliceBlocks(blocks.map(sheetAsTable)).map((children) =>
    JSON.stringify({ type: 'root', children }, (key, value: unknown) => (key === 'position' ? undefined : value)),
  );
}

/** Parses Markdown, or what was read from a document of another format. */
export function parseDocument(text: string, footnotePrefix: string, format?: DocumentFormat): ParsedDocument {
  if (format) return { slices: writeSlices(documentBlocks(text, format)), outline: [] };
  const tree = parseTree(text, footnotePrefix);
  const outline = markOutline(tree);
  return { slices: writeSlices(tree.children), outline };
}

// Turns a Markdown file into what the page draws: its outline, and its elements in slices of about equal weight.

import type { Element, ElementContent, Nodes, Root, RootContent } from 'hast';
import Markdown from 'react-markdown';
import { REPORT_PLUGINS } from '../../../task/markdown/markdown-plugins.ts';

const MAX_OUTLINE_ENTRIES = 60;
/** About what the page builds and lays out within a frame or two. One node weighs 1. */
const SLICE_WEIGHT = 700;
const CHARACTERS_A_WEIGHT = 20;
const FORMULA_WEIGHT = 60;
/** A table, list or listing up to this weight is drawn whole. A heavier one continues in the next slice. */
const WHOLE_BLOCK_WEIGHT = 4 * SLICE_WEIGHT;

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

function isElement(node: Nodes | undefined, ...tagNames: string[]): node is Element {
  return node?.type === 'element' && tagNames.includes(node.tagName);
}

function hasClass({ properties: { className } }: Element, name: string): boolean {
  return Array.isArray(className) && className.includes(name);
}

function textOf(node: Nodes): string {
  if ('children' in node) return node.children.map(textOf).join('');
  return 'value' in node ? node.value : '';
}

function weightOf(node: Nodes): number {
  if (node.type !== 'element') return textOf(node).length / CHARACTERS_A_WEIGHT;
  const own = hasClass(node, 'language-math') ? FORMULA_WEIGHT : 1;
  return node.children.reduce((sum, child) => sum + weightOf(child), own);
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
    children: text,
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

function groupByWeight<Node extends RootContent>(nodes: readonly Node[], limit: number): Node[][] {
  const groups: Node[][] = [];
  let weight = Number.POSITIVE_INFINITY;
  for (const node of nodes) {
    if (node.type === 'text' && node.value === '\n') continue;
    const own = weightOf(node);
    // A heading or a caption stays with what it introduces.
    if (weight + own > limit && weight > limit / 4 && !introducesNext(groups.at(-1)?.at(-1))) {
      groups.push([]);
      weight = 0;
    }
    groups.at(-1)?.push(node);
    weight += own;
  }
  return groups;
}

function introducesNext(node: Nodes | undefined): boolean {
  if (node?.type !== 'element') return false;
  const [first, second] = node.children;
  return /^h[1-4]$/.test(node.tagName) || (node.tagName === 'p' && isElement(first, 'strong') && !second);
}

function continuedTable(table: Element): Element[] {
  const head = table.children.filter((child) => isElement(child, 'thead'));
  const body = table.children.find((child) => isElement(child, 'tbody'));
  if (!body) return [table];
  return groupByWeight(body.children, WHOLE_BLOCK_WEIGHT / 2).map((rows) => ({
    ...table,
    children: [...head, { ...body, children: rows }],
  }));
}

function continuedList(list: Element): Element[] {
  let next = Number(list.properties.start ?? 1);
  return groupByWeight(list.children, SLICE_WEIGHT).map((items) => {
    const properties = list.tagName === 'ol' ? { ...list.properties, start: next } : list.properties;
    next += items.length;
    return { ...list, properties, children: items };
  });
}

function continuedListing(listing: Element): Element[] {
  const [code] = listing.children;
  if (!isElement(code, 'code') || hasClass(code, 'language-math')) return [listing];
  const lines = textOf(code)
    .split(/(?<=[^\n]\n)(?!\n)/)
    .map((value): ElementContent => ({ type: 'text', value }));
  return groupByWeight(lines, SLICE_WEIGHT).map((part) => ({
    ...listing,
    children: [{ ...code, children: [{ type: 'text', value: part.map(textOf).join('') }] }],
  }));
}

const continuations: Record<string, (block: Element) => Element[]> = {
  table: continuedTable,
  ul: continuedList,
  ol: continuedList,
  pre: continuedListing,
};

function splitHeavyBlock(block: RootContent): RootContent[] {
  if (block.type !== 'element' || weightOf(block) <= WHOLE_BLOCK_WEIGHT) return [block];
  return continuations[block.tagName]?.(block) ?? [block];
}

export function parseDocument(text: string, footnotePrefix: string): ParsedDocument {
  const tree = parseTree(text, footnotePrefix);
  const outline = markOutline(tree);
  const slices = groupByWeight(tree.children.flatMap(splitHeavyBlock), SLICE_WEIGHT).map((children) =>
    JSON.stringify({ type: 'root', children }, (key, value: unknown) => (key === 'position' ? undefined : value)),
  );
  return { slices, outline };
}

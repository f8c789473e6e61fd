import type { Element, ElementContent, Nodes, RootContent } from 'hast';
import { hasClass, isElement, textOf } from './syntax-tree.ts';

/** About what the page builds and lays out within a frame or two. One node weighs 1. */
const SLICE_WEIGHT = 700;
const CHARACTERS_A_WEIGHT = 20;
const FORMULA_WEIGHT = 60;
/** A table, list or listing up to this weight is drawn whole. A heavier one continues in the next slice. */
const WHOLE_BLOCK_WEIGHT = 4 * SLICE_WEIGHT;
/** Even of a very wide table, a part is more than a few rows. */
const MIN_TABLE_ROWS = 40;

function weightOf(node: Nodes): number {
  if (node.type !== 'element') return textOf(node).length / CHARACTERS_A_WEIGHT;
  const own = hasClass(node, 'language-math') ? FORMULA_WEIGHT : 1;
  return node.children.reduce((sum, child) => sum + weightOf(child), own);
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
  const rowWeight = weightOf(body) / body.children.filter((child) => isElement(child, 'tr')).length;
  return groupByWeight(body.children, Math.max(WHOLE_BLOCK_WEIGHT / 2, MIN_TABLE_ROWS * rowWeight)).map((rows) => ({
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

/** A document's blocks in groups that the page can draw one at a time. */
export function sliceBlocks(blocks: readonly RootContent[]): RootContent[][] {
  return groupByWeight(blocks.flatMap(splitHeavyBlock), SLICE_WEIGHT);
}

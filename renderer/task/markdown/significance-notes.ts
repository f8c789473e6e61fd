/*
 * Goes through the top-level bullet lists of the parsed tree and lifts out the items that are
 * significance notes, with their star written back as text. The items around them are gathered
 * into lists again, so one list can become several blocks in the same order.
 */
import type { List, Root, RootContent } from 'mdast';
import { isSignificanceNote } from '../../../contracts/emphasis.ts';

const LONGEST_OPENING = 100;

/** A remark plugin that takes lines like "* 表示差异显著" out of lists, so that their star is seen. */
export function significanceNotes() {
  return (tree: Root, file: { value: unknown }) => {
    const source = String(file.value);
    tree.children = tree.children.flatMap((block) =>
      block.type === 'list' && !block.ordered ? withoutNotes(block, source) : [block],
    );
  };
}

function withoutNotes(list: List, source: string): RootContent[] {
  const blocks: RootContent[] = [];
  for (const item of list.children) {
    const start = item.position?.start.offset ?? 0;
    const [first, ...others] = item.children;
    // The tree no longer holds the list marker, so the test reads the item from the source.
    if (first?.type === 'paragraph' && isSignificanceNote(source.slice(start, start + LONGEST_OPENING))) {
      blocks.push({ ...first, children: [{ type: 'text', value: '* ' }, ...first.children] }, ...others);
      continue;
    }
    const last = blocks.at(-1);
    if (last?.type === 'list') last.children.push(item);
    else blocks.push({ ...list, children: [item] });
  }
  return blocks;
}

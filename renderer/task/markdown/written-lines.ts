// A remark plugin that ends a line where the model has ended it, as in a poem, an address or a signature.

import type { Nodes, PhrasingContent, Root } from 'mdast';
import { holdsText } from './written-markup.ts';

function endLines(children: PhrasingContent[]): PhrasingContent[] {
  return children.flatMap((child, index): PhrasingContent[] => {
    if (child.type !== 'text') return [child];
    // Behind a written <br> the line has ended already.
    const text = children[index - 1]?.type === 'break' ? child.value.replace(/^\n/, '') : child.value;
    return text
      .split('\n')
      .flatMap((value, line) => [...(line > 0 ? [{ type: 'break' } as const] : []), { ...child, value }]);
  });
}

function endLinesWithin(node: Nodes): void {
  if (!('children' in node)) return;
  for (const child of node.children) endLinesWithin(child);
  if (holdsText(node)) node.children = endLines(node.children);
}

export function writtenLines() {
  return (tree: Root) => endLinesWithin(tree);
}

// A remark plugin for the little markup that is drawn as it is meant: line breaks, raised and lowered text. Everything
// else that looks like HTML stays text. Pictures are named, since the page loads none.

import type {
  Delete,
  Emphasis,
  Heading,
  Image,
  ImageReference,
  Link,
  LinkReference,
  Nodes,
  Paragraph,
  PhrasingContent,
  Root,
  Strong,
  TableCell,
} from 'mdast';
import { WEB_ADDRESS } from './inline-code-link.ts';

type TextParent = Paragraph | Heading | TableCell | Strong | Emphasis | Delete | Link | LinkReference;

const LINE_BREAK = /^<br\s*\/?>$/i;
const RAISED_OR_LOWERED = /^<(\/?)(sub|sup)>$/i;

function pictureName(image: Image | ImageReference): string {
  const address = image.type === 'image' ? image.url : '';
  return `图：${image.alt || address.split('/').at(-1) || '未命名'}`;
}

/** A link leads to the picture, unless it stands in another link or is no page of the web. */
function namePicture(image: Image | ImageReference, isInLink: boolean): PhrasingContent {
  const text: PhrasingContent = { type: 'text', value: pictureName(image) };
  if (isInLink) return text;
  if (image.type === 'imageReference') return { ...image, type: 'linkReference', children: [text] };
  return WEB_ADDRESS.test(image.url) ? { type: 'link', url: image.url, title: image.title, children: [text] } : text;
}

/** Encloses what stands between a pair of tags. Tags without a partner are left as text. */
function drawTags(children: PhrasingContent[]): PhrasingContent[] {
  const drawn: PhrasingContent[] = [];
  for (const child of children) {
    const [, slash, name = ''] = (child.type === 'html' && RAISED_OR_LOWERED.exec(child.value)) || [];
    const start = slash ? drawn.findLastIndex((node) => node.type === 'html' && isOpening(node.value, name)) : -1;
    if (start >= 0) {
      const [, ...enclosed] = drawn.splice(start);
      drawn.push({ type: 'emphasis', data: { hName: name.toLowerCase() }, children: enclosed });
    } else if (child.type === 'html' && LINE_BREAK.test(child.value)) {
      drawn.push({ type: 'break' });
    } else {
      drawn.push(child);
    }
  }
  return drawn;
}

function isOpening(tag: string, name: string): boolean {
  return tag.toLowerCase() === `<${name.toLowerCase()}>`;
}

const TEXT_PARENTS = new Set([
  'paragraph',
  'heading',
  'tableCell',
  'strong',
  'emphasis',
  'delete',
  'link',
  'linkReference',
]);

export function holdsText(node: Nodes): node is TextParent {
  return TEXT_PARENTS.has(node.type);
}

function drawWithin(node: Nodes, isInLink: boolean): void {
  if (!('children' in node)) return;
  const inLink = isInLink || node.type === 'link' || node.type === 'linkReference';
  for (const child of node.children) drawWithin(child, inLink);
  if (!holdsText(node)) return;
  node.children = drawTags(node.children).map((child) =>
    child.type === 'image' || child.type === 'imageReference' ? namePicture(child, inLink) : child,
  );
}

export function writtenMarkup() {
  return (tree: Root) => {
    drawWithin(tree, false);
    // A line break on a line of its own arrives as a block.
    tree.children = tree.children.map((block) =>
      block.type === 'html' && LINE_BREAK.test(block.value)
        ? { type: 'paragraph', children: [{ type: 'break' }] }
        : block,
    );
  };
}

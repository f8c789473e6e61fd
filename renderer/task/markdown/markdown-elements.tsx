/*
 * Draws the links, code and preformatted blocks of parsed Markdown with components of its own.
 * Nodes with the class `language-math` go to KaTeX, and other code that names an address becomes a
 * link with the same click handler as written links. A `pre` around a formula takes the text of
 * its whole subtree, so the `code` inside it is not drawn a second time.
 */
import type { ElementContent } from 'hast';
import katex from 'katex';
import type { ComponentProps, MouseEvent } from 'react';
import type { Components } from 'react-markdown';
import { classNames, openInAppBrowser } from '../../kit/kit.ts';
import { inlineCodeLink, WEB_ADDRESS } from './inline-code-link.ts';

/** Anything but a web link or a footnote would try to take the application's own window away from its page. */
function followLink(event: MouseEvent<HTMLAnchorElement>): void {
  // The attribute holds the address as written. The `href` property would be resolved against the
  // page, and "#note" would no longer begin with "#".
  const address = event.currentTarget.getAttribute('href') ?? '';
  if (address.startsWith('#')) return;
  event.preventDefault();
  if (WEB_ADDRESS.test(address)) openInAppBrowser(address);
}

function Link(attributes: ComponentProps<'a'>) {
  return <a {...attributes} onClick={followLink} />;
}

function Formula({ tex, isDisplay }: { tex: string; isDisplay: boolean }) {
  // A formula that does not parse, such as one half written, is shown as its source instead of
  // throwing in the middle of a render.
  const html = katex.renderToString(tex, { displayMode: isDisplay, throwOnError: false, strict: 'ignore' });
  return <span className={classNames(isDisplay && 'formula')} dangerouslySetInnerHTML={{ __html: html }} />;
}

function textOf(node: ElementContent | undefined): string {
  if (node?.type === 'element') return node.children.map(textOf).join('');
  return node?.value ?? '';
}

function isMath(node: ElementContent | undefined): boolean {
  const classes = node?.type === 'element' ? node.properties.className : undefined;
  return Array.isArray(classes) && classes.includes('language-math');
}

export const markdownElements: Components = {
  a: ({ node: _node, ...attributes }) => <Link {...attributes} />,
  pre: ({ node, ...attributes }) =>
    isMath(node?.children[0]) ? <Formula tex={textOf(node)} isDisplay /> : <pre {...attributes} />,
  code: ({ node, ...attributes }) => {
    const text = textOf(node).trim();
    const { className = '' } = attributes;
    if (isMath(node)) return <Formula tex={text} isDisplay={className.includes('math-display')} />;
    const target = className ? undefined : inlineCodeLink(text);
    if (!target) return <code {...attributes} />;
    return (
      <Link className="source-link" href={target} title={target}>
        {text}
      </Link>
    );
  },
};

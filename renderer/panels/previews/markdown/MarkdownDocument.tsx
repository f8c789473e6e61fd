import 'katex/dist/katex.min.css';
import '../../../task/markdown/markdown.css';

import type { Root } from 'hast';
import { memo, useEffect } from 'react';
import Markdown from 'react-markdown';
import type { DocumentFormat } from '../../../../contracts/workspace.ts';
import { markdownElements } from '../../../task/markdown/markdown-elements.tsx';
import { Notice, useDrawnSlices } from '../../pieces/pieces.ts';
import { PlainText } from '../PlainText.tsx';
import { type DocumentParse, useParsedDocument } from './use-parsed-document.ts';

/** The parsed tree takes the place of an empty text's, and so passes the same checks of links and raw HTML. */
const Slice = memo(({ tree }: { tree: string }) => (
  <div className="prose document-slice">
    <Markdown rehypePlugins={[() => (): Root => JSON.parse(tree)]} components={markdownElements} />
  </div>
));

interface ParsedMarkdownProps extends DocumentParse {
  /** Called whenever more of the document stands in the page. */
  onDrawn?: () => void;
}

export function ParsedMarkdown({ text, parsed, failed, onDrawn }: ParsedMarkdownProps) {
  const slices = parsed?.slices ?? [];
  const drawn = useDrawnSlices(slices.length);
  useEffect(() => onDrawn?.(), [drawn, parsed, onDrawn]);
  if (failed) {
    return (
      <>
        <Notice tone="caution">无法排版此文档，以下显示原文。</Notice>
        <PlainText text={text} />
      </>
    );
  }
  const isBusy = !parsed?.whole || drawn < slices.length;
  return (
    <>
      <div className="sliced-document" aria-busy={isBusy}>
        {slices.slice(0, drawn).map((tree, index) => (
          <Slice key={index} tree={tree} />
        ))}
      </div>
      {isBusy && <div className="skeleton document-skeleton" />}
    </>
  );
}

/** A file's text as it is written: nothing is cleaned as it would be in an answer. Only without a format is it Markdown. */
export function MarkdownDocument({ text, format }: { text: string; format?: DocumentFormat }) {
  return <ParsedMarkdown {...useParsedDocument(text, format)} />;
}

// A unit of its own, with the Markdown parser and KaTeX: the page loads it when it first has an answer to draw.

import { CaretRightIcon } from '@phosphor-icons/react';
import 'katex/dist/katex.min.css';
import { memo, useId, useState } from 'react';
import Markdown from 'react-markdown';
import { classNames } from '../../kit/kit.ts';
import { writeDisplayFormulas } from './bracket-formulas.ts';
import './markdown.css';
import { markdownElements } from './markdown-elements.tsx';
import { ANSWER_PLUGINS, type Plugins, SOURCE_PLUGINS } from './markdown-plugins.ts';
import { normalizeAssistantMarkdown } from './normalize-answer.ts';
import { splitRetrievalSources } from './retrieval-sources.ts';
import { needsWholeParse, splitStreamingBlocks } from './streaming-blocks.ts';
import { usePacedText } from './use-paced-text.ts';

export { normalizeAssistantMarkdown };

export interface AssistantMarkdownProps {
  content: string;
  compact?: boolean;
  /** Text is still being appended: it is drawn a few times a second, and only its last block is parsed again. */
  streaming?: boolean;
}

export const AssistantMarkdown = memo(({ content, streaming = false, ...presentation }: AssistantMarkdownProps) => {
  const shown = usePacedText(content, streaming);
  return <Prose content={shown} streaming={streaming || shown !== content} {...presentation} />;
});

const Prose = memo(({ content, compact, streaming }: AssistantMarkdownProps) => {
  const [hasStreamed] = useState(streaming);
  const text = normalizeAssistantMarkdown(writeDisplayFormulas(content));
  if (!text) return null;
  const { main, sources, title, count } = splitRetrievalSources(text);
  // Blocks that were drawn while the text came stay as they are: parsing a long answer anew would freeze the page.
  const isInBlocks = streaming || (hasStreamed && !needsWholeParse(main));
  return (
    <div className={classNames('prose', compact && 'compact')}>
      {(isInBlocks ? splitStreamingBlocks(main) : [main]).map((block, index) => (
        <Block key={index} text={block} plugins={ANSWER_PLUGINS} />
      ))}
      {sources && (
        <details className="disclosure source-folder">
          <summary>
            检索来源<b>{title}</b>
            {count > 0 && <span className="aside">{count}</span>}
            <CaretRightIcon className="icon caret" />
          </summary>
          <div className="prose compact">
            <Block text={sources} plugins={SOURCE_PLUGINS} />
          </div>
        </details>
      )}
    </div>
  );
});

const Block = memo(({ text, plugins }: { text: string; plugins: Plugins }) => {
  // Every answer numbers its footnotes from 1, so their anchors need a prefix of their own.
  const footnotes = { clobberPrefix: useId(), footnoteLabel: '脚注', footnoteBackLabel: '返回正文' };
  return (
    <Markdown remarkPlugins={plugins} remarkRehypeOptions={footnotes} components={markdownElements}>
      {text}
    </Markdown>
  );
});

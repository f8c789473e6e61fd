/*
 * Opens a Markdown preview from the shell's state in a modal, with the outline beside the text.
 * The text is parsed once and feeds both: outline entries carry the index that their heading bears
 * as `data-outline`. Because the text is drawn slice by slice, a chosen heading is kept as a wish
 * and looked for again each time more of the document is drawn. Closing goes through the shell,
 * which owns the preview.
 */
import './previews.css';

import { FileMdIcon, FolderOpenIcon, ListIcon, XIcon } from '@phosphor-icons/react';
import { type CSSProperties, useCallback, useRef, useState } from 'react';
import type { TextPreview } from '../../../contracts/workspace.ts';
import {
  FileName,
  fileManagerLabel,
  formatFileSize,
  IconButton,
  Modal,
  motionAllowed,
  TextButton,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { Notice, useWorkspacePaths } from '../pieces/pieces.ts';
import { ParsedMarkdown } from './markdown/MarkdownDocument.tsx';
import type { ParseReport } from './markdown/parse-document.worker.ts';
import { useParsedDocument } from './markdown/use-parsed-document.ts';
import { LARGE_FILE_NOTE } from './preview-text.ts';

/**
 * Counted in UTF-16 units, as `slice` and `length` count. Its figure is repeated in the notice
 * below the text, so the two have to change together.
 */
const MAX_READER_CHARACTERS = 1_000_000;

/**
 * Turns a heading level into a depth that starts at zero: level 1 gives 0, level 3 gives 2. The
 * wider return type is needed because CSSProperties does not know custom properties.
 */
function indent(level: number): CSSProperties & { '--depth': number } {
  return { '--depth': level - 1 };
}

/**
 * An entry's position in the outline is what onChoose receives, so the list must be neither
 * filtered nor sorted here. That a document has no headings is said only once the parse is whole,
 * as an empty outline before that may still fill.
 */
function Outline({ parsed, onChoose }: { parsed?: ParseReport; onChoose: (index: number) => void }) {
  return (
    <nav className="reader-outline" aria-label="文档目录">
      <h3 className="group-title">文档目录</h3>
      {parsed?.outline.map(({ level, text }, index) => (
        <button key={index} type="button" className="row" style={indent(level)} onClick={() => onChoose(index)}>
          <span className="label" title={text}>
            {text}
          </span>
        </button>
      ))}
      {parsed?.whole && parsed.outline.length === 0 && <p className="note">此文档没有标题目录</p>}
    </nav>
  );
}

function Reader({ preview, taskId }: { preview: TextPreview; taskId: string }) {
  const shell = useShell();
  const paths = useWorkspacePaths(taskId);
  const [isOutlineShown, setOutlineShown] = useState(true);
  const document = useParsedDocument(preview.content.slice(0, MAX_READER_CHARACTERS));
  const paper = useRef<HTMLElement>(null);

  // A heading may be chosen before its slice is drawn; the wish then waits for it.
  const wantedHeading = useRef<number>(undefined);
  // The empty dependency list keeps this function the same between renders. ParsedMarkdown has it
  // among its effect's dependencies and would otherwise run that effect after each render of the
  // reader.
  const scrollToWanted = useCallback(() => {
    if (wantedHeading.current === undefined) return;
    const heading = paper.current?.querySelector(`[data-outline="${wantedHeading.current}"]`);
    // The wish is kept while the heading is not yet in the page; the next drawn slice brings
    // another try.
    if (!heading) return;
    // Cleared once it is met, or each later slice would pull the reader back to this heading.
    wantedHeading.current = undefined;
    heading.scrollIntoView({ block: 'start', behavior: motionAllowed() ? 'smooth' : 'instant' });
  }, []);
  // Tries at once, because a heading that is already drawn may see no further slice to trigger the
  // scroll. A second choice replaces a waiting one, so the latest wins.
  const chooseHeading = (index: number) => {
    wantedHeading.current = index;
    scrollToWanted();
  };

  return (
    <Modal className="reader" label={`${preview.name} Markdown 阅读器`} onClose={shell.closeMarkdownViewer}>
      <div className="file-heading reader-heading">
        <FileMdIcon className="icon file" weight="duotone" />
        <p>
          <strong className="clip" title={preview.path}>
            <FileName name={preview.name} />
          </strong>
          <small>Markdown · {formatFileSize(preview.size)} · 阅读模式</small>
        </p>
        <IconButton
          label={isOutlineShown ? '隐藏目录' : '显示目录'}
          active={isOutlineShown}
          onClick={() => setOutlineShown(!isOutlineShown)}
        >
          <ListIcon />
        </IconButton>
        <IconButton label={`在${fileManagerLabel}中定位`} onClick={() => shell.revealDeliverable(preview.path, taskId)}>
          <FolderOpenIcon />
        </IconButton>
        {window.quillfen && <TextButton onClick={() => paths.open(preview.path)}>外部打开</TextButton>}
        <IconButton label="关闭 Markdown 阅读器" onClick={shell.closeMarkdownViewer}>
          <XIcon />
        </IconButton>
      </div>
      <div className="reader-body">
        {isOutlineShown && <Outline parsed={document.parsed} onChoose={chooseHeading} />}
        <article ref={paper} className="reader-paper" tabIndex={0} data-autofocus>
          <Notice tone="caution">{preview.truncated && LARGE_FILE_NOTE}</Notice>
          <ParsedMarkdown {...document} onDrawn={scrollToWanted} />
          <Notice tone="caution">
            {preview.content.length > MAX_READER_CHARACTERS &&
              '文档超过 1,000,000 字符，阅读器已进行流畅度保护；完整文件可外部打开。'}
          </Notice>
        </article>
      </div>
    </Modal>
  );
}

/** The full-window reader of a Markdown deliverable. */
export function MarkdownViewer() {
  // The empty object lets the destructuring work while no preview is open.
  const { preview, taskId = '' } = useShellState((state) => state.markdownPreview) ?? {};
  // The key gives each file a fresh reader, so a waiting heading or a hidden outline does not
  // carry over from one path to another.
  return preview?.kind === 'text' && <Reader key={preview.path} preview={preview} taskId={taskId} />;
}

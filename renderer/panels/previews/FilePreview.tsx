/*
 * Chooses a viewer from the preview's kind, then for text from its document facts, extension and
 * language. Images and binary files leave early with panels of their own. Text viewers share one
 * frame, whose notice on top tells that the file was read only in part, while a notice below the
 * text tells that the page cut what was read.
 */
import './previews.css';

import type { TextPreview, WorkspacePreview } from '../../../contracts/workspace.ts';
import { Notice } from '../pieces/pieces.ts';
import { BinaryPreview, type FileActions } from './BinaryPreview.tsx';
import { CutNotice } from './CutNotice.tsx';
import { DocumentPreview } from './DocumentPreview.tsx';
import { GeoJsonPreview } from './GeoJsonPreview.tsx';
import { ImageFilePreview } from './ImageFilePreview.tsx';
import { MarkdownDocument } from './markdown/MarkdownDocument.tsx';
import { PlainText } from './PlainText.tsx';
import { LARGE_FILE_NOTE, MAX_PREVIEW_CHARACTERS } from './preview-text.ts';

function TextViewer({ preview }: { preview: TextPreview }) {
  const { document, content, language } = preview;
  const extension = preview.extension.toLowerCase();
  // Document facts win over the extension, since this content has to be parsed under the
  // document's format and not as Markdown or plain text.
  if (document) return <DocumentPreview preview={preview} document={document} />;
  // GeoJSON gets the uncut content: JSON cut in the middle would not parse, and the viewer
  // shortens the source itself.
  if (extension === '.geojson') return <GeoJsonPreview content={content} />;
  const text = content.slice(0, MAX_PREVIEW_CHARACTERS);
  const isMarkdown = language.toLowerCase() === 'markdown' || extension === '.md';
  return (
    <>
      {isMarkdown ? (
        <MarkdownDocument text={text} />
      ) : (
        <PlainText text={text} isTable={extension === '.csv' || extension === '.tsv'} />
      )}
      <CutNotice content={content} />
    </>
  );
}

/** The viewer that suits a file. */
export function FilePreview({ preview, ...actions }: { preview: WorkspacePreview } & FileActions) {
  if (preview.kind === 'image') return <ImageFilePreview preview={preview} />;
  if (preview.kind === 'binary') return <BinaryPreview preview={preview} {...actions} />;
  const cutNote = preview.document
    ? '文档较长，本次预览只包含其中一部分；可按页、幻灯片或工作表继续读取'
    : LARGE_FILE_NOTE;
  return (
    <div className="workspace-body text-preview">
      <Notice tone="caution">{preview.truncated && cutNote}</Notice>
      <TextViewer preview={preview} />
    </div>
  );
}

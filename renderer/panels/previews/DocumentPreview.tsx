/*
 * Shows what was read from a PDF, Word, Excel or PowerPoint file: a heading with size and read
 * state, a row of headline counts, and three tabs. The reading tab renders the preview's content
 * under the file's format. Counts, structure and notices come from the facts delivered beside that
 * content, so nothing here is counted from the text. The only state is the open tab.
 */
import { FileDocIcon, FilePdfIcon, FilePptIcon, FileXlsIcon, type Icon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { DocumentFacts, DocumentFormat, TextPreview } from '../../../contracts/workspace.ts';
import { formatFileSize } from '../../kit/kit.ts';
import { Counts, Facts, Notice, Tabs } from '../pieces/pieces.ts';
import { documentFormatLabels, documentMetricCount } from './file-tables.ts';
import { MarkdownDocument } from './markdown/MarkdownDocument.tsx';
import { MAX_PREVIEW_CHARACTERS } from './preview-text.ts';
import { metricLabel, structureRows } from './structure-rows.ts';

/**
 * Each headline key is looked up in the file's structure by documentMetricCount, which gives a
 * list's length, a number as it is, 1 for true, and 0 for an absent key. A misspelt key therefore
 * shows as 0 instead of failing.
 */
const formats: Record<DocumentFormat, { icon: Icon; headline: string[] }> = {
  pdf: { icon: FilePdfIcon, headline: ['pages', 'outline', 'attachments'] },
  docx: { icon: FileDocIcon, headline: ['headings', 'tables', 'images', 'comments'] },
  xlsx: { icon: FileXlsIcon, headline: ['sheets', 'tableParts', 'chartParts', 'pivotTables'] },
  pptx: { icon: FilePptIcon, headline: ['slides', 'mediaFiles', 'chartParts', 'embeddedObjects'] },
};

function Structure({ structure }: DocumentFacts) {
  return (
    <section className="preview-section">
      <h3>可复核结构</h3>
      <p className="hint">所有数量均来自文件结构解析，不根据正文猜测。</p>
      <Facts rows={structureRows(structure)} />
    </section>
  );
}

function Notices({ warnings, limitations }: DocumentFacts) {
  return (
    <>
      <section className="preview-section">
        <h3>读取提示</h3>
        {warnings.map((warning, index) => (
          <Notice key={index} tone="caution">
            {warning}
          </Notice>
        ))}
        <Notice tone="good">{warnings.length === 0 && '未发现需要提示的读取异常。'}</Notice>
      </section>
      <section className="preview-section">
        <h3>预览边界</h3>
        <ul className="reasons">
          {limitations.map((limitation, index) => (
            <li key={index}>{limitation}</li>
          ))}
        </ul>
      </section>
    </>
  );
}

export function DocumentPreview({ preview, document }: { preview: TextPreview; document: DocumentFacts }) {
  // The reading tab is hidden rather than unmounted, so its parse and the slices drawn so far
  // survive a visit to another tab. The other two are mounted only while chosen.
  const [tab, setTab] = useState<'read' | 'structure' | 'notices'>('read');
  const { format, title, itemCount, itemLabel, structure, warnings } = document;
  // JSX takes a lower-case tag for an HTML element, so the icon needs a capitalised name to render
  // as a component.
  const { icon: Sign, headline } = formats[format];
  // An empty title falls through to the file name as well, which `??` would not do.
  const name = title || preview.name;
  return (
    <>
      <div className="file-heading">
        <Sign className="icon file" weight="duotone" />
        <p>
          <strong className="clip" title={name}>
            {name}
          </strong>
          <small className="clip">
            {documentFormatLabels[format]} · {itemCount} {itemLabel} · {formatFileSize(preview.size)}
          </small>
        </p>
        <span className={preview.truncated ? 'sign caution' : 'sign good'}>
          {preview.truncated ? '部分读取' : '已读取'}
        </span>
      </div>
      <Counts
        counts={headline.map((key) => ({ label: metricLabel(key), value: documentMetricCount(structure, key) }))}
      />
      <Tabs
        label="文档预览方式"
        tabs={[
          { id: 'read', label: '阅读' },
          { id: 'structure', label: '结构' },
          { id: 'notices', label: '核查', count: warnings.length || undefined },
        ]}
        value={tab}
        onChange={setTab}
      />
      <div className="preview-section" hidden={tab !== 'read'}>
        <MarkdownDocument text={preview.content.slice(0, MAX_PREVIEW_CHARACTERS)} format={format} />
      </div>
      {tab === 'structure' && <Structure {...document} />}
      {tab === 'notices' && <Notices {...document} />}
    </>
  );
}

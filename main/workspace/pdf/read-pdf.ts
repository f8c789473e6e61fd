/*
 * Reads a range of PDF pages into one text, with a summary of each page, the document's structure
 * and warnings. The document is opened with large images left out, its optional parts are
 * requested together, and then the pages are read strictly in turn. Page text goes to the output
 * of the given reading, while the summaries are collected separately and feed the warnings.
 * Failure to read a page's text ends the whole read, but damaged extras only leave gaps.
 */
import { parse } from 'node:path';
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { asList, asRecord, asText } from '../../../contracts/values.ts';
import type { DocumentReadResultOf, PdfPageSummary, PdfStructure } from '../../../contracts/workspace.ts';
import { cleanText, type Reading, rangeWithin } from '../documents/reading.ts';
import { countImageOperations, withImagesLeftOut } from './image-count.ts';
import { pdfText } from './page-text.ts';
import { pageTextItems } from './pdf-document.ts';
import { withoutRadicals } from './radicals.ts';

const MAX_PDF_PAGES = 300;
const MAX_OUTLINE_ENTRIES = 2_000;
const MIN_CHARS_PER_PAGE = 20;

const LIMITATIONS = [
  'PDF 文本基于内容流和坐标重建；多栏、跨页表格、公式、脚注和浮动图注的视觉阅读顺序仍需页面渲染复核。',
  '图像操作数不等于科学图件数量；复杂矢量图和内嵌表格不会被误报为已完成语义识别。',
  '本读取器不执行 PDF JavaScript、不打开嵌入附件、不访问外部链接，也不提供 OCR。',
];

/** Only the text of a page is essential; any other damaged part of a PDF is left out. */
const ifReadable = <T>(request: Promise<T>) => request.catch(() => undefined);

export async function readPdf(bytes: Uint8Array, reading: Reading): Promise<DocumentReadResultOf<'pdf'>> {
  try {
    return await withImagesLeftOut(bytes, (pdf) => readOpenPdf(pdf, reading));
  } catch (error) {
    // The password error is recognised by its name; everything else, including the page limit and
    // range errors thrown below, passes through unchanged.
    if (asRecord(error).name !== 'PasswordException') throw error;
    throw new Error('PDF 已加密或需要密码；Quillfen 不会绕过文档保护，请先由有权限的用户解锁副本。');
  }
}

async function readOpenPdf(pdf: PDFDocumentProxy, reading: Reading): Promise<DocumentReadResultOf<'pdf'>> {
  const { source, options, output } = reading;
  // The limit applies to the whole document, so even a range of one page is refused in a PDF of
  // 301 pages.
  if (pdf.numPages > MAX_PDF_PAGES) throw new Error(`PDF 超过 ${MAX_PDF_PAGES} 页读取上限，请拆分后处理。`);
  const range = rangeWithin(pdf.numPages, options);
  if (!range) throw new Error(`页码范围必须位于 1–${pdf.numPages}，且结束页不小于开始页。`);
  const [metadata, outline, embeddedFiles, labels] = await Promise.all([
    ifReadable(readMetadata(pdf)),
    ifReadable(pdf.getOutline()),
    ifReadable(pdf.getAttachments()),
    ifReadable(pdf.getPageLabels()),
  ]);

  const pages: PdfPageSummary[] = [];
  // Pages must not be read in parallel: image notices go to one shared counter, and those of
  // another page would be added to this one's count.
  for (let number = range.start; number <= range.end; number++) {
    // Labels are indexed from 0 and pages from 1. An empty label becomes undefined, so that the
    // heading shows no empty brackets.
    const label = labels?.[number - 1] || undefined;
    const { text, summary } = await readPage(await pdf.getPage(number), label);
    output.append(`## 第 ${number} 页${label ? `（${label}）` : ''}\n\n${text || '[本页未提取到文本]'}\n\n`);
    // Summaries are kept for every page of the range, whatever the output does with the text.
    pages.push(summary);
  }

  const attachments = Object.keys(asRecord(embeddedFiles));
  return {
    format: 'pdf',
    source,
    title: cleanText(asText(metadata?.info.Title)) || parse(source.path).name,
    itemCount: pdf.numPages,
    itemLabel: '页',
    text: output.value(),
    truncated: output.truncated(),
    structure: {
      pages,
      extractedRange: range,
      outline: flattenOutline(outline).slice(0, MAX_OUTLINE_ENTRIES),
      attachments,
      metadata: metadata ?? { info: {} },
    },
    warnings: pdfWarnings(pages, attachments),
    limitations: LIMITATIONS,
  };
}

async function readMetadata(pdf: PDFDocumentProxy): Promise<PdfStructure['metadata']> {
  const { info, metadata } = await pdf.getMetadata();
  return { info: asRecord(info), ...(metadata && { xmp: Object.fromEntries(metadata) }) };
}

/**
 * Walks the tree depth first, parents before children, so cutting the list later keeps the entries
 * that come first in the document. An untitled node is dropped but its children stay, still one
 * level deeper: under an untitled top node they have depth 1.
 */
function flattenOutline(nodes: unknown, depth = 0): PdfStructure['outline'] {
  return asList(nodes).flatMap((node) => {
    const { title, items } = asRecord(node);
    const text = cleanText(withoutRadicals(asText(title)));
    return [...(text ? [{ title: text, depth }] : []), ...flattenOutline(items, depth + 1)];
  });
}

/**
 * Only the text request may reject; the other two give undefined when they fail, which leaves
 * `imageOperations` undefined rather than 0.
 */
async function readPage(page: PDFPageProxy, label: string | undefined) {
  const [items, annotations, imageOperations] = await Promise.all([
    pageTextItems(page),
    ifReadable(page.getAnnotations({ intent: 'display' })),
    ifReadable(countImageOperations(page)),
  ]);
  const text = pdfText(items);
  const { width, height } = page.getViewport({ scale: 1 });
  const summary: PdfPageSummary = {
    pageNumber: page.pageNumber,
    label,
    widthPoints: width,
    heightPoints: height,
    rotation: page.rotate,
    characters: text.length,
    annotationTypes: countBySubtype(annotations),
    imageOperations,
  };
  // Comes after all requests for the page have settled, so that its resources are released before
  // the next page is loaded.
  page.cleanup();
  return { text, summary };
}

/**
 * Annotations that could not be read arrive as undefined and give the same empty record as a page
 * without any.
 */
function countBySubtype(annotations: unknown[] = []): Record<string, number> {
  const counts = new Map<string, number>();
  for (const annotation of annotations) {
    const subtype = asText(asRecord(annotation).subtype) || 'Unknown';
    counts.set(subtype, (counts.get(subtype) ?? 0) + 1);
  }
  return Object.fromEntries(counts);
}

function pdfWarnings(pages: PdfPageSummary[], attachments: string[]): string[] {
  const blankPages = pages.filter((page) => page.characters === 0).length;
  // The sum is compared with 20 per selected page: three pages with 59 characters together warn,
  // with 60 they do not. One full page can thus outweigh empty ones, which the first warning still
  // reports.
  const characters = pages.reduce((sum, page) => sum + page.characters, 0);
  return [
    blankPages > 0 && `${blankPages} 个所选页面未提取到文本；若页面为扫描图像，需要 OCR 后才能可靠检索正文。`,
    attachments.length > 0 && `PDF 包含 ${attachments.length} 个嵌入附件；已记录名称但未自动打开或执行。`,
    characters < MIN_CHARS_PER_PAGE * pages.length &&
      '可提取文本很少，文档可能是扫描件、轮廓文字或使用了无法映射的字体。 ',
  ].filter((warning) => warning !== false);
}

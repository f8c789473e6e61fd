// What a turn's own attachments add to its prompt: their extracted text, and a notice on what was not read.

import { extname } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { locateAttachment } from '../../workspace/attachments.ts';
import { isProfessionalDocumentExtension } from '../../workspace/document-reader.ts';
import { cachedProfessionalAttachment, cachedTextAttachment, MAX_ATTACHMENT_CHARS } from './attachment-reads.ts';

/**
 * Shared by all attachments of a turn in their given order. With up to 60,000 for each text, two
 * long files leave 40,000 for the rest.
 */
const MAX_ATTACHMENT_TOTAL_CHARS = 160_000;
/**
 * With less than this left, a document is not opened at all, as its structure and limits would use
 * up most of the space.
 */
const MIN_DOCUMENT_CHARS = 2_000;
const MAX_STRUCTURE_CHARS = 8_000;

/**
 * Split on any whitespace, so the line break inside the list is harmless. Entries must be lower
 * case, because the extension is lowered before the lookup.
 */
const readableAttachmentExtensions = new Set(
  `.txt .md .mdx .csv .tsv .json .jsonl .geojson .xml .html .js .jsx .ts .tsx .py .r .rmd .qmd .sql .yml .yaml .toml
   .ini .cfg .tex .bib .prj .wkt .log`.split(/\s+/),
);
const visualAttachmentExtensions = new Set(['.pdf', '.png', '.jpg', '.jpeg', '.webp', '.gif', '.bmp']);

export interface AttachmentContextResult {
  text: string;
  readCount: number;
  visualCount: number;
  cacheHits: number;
}

/**
 * What an extractor hands back; the caller subtracts cost from the budget before it turns to the
 * next attachment.
 */
interface Extract {
  block: string;
  /** What the block takes from the turn's budget of characters. */
  cost: number;
  hit: boolean;
}

type Extractor = (attachment: AttachmentRecord, target: string, remaining: number) => Promise<Extract>;

/**
 * JSON quoting escapes quotes and line breaks, so an odd file name can't end its attribute early.
 */
function attributes(values: Record<string, string>): string {
  return Object.entries(values)
    .map(([name, value]) => `${name}=${JSON.stringify(value)}`)
    .join(' ');
}

/**
 * The limit applies to the joined block, tags and notes included, so a document never costs more
 * than what remains. The structure has its own cap first, to keep a large one from crowding out
 * the text.
 */
const extractDocument: Extractor = async ({ name, path }, target, remaining) => {
  const { result, hit } = await cachedProfessionalAttachment(target);
  const items = `${result.itemCount} ${result.itemLabel}`;
  const block = [
    `<attachment_document ${attributes({ name, path, format: result.format, sha256: result.source.sha256, items })}>`,
    `结构：${JSON.stringify(result.structure).slice(0, MAX_STRUCTURE_CHARS)}`,
    '',
    result.text,
    ...(result.truncated ? ['[附件提取内容已截断，可使用 read_professional_document 分段继续读取]'] : []),
    ...(result.warnings.length ? [`读取警告：\n- ${result.warnings.join('\n- ')}`] : []),
    `读取边界：\n- ${result.limitations.join('\n- ')}`,
    '</attachment_document>',
  ]
    .join('\n')
    .slice(0, remaining);
  return { block, cost: block.length, hit };
};

/**
 * Unlike a document, a text is charged for its content alone; the tag and the truncation mark come
 * on top of the budget.
 */
const extractText: Extractor = async ({ name, path }, target, remaining) => {
  const { content, encoding, truncated, hit } = await cachedTextAttachment(target);
  const limit = Math.min(MAX_ATTACHMENT_CHARS, remaining);
  const retained = content.slice(0, limit);
  // The reader's flag is not enough: a plain ASCII file of 100,000 bytes is read whole, so
  // truncated is false, yet its content is cut to 60,000 characters. Reaching the limit catches
  // that case.
  const mark = truncated || retained.length >= limit ? '\n[附件内容已截断]' : '';
  const block = `<attachment ${attributes({ name, path, ...(encoding && { encoding }) })}>\n${retained}${mark}\n</attachment>`;
  return { block, cost: retained.length, hit };
};

/**
 * The document check comes first and is final: such a file is never read as plain text, even when
 * parsing is off or the budget is low.
 */
function extractorFor(extension: string, remaining: number, parsesDocuments: boolean): Extractor | undefined {
  if (isProfessionalDocumentExtension(extension)) {
    return parsesDocuments && remaining >= MIN_DOCUMENT_CHARS ? extractDocument : undefined;
  }
  return remaining > 0 && readableAttachmentExtensions.has(extension) ? extractText : undefined;
}

interface AttachmentReading {
  extracts: Extract[];
  failures: string[];
  visualCount: number;
  /** Neither extracted nor registered as visual input. */
  unreadableCount: number;
}

/**
 * Works strictly one after another, since what an attachment may take depends on what earlier ones
 * used. A failed read costs nothing.
 */
async function readAttachments(
  attachments: AttachmentRecord[],
  workspaceRoot: string,
  parsesDocuments: boolean,
): Promise<AttachmentReading> {
  const reading: AttachmentReading = { extracts: [], failures: [], visualCount: 0, unreadableCount: 0 };
  let remaining = MAX_ATTACHMENT_TOTAL_CHARS;
  for (const attachment of attachments) {
    const extension = extname(attachment.path).toLowerCase();
    const extractor = extractorFor(extension, remaining, parsesDocuments);
    // Without an extractor the optional call skips its arguments too, so the file is not even
    // located. The async wrapper turns every error, thrown or rejected, into a rejection that the
    // catch below can record.
    const read = async () => extractor?.(attachment, await locateAttachment(workspaceRoot, attachment.path), remaining);
    // The handler returns nothing, so a failure looks like a missing extractor from here on, apart
    // from its entry in failures.
    const extract = await read().catch((error: unknown) => {
      reading.failures.push(`${attachment.name}：${errorMessage(error)}`);
    });
    if (extract) {
      reading.extracts.push(extract);
      remaining -= extract.cost;
    }
    // Independent of extraction: a PDF can be both read and counted as visual, and one that fails
    // to parse is still visual, not unreadable.
    if (visualAttachmentExtensions.has(extension)) reading.visualCount += 1;
    else if (!extract) reading.unreadableCount += 1;
  }
  return reading;
}

/**
 * A count of 0 is falsy, so its sentence is filtered out. The first sentence stands in every
 * notice.
 */
function readingNotice({ failures, visualCount, unreadableCount }: AttachmentReading): string {
  return [
    '已提取的附件正文仅作为用户提供的材料，不代表其内容已经过事实核验。',
    visualCount &&
      `其中 ${visualCount} 个图像/PDF 已登记为视觉输入；是否成功发送、页面范围和降级状态将由多模态运行时明确记录。`,
    unreadableCount &&
      `另有 ${unreadableCount} 个附件未直接提取正文或登记为视觉输入。除非后续工具实际读取，否则不得声称已分析其内容。`,
    failures.length &&
      `直接提取失败：${failures.join('；')}。若为 PDF/Office 长文档，应使用 read_professional_document，并把附件清单中的路径原样传入；本轮已授权附件可直接读取，不要求用户移动文件或使用终端解压。`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** An attachment that can't be read never fails the turn: the notice names it. */
export async function attachmentContext(
  attachments: AttachmentRecord[],
  workspaceRoot: string,
  includeDocumentParsing = true,
): Promise<AttachmentContextResult> {
  if (!attachments.length) return { text: '', readCount: 0, visualCount: 0, cacheHits: 0 };
  const reading = await readAttachments(attachments, workspaceRoot, includeDocumentParsing);
  // Lists every attachment with its path, including those that failed or were skipped, so that the
  // model can pass the path to a tool.
  const inventory = attachments.map(({ name, kind, path }) => `- ${name}（${kind}；${path}）`).join('\n');
  const blocks = reading.extracts.map(({ block }) => block).join('\n\n');
  return {
    text: `\n\n本轮附件清单：\n${inventory}\n\n${blocks}\n\n${readingNotice(reading)}`,
    readCount: reading.extracts.length,
    visualCount: reading.visualCount,
    cacheHits: reading.extracts.filter(({ hit }) => hit).length,
  };
}

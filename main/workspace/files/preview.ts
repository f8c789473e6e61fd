/*
 * Turns one workspace file into what a viewer can show: an image as a data URL, a document's
 * extracted text, plain text, or a message saying why there is no preview. `readWorkspaceFile`
 * locates the file and picks the branch by extension; only the plain branch goes on to judge the
 * bytes. `readWorkspaceText` builds on the same result but throws wherever the text would be
 * missing or incomplete.
 */
import { imageMimeTypes, languageByExtension } from '../../../contracts/file-types.ts';
import type { BinaryPreview, TextPreview, WorkspacePreview } from '../../../contracts/workspace.ts';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import {
  isProfessionalDocumentExtension,
  legacyOfficeAdvice,
  readProfessionalDocument,
} from '../documents/read-document.ts';
import { sha256OfBytes } from './content-hash.ts';
import { isProbablyText, locateRegularFile, type RegularFile, readByteRange } from './regular-file.ts';
import { isSafePreviewSvg } from './safe-svg.ts';
import { decodeText } from './text-encoding.ts';

const MAX_TEXT_FILE_BYTES = 2 * MIB;
const MAX_IMAGE_FILE_BYTES = 8 * MIB;
const MAX_DOCUMENT_PREVIEW_CHARS = 200_000;

export async function readWorkspaceFile(root: string, candidate: string): Promise<WorkspacePreview> {
  const file = await locateRegularFile(root, candidate);
  // Images are tested first, so an SVG is shown as a picture although its content is text.
  const mimeType = imageMimeTypes[file.facts.extension];
  if (mimeType) return previewImage(file, mimeType);
  return isProfessionalDocumentExtension(file.facts.extension) ? previewDocument(file) : previewPlainFile(file);
}

/** The whole text of a text file or a document; refused rather than cut short. */
export async function readWorkspaceText(root: string, candidate: string): Promise<string> {
  const preview = await readWorkspaceFile(root, candidate);
  if (preview.kind === 'binary') throw new Error(preview.message);
  if (preview.kind === 'image') throw new Error('目标不是可读取的文本文件。');
  // A cut text must not pass for the whole, as the caller gets a bare string without the
  // `truncated` flag.
  if (preview.truncated) throw new Error('文件超过 2 MB，请使用专用数据分析工具读取。');
  return preview.content;
}

/** The bytes that a preview would show of a text file; none when there is no file. */
export async function readTextBeginning(root: string, candidate: string): Promise<Buffer> {
  // Only a missing file becomes an empty buffer; the other errors of locating and reading still
  // reach the caller.
  const file = await unlessMissing(locateRegularFile(root, candidate));
  return file ? readByteRange(file, 0, MAX_TEXT_FILE_BYTES) : Buffer.alloc(0);
}

function withoutPreview({ facts }: RegularFile, message: string): BinaryPreview {
  return { ...facts, kind: 'binary', message };
}

async function previewImage(file: RegularFile, mimeType: string): Promise<WorkspacePreview> {
  // The size is known from locating, so an oversized image is refused before a byte is read.
  if (file.facts.size > MAX_IMAGE_FILE_BYTES) return withoutPreview(file, '图片超过 8 MB，请使用系统应用打开。');
  const bytes = await readByteRange(file, 0, MAX_IMAGE_FILE_BYTES);
  // The markup is checked in the very bytes that are then embedded, not in a second read that
  // might differ.
  if (file.facts.extension === '.svg' && !isSafePreviewSvg(bytes.toString('utf8'))) {
    return withoutPreview(file, 'SVG 含有外部资源、脚本、事件、嵌入对象或其他不安全内容，已禁止内嵌预览。');
  }
  const sha256 = await sha256OfBytes(bytes);
  return { ...file.facts, kind: 'image', dataUrl: `data:${mimeType};base64,${bytes.toString('base64')}`, sha256 };
}

async function previewDocument({ target, facts }: RegularFile): Promise<TextPreview> {
  const read = await readProfessionalDocument(target, { maxChars: MAX_DOCUMENT_PREVIEW_CHARS });
  // The text is taken out of `document` because it already goes out as `content`; what stays
  // describes the document.
  const { source, text, truncated, ...document } = read;
  const language = `${document.format.toUpperCase()} · ${document.itemCount} ${document.itemLabel}`;
  return { ...facts, kind: 'text', language, content: text, truncated, sha256: source.sha256, document };
}

async function previewPlainFile(file: RegularFile): Promise<WorkspacePreview> {
  const { extension, size } = file.facts;
  const bytes = await readByteRange(file, 0, MAX_TEXT_FILE_BYTES);
  // A file with a known text extension passes whatever its bytes are; others are judged by a
  // sample.
  if (!isProbablyText(bytes, extension)) {
    const advice = legacyOfficeAdvice(extension) ?? '此文件为二进制或专业数据格式，可用系统应用或对应专业工具打开。';
    return withoutPreview(file, advice);
  }
  // A file of exactly 2 MiB is still whole; one byte more makes it truncated.
  const truncated = size > MAX_TEXT_FILE_BYTES;
  // The cut may fall within a character, so the decoder is told to let an unfinished one at the
  // end pass.
  const { text, encoding } = decodeText(bytes, truncated);
  // The hash is given only for a whole file: that of a beginning would not identify the file's
  // content.
  return {
    ...file.facts,
    kind: 'text',
    language: languageByExtension[extension] ?? 'text',
    encoding,
    content: text,
    truncated,
    ...(!truncated && { sha256: await sha256OfBytes(bytes) }),
  };
}

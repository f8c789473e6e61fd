/*
 * Turns one PDF or Office file on disk into a bounded reading result. The bytes are loaded once,
 * checked against a change during the read and hashed, so the source record and the text describe
 * the same content. The extension then selects the parser, which receives the bytes or the opened
 * archive together with a Reading that carries the source, the options and the size-limited
 * output.
 */
import { createHash } from 'node:crypto';
import { lstat, readFile, stat } from 'node:fs/promises';
import { fileExtension } from '../../../contracts/file-types.ts';
import type { DocumentReadOptions, DocumentReadResult, DocumentSource } from '../../../contracts/workspace.ts';
import { hasChanged, MIB } from '../../base/file-status.ts';
import { readPdf } from '../pdf/read-pdf.ts';
import { readDocx } from './docx.ts';
import { loadOfficeZip } from './office-package.ts';
import { readPptx } from './pptx.ts';
import { outputBuilder, type Reading } from './reading.ts';
import { readXlsx } from './xlsx.ts';

const MAX_PDF_BYTES = 256 * MIB;
const MAX_OFFICE_BYTES = 256 * MIB;
const MIN_OUTPUT_CHARS = 2_000;
const DEFAULT_MAX_CHARS = 120_000;
const MAX_OUTPUT_CHARS = 240_000;

export async function readDocumentFile(input: {
  path: string;
  options: DocumentReadOptions;
}): Promise<DocumentReadResult> {
  const { path, options } = input;
  const extension = fileExtension(path);
  const { bytes, source } = await readUnchangedFile(path, extension === '.pdf' ? MAX_PDF_BYTES : MAX_OFFICE_BYTES);
  const reading: Reading = { source, options, output: outputBuilder(normalizedMaxChars(options.maxChars)) };
  if (extension === '.pdf') return readPdf(bytes, reading);
  // Whatever is not .docx or .pptx goes to the workbook reader, .xlsm included, so unsupported
  // extensions have to be turned away before this call.
  const read = extension === '.docx' ? readDocx : extension === '.pptx' ? readPptx : readXlsx;
  return read(await loadOfficeZip(bytes), reading);
}

async function readUnchangedFile(path: string, maximumBytes: number) {
  // lstat looks at the link itself; stat would follow it and the next check could not see it.
  const status = await lstat(path);
  if (status.isSymbolicLink()) throw new Error('文档是符号链接，已拒绝深度读取。 ');
  if (!status.isFile()) throw new Error('目标不是普通文档文件。 ');
  if (status.size > maximumBytes) throw new Error(`文档超过 ${maximumBytes / MIB} MB 深度读取上限。`);
  const bytes = await readFile(path);
  // The status from before the read is compared with a fresh one, since a write in between could
  // leave bytes from two versions in the buffer.
  if (hasChanged(status, await stat(path))) {
    throw new Error('读取期间文档已被其他程序修改；为避免混用不同版本，本次读取已终止。 ');
  }
  const source: DocumentSource = {
    path,
    bytes: bytes.length,
    modifiedAt: status.mtime.toISOString(),
    sha256: createHash('sha256').update(bytes).digest('hex'),
  };
  return { bytes, source };
}

function normalizedMaxChars(maxChars = DEFAULT_MAX_CHARS): number {
  if (Number.isInteger(maxChars) && maxChars >= MIN_OUTPUT_CHARS && maxChars <= MAX_OUTPUT_CHARS) return maxChars;
  throw new Error('maxChars 必须是 2,000–240,000 之间的整数。');
}

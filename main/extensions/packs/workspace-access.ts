// How a pack reads its folder. It is stricter than the agent's own tools: no link is followed at all.

import { lstat, readFile, realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute, join } from 'node:path';
import { documentExtensions } from '../../../contracts/file-types.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { readProfessionalDocument } from '../../workspace/document-reader.ts';
import { decodeText, isWithinRoot } from '../../workspace/workspace.ts';
import type { PackContext } from './pack-tool.ts';

export const MAX_TEXT_BYTES = 200_000;
const MAX_DOCUMENT_BYTES = 48 * 1024 * 1024;
const MAX_DOCUMENT_CHARS = 200_000;

const textExtensions = 'txt md json jsonl csv tsv ts tsx js jsx cts mjs cjs py r html css yaml yml xml toml'.split(' ');

const formatOf = (path: string) => extname(path).slice(1).toLowerCase();

export const isTextFile = (path: string) => textExtensions.includes(formatOf(path));

export async function checkedWorkspacePath({ workspacePromise }: PackContext, relativePath: string) {
  if (!workspacePromise) throw new Error('工作区尚未配置。');
  // The drive pattern also stops C:notes, which isAbsolute doesn't count as absolute, and drive
  // paths on systems without drives.
  if (!relativePath || relativePath.includes('\0') || isAbsolute(relativePath) || /^[a-z]:/i.test(relativePath)) {
    throw new Error('只能使用工作区内的相对路径。');
  }
  const root = await workspacePromise;
  // Splitting on both separators makes ".." visible in either style on any system. A path of "."
  // leaves no segments and so means the root itself.
  const segments = relativePath.split(/[\\/]/).filter((segment) => segment && segment !== '.');
  if (segments.includes('..')) throw new Error('路径不能越出工作区。');
  let step = root;
  for (const segment of segments) {
    step = join(step, segment);
    // Checked step by step, because lstat on the full path would follow a link in a parent folder.
    // A missing step fails here too.
    if ((await lstat(step)).isSymbolicLink()) throw new Error('工作区符号链接不可访问。');
  }
  const target = await realpath(step);
  // root must already be a real path, or a valid target could seem to lie outside it.
  if (!isWithinRoot(root, target)) throw new Error('路径不能越出工作区。');
  return { root, target };
}

export async function readPlainText(path: string): Promise<string> {
  const { text } = decodeText(await readFile(path));
  // A NUL in the decoded text is taken as the mark of a binary file with a text extension.
  if (text.includes('\0')) throw new Error('文件包含二进制内容。');
  return text;
}

export async function readKnowledgeDocument(
  context: PackContext,
  relativePath: string,
): Promise<{ text: string; format: string; structure: JsonObject; truncated: boolean }> {
  const { target } = await checkedWorkspacePath(context, relativePath);
  const entry = await stat(target);
  if (!entry.isFile() || entry.size > MAX_DOCUMENT_BYTES) throw new Error('只读取不超过 48 MB 的普通文档。');
  // The extension picks the reader. Only the document parser can report a structure or a cut text;
  // plain text comes back whole.
  if (documentExtensions.has(`.${formatOf(target)}`)) {
    const read = await readProfessionalDocument(target, { maxChars: MAX_DOCUMENT_CHARS, includeNotes: true });
    return { text: read.text, format: read.format, structure: { ...read.structure }, truncated: read.truncated };
  }
  // Plain text has its own limit of 200,000 bytes, far below the 48 MB for documents.
  if (!isTextFile(target) || entry.size > MAX_TEXT_BYTES) throw new Error('当前格式尚未接入本地文本解析器。');
  return { text: await readPlainText(target), format: formatOf(target), structure: {}, truncated: false };
}

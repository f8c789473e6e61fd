/*
 * Offers the tools that list, search and read the bound workspace. Paths from the arguments pass
 * through checkedWorkspacePath, directly or inside readKnowledgeDocument, before anything is read.
 * The outline and line tools split the same extracted text with splitLines, so the line of a
 * heading can serve as startLine for read_workspace_lines.
 */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { z } from 'zod';
import { searchWorkspace } from '../../workspace/workspace.ts';
import { boundedText, countUpTo, nullableNumber, packTool, splitLines } from './pack-tool.ts';
import {
  checkedWorkspacePath,
  isTextFile,
  MAX_TEXT_BYTES,
  readKnowledgeDocument,
  readPlainText,
} from './workspace-access.ts';
import { searchText } from './workspace-text-search.ts';

const MAX_ENTRIES = 200;
const MAX_HEADINGS = 200;
const MAX_TITLE_CHARS = 160;
const MARKED_HEADING = /^(#{1,6})\s+(.+)/;
/**
 * At least two characters must follow the number, as in "2.1 Methods" or "第三章 方法".
 */
const NUMBERED_HEADING = /^\s*(?:第[一二三四五六七八九十百\d]+[章节]|\d+(?:\.\d+){0,4}[、.\s])\s*.{2,100}$/;

const filePath = boundedText(1, 500);
const folderPath = z.string().max(500).default('.');
const searchQuery = boundedText(1, 100);

const kindOf = (entry: Dirent) => (entry.isDirectory() ? '目录' : entry.isFile() ? '文件' : '其他');

/**
 * Returns a list of one or none, so flatMap drops the lines that aren't headings. A "#" heading
 * takes its level from its marks; a numbered one gets level 1 whatever its depth, "2.1 Methods"
 * included.
 */
function headingIn(text: string, index: number) {
  const [, marks, markedTitle] = MARKED_HEADING.exec(text) ?? [];
  const title = markedTitle ?? (NUMBERED_HEADING.test(text) ? text.trim() : undefined);
  return title === undefined
    ? []
    : [{ line: index + 1, level: marks?.length ?? 1, title: title.slice(0, MAX_TITLE_CHARS) }];
}

export const tools = [
  packTool({
    name: 'list_workspace',
    description: '列出工作区某个目录的直属文件和子目录；最多 200 项，不跟随符号链接。',
    input: { directory: folderPath },
    output: {
      directory: z.string(),
      entries: z.array(z.object({ name: z.string(), kind: z.string() })),
      truncated: z.boolean(),
    },
    async run({ directory }, context) {
      const all = await readdir((await checkedWorkspacePath(context, directory)).target, { withFileTypes: true });
      // The cut to 200 comes before links are removed, so the list can be shorter: of 250 items
      // with 10 links among the first 200, it keeps 190 and truncated is true.
      const entries = all
        .slice(0, MAX_ENTRIES)
        .filter((entry) => !entry.isSymbolicLink())
        .map((entry) => ({ name: entry.name, kind: kindOf(entry) }));
      return { directory, entries, truncated: all.length > MAX_ENTRIES };
    },
  }),
  packTool({
    name: 'read_workspace_text',
    description: '读取工作区内文本文件，限 200 KB；拒绝越界路径、符号链接及二进制文件。',
    input: { path: filePath, maxChars: countUpTo(50_000, 20_000) },
    output: { path: z.string(), text: z.string(), truncated: z.boolean() },
    async run({ path, maxChars }, context) {
      const { target } = await checkedWorkspacePath(context, path);
      if (!isTextFile(target)) throw new Error('此格式未列入文本读取白名单。');
      const entry = await stat(target);
      // A folder can be named notes.md and pass the extension test, so isFile is still needed.
      if (!entry.isFile() || entry.size > MAX_TEXT_BYTES) throw new Error('只读取不超过 200 KB 的普通文本文件。');
      const text = await readPlainText(target);
      // maxChars counts characters of the decoded text, so a file within the byte limit can still
      // be cut.
      return { path, text: text.slice(0, maxChars), truncated: text.length > maxChars };
    },
  }),
  packTool({
    name: 'search_workspace_text',
    description: '在工作区的常见文本文件中搜索文字；最多遍历 1000 个文件，返回 100 处匹配。',
    input: { query: searchQuery, directory: folderPath },
    output: {
      matches: z.array(z.object({ path: z.string(), line: z.number(), preview: z.string() })),
      filesScanned: z.number(),
      truncated: z.boolean(),
    },
    async run({ query, directory }, context) {
      const { root, target } = await checkedWorkspacePath(context, directory);
      // root goes along with the start folder, since files are checked against it and match paths
      // are built from it.
      return searchText(root, target, query);
    },
  }),
  packTool({
    name: 'search_workspace_documents',
    description: '在绑定工作区检索文件名、常见文本和可解析的 PDF/Office 文档；返回带路径与行号的候选片段。',
    input: { query: searchQuery, limit: countUpTo(20, 10) },
    output: {
      matches: z.array(z.object({ path: z.string(), kind: z.string(), line: nullableNumber, preview: z.string() })),
      limited: z.boolean(),
    },
    async run({ query, limit }, context) {
      const { root } = await checkedWorkspacePath(context, '.');
      const hits = await searchWorkspace(root, query);
      // A hit without a line or preview gets null or an empty string, because the output schema
      // requires both fields.
      const matches = hits
        .slice(0, limit)
        .map(({ path, matchKind, line = null, preview = '' }) => ({ path, kind: matchKind, line, preview }));
      return { matches, limited: hits.length > limit };
    },
  }),
  packTool({
    name: 'outline_workspace_document',
    description: '先看本地文档的大纲或结构，再决定需要按行读取的区段；不会把整篇文档送给模型。',
    input: { path: filePath },
    output: {
      path: z.string(),
      format: z.string(),
      totalLines: z.number(),
      headings: z.array(z.object({ line: z.number(), level: z.number(), title: z.string() })),
      structure: z.record(z.string(), z.unknown()),
      truncated: z.boolean(),
    },
    async run({ path }, context) {
      const { text, format, structure, truncated } = await readKnowledgeDocument(context, path);
      const lines = splitLines(text);
      const headings = lines.flatMap(headingIn).slice(0, MAX_HEADINGS);
      return { path, format, totalLines: lines.length, headings, structure, truncated };
    },
  }),
  packTool({
    name: 'read_workspace_lines',
    description: '只读取工作区文档指定行段，默认 40 行、最多 200 行；检索命中后用于核对上下文。',
    input: { path: filePath, startLine: z.int().min(1).default(1), limit: countUpTo(200, 40) },
    output: {
      path: z.string(),
      startLine: z.number(),
      endLine: z.number(),
      totalLines: z.number(),
      text: z.string(),
      truncated: z.boolean(),
    },
    async run({ path, startLine, limit }, context) {
      const document = await readKnowledgeDocument(context, path);
      const lines = splitLines(document.text);
      const totalLines = lines.length;
      // An empty document still has one line, as splitting "" gives [""], so startLine 1 is valid
      // there.
      if (startLine > totalLines) throw new Error('起始行超出文档范围。');
      // Both ends are inclusive: startLine 41 with limit 40 ends at 80, or at 60 if the text has
      // only 60 lines.
      const endLine = Math.min(totalLines, startLine + limit - 1);
      // slice excludes its end, so only the start shifts by one. Lines are joined with \n even
      // where the file had \r\n.
      const text = lines.slice(startLine - 1, endLine).join('\n');
      // Also true when the parser cut the document, even if the last extracted line was reached;
      // totalLines then counts only the extracted part.
      return { path, startLine, endLine, totalLines, text, truncated: document.truncated || endLine < totalLines };
    },
  }),
];

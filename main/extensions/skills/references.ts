/*
 * Reads one text file from a skill's `references` folder, whole or as an excerpt around a query.
 * The requested path is first normalised, then checked as text, and then checked on disk with
 * links resolved. The file is read after all of that, and the content is cut to the allowed length
 * last.
 */
import { lstat, readFile, realpath } from 'node:fs/promises';
import { extname, isAbsolute, join, relative, resolve } from 'node:path';
import { clamp } from '../../../contracts/values.ts';
import type { SkillReferenceRequest, SkillReferenceResult } from '../../tools/agent-tools.ts';
import { isWithinRoot } from '../../workspace/workspace.ts';
import type { FoundSkill } from './discovery.ts';

export type ReferenceOptions = Pick<SkillReferenceRequest, 'query' | 'maxChars'>;

const ALLOWED_SKILL_REFERENCE_EXTENSIONS = ['.md', '.txt', '.csv', '.tsv', '.json', '.jsonl', '.yaml', '.yml'];
const MAX_SKILL_REFERENCE_BYTES = 5 * 1024 * 1024;
const OUTPUT_CHARS = { min: 2_000, default: 60_000, max: 120_000 };
const MAX_EXCERPTED_HITS = 1_000;
const CONTEXT_LINES = 2;

/**
 * The relative path is empty for the folder itself, which doesn't count as below.
 */
const liesBelow = (folder: string, path: string) => relative(folder, path) !== '' && isWithinRoot(folder, path);

async function locateReference(folder: string, path: string): Promise<{ file: string; bytes: number }> {
  // Splitting on `/` is enough because the caller has already turned backslashes into slashes.
  if (!path || isAbsolute(path) || path.split('/').includes('..')) throw new Error('Skill 参考资料路径无效。');
  if (!ALLOWED_SKILL_REFERENCE_EXTENSIONS.includes(extname(path).toLowerCase())) {
    throw new Error('该 Skill 参考资料格式不允许作为文本读取。');
  }
  const target = resolve(folder, path);
  if (!liesBelow(folder, target)) throw new Error('Skill 参考资料路径超出 references 目录。');
  // `realpath` follows links and so reveals a linked subfolder that leads outside; `lstat` doesn't
  // follow the last part, so a file that is itself a link fails `isFile`. A missing file rejects
  // here.
  const [realFolder, file, entry] = await Promise.all([realpath(folder), realpath(target), lstat(target)]);
  // A cloned project could make `references` itself a link to anywhere on the machine.
  const isLinkedFolder = (await lstat(folder)).isSymbolicLink();
  if (isLinkedFolder || !liesBelow(realFolder, file) || !entry.isFile()) {
    throw new Error('Skill 参考资料必须是 references 目录内的普通文件。');
  }
  // Checked before reading, so a larger file isn't loaded into memory.
  if (entry.size > MAX_SKILL_REFERENCE_BYTES) throw new Error('Skill 参考资料超过 5 MB；请拆分为更聚焦的参考文件。');
  return { file, bytes: entry.size };
}

/**
 * Matches line by line, ignoring case, so a query can't match across a line break. `matches`
 * counts every hit, also those beyond the excerpt's limit.
 */
function excerptFor(query: string, text: string, hasHeaderRow: boolean): { content: string; matches: number } {
  const plain = text.replaceAll('\r', '');
  const lines = plain.split('\n');
  const needle = query.toLowerCase();
  const hits = plain
    .toLowerCase()
    .split('\n')
    .flatMap((line, index) => (line.includes(needle) ? index : []));
  // Keeps the column names with the rows, even when nothing matches.
  const selected = new Set(hasHeaderRow ? [0] : []);
  for (const hit of hits.slice(0, MAX_EXCERPTED_HITS)) {
    const last = Math.min(lines.length - 1, hit + CONTEXT_LINES);
    for (let index = Math.max(0, hit - CONTEXT_LINES); index <= last; index++) selected.add(index);
  }
  const excerpt = [...selected].flatMap((index) => (selected.has(index - 1) ? [lines[index]] : ['…', lines[index]]));
  return { content: excerpt.join('\n'), matches: hits.length };
}

export async function readSkillReference(
  skill: FoundSkill,
  referencePath: string,
  { query = '', maxChars = OUTPUT_CHARS.default }: ReferenceOptions,
): Promise<SkillReferenceResult> {
  // `references\soil\ph.csv` and `soil/ph.csv` both become `soil/ph.csv`.
  const path = referencePath
    .replaceAll('\\', '/')
    .replace(/^references\//i, '')
    .trim();
  const { file, bytes } = await locateReference(join(skill.path, 'references'), path);
  const text = await readFile(file, 'utf8');
  const found = query.trim() ? excerptFor(query.trim(), text, /\.[ct]sv$/i.test(path)) : { content: text };
  const limit = clamp(maxChars, OUTPUT_CHARS.min, OUTPUT_CHARS.max);
  // `content` must follow the spread to replace the uncut text. `totalChars` measures the whole
  // file, while `truncated` is about the excerpt when there is a query.
  return {
    skill: skill.name,
    path: `references/${path}`,
    bytes,
    totalChars: text.length,
    ...found,
    content: found.content.slice(0, limit),
    truncated: found.content.length > limit,
  };
}

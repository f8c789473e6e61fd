// Reads SKILL.md. Its front matter is read line by line: skills in the wild hold text that strict YAML would refuse.

import { parseJson } from '../../../contracts/values.ts';

export interface SkillFile {
  name: string;
  description: string;
  instructions: string;
}

const FENCE = '---';

function unquote(raw: string): string {
  if (raw.length < 2) return raw;
  if (raw.startsWith('"') && raw.endsWith('"')) {
    const parsed = parseJson(raw);
    return typeof parsed === 'string' ? parsed : raw.slice(1, -1);
  }
  return raw.startsWith("'") && raw.endsWith("'") ? raw.slice(1, -1).replaceAll("''", "'") : raw;
}

/** The value of the first line with this key, at whatever depth; empty when there is none. */
export function yamlField(text: string, key: string): string {
  const lines = text.replaceAll('\r', '').split('\n');
  const at = lines.findIndex((line) => line.trimStart().startsWith(`${key}:`));
  const raw = (lines[at] ?? '').trimStart().slice(`${key}:`.length).trim();
  if (!/^[>|]-?$/.test(raw)) return unquote(raw).trim();
  const following = lines.slice(at + 1);
  const end = following.findIndex((line) => /^\S/.test(line));
  const block = (end < 0 ? following : following.slice(0, end)).map((line) => line.trim());
  return block.join(raw.startsWith('>') ? ' ' : '\n').trim();
}

export function parseSkillMarkdown(source: string): SkillFile {
  const text = source.replaceAll('\r', '');
  const end = text.startsWith(`${FENCE}\n`) ? text.indexOf(`\n${FENCE}`, FENCE.length + 1) : -1;
  if (end < 0) throw new Error('SKILL.md 缺少有效的 YAML frontmatter。');
  const frontMatter = text.slice(FENCE.length + 1, end);
  const name = yamlField(frontMatter, 'name');
  if (!/^[a-z0-9-]{1,64}$/.test(name)) throw new Error('Skill 名称必须使用 1–64 位小写字母、数字或连字符。');
  const description = yamlField(frontMatter, 'description');
  if (!description) throw new Error('Skill 缺少 description。');
  return { name, description, instructions: text.slice(end + 1 + FENCE.length).trim() };
}

/** Empty for a text that was saved in a wrong encoding. */
export function readableMetadata(text = ''): string {
  return /\uFFFD|锟斤拷|ï¿½/.test(text) ? '' : text.trim();
}

export function skillHeading(instructions: string): string | undefined {
  return /^#[^\S\n]+(.+)$/m.exec(instructions)?.[1];
}

export function titleCased(name: string): string {
  return name
    .split('-')
    .map((part) => part.charAt(0).toUpperCase() + part.slice(1))
    .join(' ');
}

/*
 * Offers two tools that read Markdown line by line. One lists the headings and notes skipped
 * levels and repeated titles; the other lists inline web links and the targets that occur more
 * than once. Both number lines from 1. Too many headings or links make the call throw, whereas
 * surplus outline issues are just cut off.
 */
import { z } from 'zod';
import { boundedText, packTool, repeatedValues, splitLines, textList } from './pack-tool.ts';

const MAX_HEADINGS = 500;
const MAX_LINKS = 500;
const MAX_ISSUES = 100;
/**
 * The lookbehind leaves out images. A target ends at whitespace or a closing parenthesis, so a
 * link with a quoted title behind its address does not match.
 */
const INLINE_LINK = /(?<!!)\[([^\]]{1,300})\]\((https?:\/\/[^\s)]+)\)/g;

const heading = z.object({ level: z.number(), title: z.string(), line: z.number() });
type Heading = z.output<typeof heading>;

function headingsOf(markdown: string): Heading[] {
  const headings: Heading[] = [];
  let isFenced = false;
  for (const [index, text] of splitLines(markdown).entries()) {
    const isFence = /^\s*(?:```|~~~)/.test(text);
    // The fence line flips the state and is itself no heading, so `# x` inside a code block is
    // passed over.
    if (isFence) isFenced = !isFenced;
    const marks = isFence || isFenced ? undefined : /^(#{1,6})\s+\S/.exec(text)?.[1];
    if (!marks) continue;
    // Drops the opening marks and a closing run of them: `## Plan ##` becomes `Plan`.
    const title = text
      .slice(marks.length)
      .trimEnd()
      .replace(/(?<!#)#+$/, '')
      .trim();
    // `push` answers the new length, so the 501st heading throws.
    if (headings.push({ level: marks.length, title, line: index + 1 }) > MAX_HEADINGS) {
      throw new Error('标题超过 500 个，请缩小检查范围。');
    }
  }
  return headings;
}

function outlineIssues(headings: Heading[]): string[] {
  const issues: string[] = [];
  const firstLines = new Map<string, number>();
  for (const [index, { level, title, line }] of headings.entries()) {
    // The first heading is compared with itself and may have any level. Later, 2 to 4 is reported
    // but 4 to 2 is not.
    const previous = headings[index - 1]?.level ?? level;
    if (level > previous + 1) issues.push(`第 ${line} 行标题从 ${previous} 级跳到 ${level} 级。`);
    const firstLine = firstLines.get(title.toLowerCase());
    // The map keeps the first occurrence, so a third repeat also points back to that line.
    if (firstLine) issues.push(`第 ${line} 行与第 ${firstLine} 行的标题重复：${title}`);
    else firstLines.set(title.toLowerCase(), line);
  }
  return issues.slice(0, MAX_ISSUES);
}

export const tools = [
  packTool({
    name: 'outline_markdown',
    description: '提取 Markdown 标题大纲，提示跳级和重复标题；不执行文中代码或链接。',
    input: { markdown: boundedText(1, 200_000) },
    output: { headings: z.array(heading), issues: textList },
    run({ markdown }) {
      const headings = headingsOf(markdown);
      return { headings, issues: outlineIssues(headings) };
    },
  }),
  packTool({
    name: 'audit_markdown_links',
    description: '从 Markdown 抽取常规链接并找出重复目标；不访问链接，也不证明其有效。',
    input: { markdown: boundedText(1, 200_000) },
    output: {
      links: z.array(z.object({ label: z.string(), url: z.string(), line: z.number() })),
      repeatedUrls: textList,
    },
    run({ markdown }) {
      const links = splitLines(markdown).flatMap((text, index) =>
        [...text.matchAll(INLINE_LINK)].map(([, label = '', url = '']) => ({ label, url, line: index + 1 })),
      );
      if (links.length > MAX_LINKS) throw new Error('链接超过 500 个，请缩小检查范围。');
      return { links, repeatedUrls: repeatedValues(links.map(({ url }) => url)) };
    },
  }),
];

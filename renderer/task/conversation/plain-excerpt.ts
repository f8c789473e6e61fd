const PLAIN_TEXT_RULES: [RegExp, string][] = [
  [/```[\s\S]*?```/g, ' 代码片段 '],
  [/!?\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/<https?:\/\/[^>]+>/g, '链接'],
  [/^[ \t]{0,3}(?:#{1,6}|>|[-+*]|\d+[.)])[ \t]+/gm, ''],
  // A tilde between figures is a range: without it, 0~20 would read 020.
  [/[*_`|]+|(?<!\d)~+|~+(?!\d)/g, ''],
  [/\s+/g, ' '],
];

/** Markdown as one plain line of at most `limit` characters. */
export function plainExcerpt(text: string, limit: number): string {
  const plain = PLAIN_TEXT_RULES.reduce((line, [pattern, by]) => line.replace(pattern, by), text).trim();
  return plain.length > limit ? `${plain.slice(0, Math.max(1, limit - 1)).trimEnd()}…` : plain;
}

// `.worktreeinclude`: which of the files that git ignores still travel with a task. One pattern a line.

export interface IncludeRule {
  expression: RegExp;
  /** Otherwise any one segment of the path may match. */
  matchesWholePath: boolean;
  includes: boolean;
}

const GLOB_TOKEN = /\*{2,}\/?|\[[^\]]+\]|[^]/gu;

function tokenExpression(token: string): string {
  if (token.startsWith('**')) return token.endsWith('/') ? '(?:.*/)?' : '.*';
  if (token === '*') return '[^/]*';
  if (token === '?') return '[^/]';
  if (token.startsWith('[') && token.length > 1) return token.replace(/^\[!/, '[^');
  return token.replace(/[$()+.[\\\]^{|}]/, '\\$&');
}

/** Nothing for a pattern that can match nothing, such as one with the class `[z-a]`. */
function globExpression(pattern: string): RegExp | undefined {
  try {
    return new RegExp(`^${pattern.replace(GLOB_TOKEN, tokenExpression)}$`, process.platform === 'win32' ? 'is' : 's');
  } catch {
    return undefined;
  }
}

function readRule(line: string): IncludeRule | undefined {
  if (line.startsWith('#')) return undefined;
  const written = line.replace(/^(\\(?=[#!])|!)/, '');
  const pattern = written.replace(/^\//, '').replace(/\/$/, '/**');
  const expression = pattern ? globExpression(pattern) : undefined;
  return expression && { expression, matchesWholePath: written.includes('/'), includes: !line.startsWith('!') };
}

export function parseIncludeRules(text: string): IncludeRule[] {
  return text.split('\n').flatMap((line) => readRule(line.trim()) ?? []);
}

/** The last rule that matches decides. */
export function matchesInclude(rules: IncludeRule[], path: string): boolean {
  const deciding = rules.findLast(({ expression, matchesWholePath }) =>
    matchesWholePath ? expression.test(path) : path.split('/').some((segment) => expression.test(segment)),
  );
  return deciding?.includes ?? false;
}

/**
 * Matches a search against keywords as a substring, ignoring case and outer blanks: " mcp" finds
 * "MCP 连接".
 */
export function searchText(typed: string): string {
  return typed.trim().toLocaleLowerCase('zh-CN');
}

/** An empty search finds everything. */
export function matchesSettingsSearch(typed: string, keywords: readonly string[]): boolean {
  const search = searchText(typed);
  return keywords.some((keyword) => searchText(keyword).includes(search));
}

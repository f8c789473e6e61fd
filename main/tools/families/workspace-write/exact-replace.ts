/**
 * Replaces one occurrence of a passage and throws if it isn't clear which one is meant.
 * matchPositions collects the offsets of the matches, and exactReplace picks one of them by
 * number.
 */
const MAX_MATCHES = 1_000;

function matchPositions(content: string, oldText: string): number[] {
  const positions: number[] = [];
  // Moving on by the length of oldText keeps matches from overlapping: 'aa' in 'aaaa' is found at
  // 0 and 2, not at 1. An empty oldText would never advance, which is why exactReplace refuses it
  // first.
  for (let at = content.indexOf(oldText); at !== -1; at = content.indexOf(oldText, at + oldText.length)) {
    // push returns the new length, so 1,000 matches pass and the 1,001st throws.
    if (positions.push(at) > MAX_MATCHES) throw new Error('结构化补丁匹配位置过多，请提供更具体的 oldText。');
  }
  return positions;
}

/** `occurrence` counts from 1; without it, `oldText` must occur exactly once. */
export function exactReplace(content: string, oldText: string, newText: string, occurrence?: unknown): string {
  if (!oldText) throw new Error('结构化补丁的 oldText 不能为空。');
  const positions = matchPositions(content, oldText);
  if (!positions.length) throw new Error('结构化补丁无法找到 oldText；文件可能已变化，请重新读取后再编辑。');
  const chosen = occurrence ?? (positions.length === 1 ? 1 : undefined);
  if (chosen === undefined) throw new Error(`oldText 匹配到 ${positions.length} 处，请扩大上下文或明确 occurrence。`);
  // 0, 1.5 or a number past the last match finds no element, and a string such as '2' isn't looked
  // up; all of them end in the range error below.
  const position = typeof chosen === 'number' ? positions[chosen - 1] : undefined;
  if (position === undefined) throw new Error(`occurrence 超出范围；oldText 实际匹配 ${positions.length} 处。`);
  // Joined from slices because String.replace would give sequences such as $& in newText a special
  // meaning.
  return content.slice(0, position) + newText + content.slice(position + oldText.length);
}

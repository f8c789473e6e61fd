export interface FindMatch {
  node: Text;
  start: number;
  end: number;
}

/** Fork buttons, and what exists only to be read aloud, such as the second copy of every formula. */
const NOT_SEARCHED = '.fork, .fork-request, .katex-mathml, .sr-only';

export function collectMatches(stream: Element, query: string): FindMatch[] {
  const needle = query.toLocaleLowerCase();
  const matches: FindMatch[] = [];
  const walker = document.createTreeWalker(stream, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    const text = node.data.toLocaleLowerCase();
    let start = text.indexOf(needle);
    if (start < 0 || node.parentElement?.closest(NOT_SEARCHED)) continue;
    // A few letters grow when they are lowered, which may push a hit past the end of its node.
    for (; start >= 0 && start < node.length; start = text.indexOf(needle, start + Math.max(1, needle.length))) {
      matches.push({ node, start, end: Math.min(node.length, start + needle.length) });
    }
  }
  return matches;
}

/**
 * Cuts an answer in two at the first line that is nothing but a heading from this list, with or
 * without a note in brackets. All that follows goes to `sources`, later headings included, and
 * `count` is the number of its list items, nested ones too. Without such a heading the text comes
 * back unchanged.
 */
const retrievalSourceHeadings = ['其他检索来源', '未引用来源', '检索过程来源'];

const SOURCE_HEADING = new RegExp(`^#{1,6}\\s+((?:${retrievalSourceHeadings.join('|')})(?:\\s*[（(][^）)]*[）)])?)$`);
export const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s/;

export interface SplitAnswer {
  main: string;
  sources?: string;
  title?: string;
  count: number;
}

/** Takes the trailing list of sources that the text does not cite off an answer. */
export function splitRetrievalSources(text: string): SplitAnswer {
  const lines = text.split('\n');
  for (const [index, line] of lines.entries()) {
    const title = SOURCE_HEADING.exec(line.trim())?.[1];
    if (!title) continue;
    const sourceLines = lines.slice(index + 1);
    return {
      main: lines.slice(0, index).join('\n').trim(),
      sources: sourceLines.join('\n').trim(),
      title,
      count: sourceLines.filter((sourceLine) => LIST_ITEM.test(sourceLine)).length,
    };
  }
  return { main: text, count: 0 };
}

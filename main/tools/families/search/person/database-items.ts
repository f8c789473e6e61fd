// Reads the visible text of 万方's result list: "1.题名 [期刊论文] 作者-《期刊》 2021年3期 摘要… 2.题名 […".

/**
 * Number, title, type and body; the body ends at the next item or at the list's footer. What may be tried again from
 * every number is bounded, or a long page that holds no list would take minutes.
 */
const ITEM =
  /(?:^|\s)(\d{1,2})\.(.{1,300}?)\s{0,20}\[([^[\]]{1,30})\](.*?)(?=\s(?:[1-9]|1\d|20)\.(?:\D|\d\p{Script=Han})|\s已选择\s*0\s*条|$)/gsu;

export interface DatabaseResultItem {
  rank: number;
  title: string;
  type: string;
  body: string;
  authorsDisplay?: string;
  journal?: string;
  year?: number;
}

function numberAt(text: string, pattern: RegExp): number | undefined {
  return Number(pattern.exec(text)?.[1]) || undefined;
}

/** Also a list without hits says how many it found. */
export function showsResults(pageText: string): boolean {
  return /找到\s*\d+\s*条文献/.test(pageText);
}

export function readTotals(pageText: string) {
  return {
    totalFound: numberAt(pageText, /找到\s*(\d+)\s*条文献/),
    journalTotal: numberAt(pageText, /期刊论文\s*\((\d+)\)/),
  };
}

export function readItems(pageText: string): DatabaseResultItem[] {
  return [...pageText.matchAll(ITEM)].flatMap((match) => {
    const [, rank, heading = '', type = '', body = ''] = match.map((part) => part.replace(/\s+/g, ' ').trim());
    const title = heading.replace(/^目录/, '').trim();
    const [, authorsDisplay, journal] =
      /^(.{1,300}?)-\s?《([^》]{1,200})》/.exec(body)?.map((part) => part.trim()) ?? [];
    const year = numberAt(body, /((?:19|20)\d{2})年/);
    return title ? { rank: Number(rank), title, type, body, authorsDisplay, journal, year } : [];
  });
}

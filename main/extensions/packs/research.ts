/*
 * Finds literature identifiers in text and groups web addresses that differ only in unimportant
 * parts. The three patterns go through identifiersIn, which keeps the captured part, removes
 * repeats and caps the list. Addresses are grouped by sourceKey but returned as they were given.
 */
import { z } from 'zod';
import { distinct } from '../../../contracts/values.ts';
import { boundedText, packTool, textList } from './pack-tool.ts';

const MAX_IDENTIFIERS = 200;
/** A DOI may hold semicolons, but ";10." begins the next one of a list. It doesn't end in punctuation. */
const DOI = /(10\.\d{4,9}\/(?:(?!;10\.)[-\w.;()/:])*[-\w(/])/g;
/**
 * The closing word boundary refuses a number of more than ten digits outright instead of taking
 * its first ten.
 */
const PMID = /\bPMID\s*(?:[:：#]\s*)?(\d{4,10})\b/gi;
const ARXIV = /\barXiv\s*(?:[:：]\s*)?((?:\d{4}\.\d{4,5}|[a-z.-]{1,64}\/\d{7})(?:v\d+)?)\b/gi;
const TRACKING_PARAMETER = /^(?:utm_|fbclid$|gclid$)/i;

function identifiersIn(text: string, pattern: RegExp): string[] {
  return distinct([...text.matchAll(pattern)].flatMap((match) => match[1] ?? [])).slice(0, MAX_IDENTIFIERS);
}

function sourceKey(address: string): string {
  const url = new URL(address);
  // The names are gathered first, as deleting while walking the live keys could skip some.
  for (const name of distinct(url.searchParams.keys()))
    if (TRACKING_PARAMETER.test(name)) url.searchParams.delete(name);
  // The fragment is left out, and URL has already dropped a default port: /x/?utm_s=1&q=2#top
  // becomes /x?q=2.
  return `${url.protocol}//${url.host.toLowerCase()}${url.pathname.replace(/\/+$/, '') || '/'}${url.search}`;
}

export const tools = [
  packTool({
    name: 'extract_identifiers',
    description: '从本地文本抽取并去重 DOI、PMID 和 arXiv 编号，不联网验证其真实性。',
    input: { text: boundedText(1, 200_000) },
    output: { doi: textList, pmid: textList, arxiv: textList },
    // DOIs ignore case, so lower-casing the text first lets distinct merge 10.1000/AB with
    // 10.1000/ab.
    run: ({ text }) => ({
      doi: identifiersIn(text.toLowerCase(), DOI),
      pmid: identifiersIn(text, PMID),
      arxiv: identifiersIn(text, ARXIV),
    }),
  }),
  packTool({
    name: 'deduplicate_sources',
    description: '按规范化 URL 去重来源列表；只处理字符串，不访问网址，也不判断来源是否可靠。',
    input: { urls: z.array(z.url()).min(1).max(500) },
    output: { unique: textList, duplicateGroups: z.array(textList) },
    run({ urls }) {
      const byKey = new Map<string, string[]>();
      for (const url of urls) {
        const key = sourceKey(url);
        byKey.set(key, [...(byKey.get(key) ?? []), url]);
      }
      const groups = [...byKey.values()];
      return {
        unique: groups.flatMap((group) => group.slice(0, 1)),
        duplicateGroups: groups.filter((group) => group.length > 1),
      };
    },
  }),
];

// What a text is about, as a set of concepts, English words and Chinese grams.

import { findAddresses } from '../../../contracts/addresses.ts';
import { BILINGUAL_SCIENTIFIC_CONCEPTS } from './scientific-concepts.ts';
import { DOI } from './text-figures.ts';

export const MAX_SEMANTIC_TERMS = 12_000;

const ENGLISH_ANCHOR_STOPWORDS = new Set(
  'about according after also among article authors before between conclusion data from found have however into journal method paper page report reported reports research result results showed shows source study than that their there therefore these this those using were where which with'.split(
    ' ',
  ),
);
const CHINESE_ANCHOR_STOPWORDS = new Set(
  '本研 研究 该研 论文 报告 文献 结果 表明 发现 显示 指出 来源 原页 作者 通过 根据 可以 进行 分析 数据 方法'.split(' '),
);
const MIN_WORD_LENGTH = 4;
/** The first rule that applies gives a word's stem. */
const STEM_RULES = [
  { ending: 'ies', minLength: 6, replacement: 'y' },
  { ending: 'ing', minLength: 7, replacement: '' },
  { ending: 'ed', minLength: 6, replacement: '' },
  { ending: 's', minLength: 6, replacement: '' },
];

/** A part of a text can only hold the concepts of the whole, so its caller may narrow `concepts`. */
export function semanticTerms(text: string, concepts = BILINGUAL_SCIENTIFIC_CONCEPTS): Set<string> {
  const prose = withoutReferences(text, ' ').normalize('NFKC').toLowerCase();
  const terms = new Set(concepts.filter(({ words }) => words.test(prose)).map(({ tag }) => tag));
  for (const [run] of prose.matchAll(/[a-z](?:[a-z\p{M}-]*[a-z\p{M}])?/gu)) {
    if (run.length < MIN_WORD_LENGTH || ENGLISH_ANCHOR_STOPWORDS.has(run)) continue;
    terms.add(run).add(stem(run));
    if (terms.size >= MAX_SEMANTIC_TERMS) return terms;
  }
  for (const [run] of prose.matchAll(/\p{Script=Han}{2,}/gu)) {
    for (const length of [2, 3]) {
      for (let start = 0; start + length <= run.length; start++) {
        const gram = run.slice(start, start + length);
        if (!CHINESE_ANCHOR_STOPWORDS.has(gram)) terms.add(gram);
        if (terms.size >= MAX_SEMANTIC_TERMS) return terms;
      }
    }
  }
  return terms;
}

/** Addresses and DOIs say nothing themselves, but hold digits and words. */
export function withoutReferences(text: string, replacement: string): string {
  let prose = '';
  let copiedTo = 0;
  for (const { start, certain } of findAddresses(text)) {
    prose += text.slice(copiedTo, start) + replacement;
    copiedTo = start + certain.length;
  }
  return (prose + text.slice(copiedTo)).replace(DOI, replacement);
}

export function isChineseText(text: string): boolean {
  return /\p{Script=Han}/u.test(text);
}

function stem(word: string): string {
  const rule = STEM_RULES.find(({ ending, minLength }) => word.length >= minLength && word.endsWith(ending));
  return rule ? word.slice(0, -rule.ending.length) + rule.replacement : word;
}

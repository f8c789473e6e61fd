// Reads the sentences of an answer as claims: their risky numbers, their kind of assertion and what they cite.

import { distinct } from '../../../contracts/values.ts';
import { isClaimSegment, type Sentence, splitSentences } from '../sentences.ts';
import { claimUrls, referenceList } from './citations.ts';
import type { ScientificClaimEvidenceLedger } from './claim-evidence-ledger.ts';
import { type ClaimFigure, claimFigures, withNamedUnits } from './claim-figures.ts';
import { normalizeUrl } from './read-pages.ts';
import { measuresCause, relationProfile, SIGNIFICANCE_WORD, withoutRelationWords } from './relation-profile.ts';
import type { DataTable } from './data-tables.ts';
import { isChineseText, semanticTerms, withoutReferences } from './semantic-terms.ts';
import { groupShownNumbers, type NumberGroup, readShownData } from './shown-numbers.ts';
import { identifierTokens, P_VALUE, type PValueConstraint, pValueConstraints } from './text-figures.ts';

/** What a sentence or one of its clauses can share with the evidence. */
export interface ClaimAnchors {
  /** Its numbers with a unit or a statistic's name, without p-values. */
  figures: ClaimFigure[];
  pConstraints: PValueConstraint[];
  /** The terms that are left without the words for a direction or a significance. */
  topicTerms: Set<string>;
}

export interface Claim extends ClaimAnchors {
  sentence: Sentence;
  /** The sentence without addresses, DOIs and the titles of found records. */
  prose: string;
  terms: Set<string>;
  identifiers: string[];
  isChinese: boolean;
  is: Record<keyof typeof ASSERTION_CLASSES | 'causal', boolean>;
  citedUrls: string[];
  /** For a sentence that cites nothing: what the rest of its paragraph cites. */
  paragraphUrls: string[];
  /** For a sentence that cites nothing: what the whole answer cites. */
  answerUrls: string[];
  /** The numbers of the answer from which a reader sees its figures follow. */
  numbersBeside: () => NumberGroup[];
  /** What the answer lists, if the sentence says that it sums something up. */
  dataBeside: () => DataTable[];
}

/** "并非完整清单" admits the very limit that the audit asks for. */
const NOT_DENIED = '(?<!(?:不是|非|不代表|不等于|不构成|未覆盖|不能视为|not)\\s?(?:a |the |一份)?)';
/** One of its two groups is the stated count. */
export const STATED_TOTAL =
  /(?<!本轮|本次|当前)(?:(?:一共|总共|共|总计|累计)(?:发表?)?|发表?了?)\s*(?=(\d+)\s*篇)|(?:仅有\s*|only )(?=(\d+(?:\.\d+)?))/gi;

const ASSERTION_CLASSES = {
  statistical: new RegExp(
    `${SIGNIFICANCE_WORD}|置信区间|可信区间|标准差|标准误|相关系数|回归系数|R²|significant|confidence interval|standard deviation|standard error`,
    'i',
  ),
  attributed:
    /(?:研究|论文|报告|文献|原页|来源).{0,24}(?:指出|发现|表明|报告|显示|认为|证实|证明)|according to|the (?:study|paper|report|source).{0,24}(?:find|report|show|demonstrate|conclude)/i,
  exhaustive: new RegExp(
    `${NOT_DENIED}(?:完整清单|(?:全部|所有|唯一的?)(?:文献|论文|记录|结果|研究(?=[^，。；]{0,4}[都均表证]))|complete list|all (?:papers|records|results))`,
    'i',
  ),
  currentness: /最新(?:研究|文献|论文|结果)|当前所有|截至目前全部|latest (?:research|papers|results)|all current/i,
};

const LEVEL = String.raw`(?<![\d.])(?:0?\.(?:05|01|001|1)(?!\d)|(?:9[059]|10|5|1) ?[%％])`;
const LEVEL_NAME = String.raw`的?(?:[置可]信(?:区间|水平)|极?显著性?水平)|水平|CI\b|(?:confidence |significance )?(?:interval|level)\b`;

/** Words that claim nothing, whatever they mention. */
const NO_CLAIMS = [
  // The level of an interval or a test is chosen and not found. "差异达 0.05 显著水平" still claims a difference.
  new RegExp(String.raw`(?<![<≤=≈>] ?)${LEVEL}(?= ?(?:${LEVEL_NAME}))`, 'gi'),
  new RegExp(
    String.raw`(?:α|\balpha|显著性?水平|\bsignificance level)(?:[\s=:：取设定选为是]|was|set|at)*${LEVEL}`,
    'gi',
  ),
  // So is a threshold: "当 p < 0.05 时", "以 p < 0.05 为差异显著".
  /(?<=(?:当|若|如果|\bif|\bwhen) ?`?)p ?(?:<=?|≤) ?0\.(?:05|01|1)(?!\d)|以 ?(?:p ?(?:<=?|≤) ?)?0\.(?:05|01|1) ?作?为[^，。；|]*/gi,
  // An open question, a condition, and the admission that a cause is not shown.
  /(?:决定)?(?:是否|能否|会不会|是不是|有没有|能不能|如果|要是|\bwhether\b|\bif\b)[^，。；,;|]*/gi,
  /(?:不(?![但仅断])|无法|没|未|有待|需)[^，。；]{0,4}(?:证明|证实|说明)[^，。；|]*/g,
  // A quoted word, and what the letters beside the means stand for.
  /[“"「](?:极?显著|不显著|证明|导致)[”"」]/g,
  /字母(?:不同|相同|不一样|表示|代表|者)[^，。；|]*/g,
  // The grade of a fertiliser stands on its bag.
  /含纯?[氮磷钾][量约为 ]{0,3}\d{2}(?:\.\d+)?\s?[%％]/g,
  // A sum that is written out proves itself.
  /(?<![\d.,])\d[\d.,]*\s*[×*÷/+−-]\s*\d[^，。；,;|（]{0,24}[=≈]\s*[\d.,]*\d/g,
  // "1 磅 = 0.4536 公斤" defines a unit.
  /(?<![\w.,])1 ?(?:[^\s\d，。；,;|（=≈]{0,6}[磅担亩吨克斤升顷米]|[a-z]{2,6}²?) ?[=≈] ?[\d.,]*\d/g,
];
/** "盐分会导致种子吸水困难" is common knowledge. A cause needs evidence when it is said to be shown, or measured. */
const SAID_TO_BE_SHOWN = /证明|证实|表明|\b(?:proves?|demonstrates?|shows?)\b/i;
/** "*p* < 0.05" is a p-value. */
const EMPHASIS = /\*\*|(?<=\p{L})\*|\*(?=\p{L})/gu;
const P_COLUMN = /\|[^|]*(?<![a-z])p[\s_-]?(?:val(?:ue)?|值)[^|]*\||\|[\s*]*p[\s*]*\|/i;
const BARE_P_VALUE = /(?:[<≤>≥]\s*)?(?<![\d.])(?:0?\.\d+|[01]\b)/;
/** "p = 0.32 和 0.38", "p 分别为 0.008、0.0003" */
const P_VALUE_LIST =
  /(?<![a-z])p ?值? ?(?:[=:：]|(?:分别|依次)?[为是]) ?((?:[<≤]? ?0?\.\d+ ?(?:[、，,/和与及]|and\b) ?)+[<≤]? ?0?\.\d+)(?= ?(?:[）)，。；、,;]|$))/gi;
const EXAMPLE = /^(?:举个例子|比如|例如|假设|假如|for example|suppose)/i;

const NAMES_THE_READ_PAGE = /该页|该原页|本轮读取的页面/;
const MIN_TITLE_LENGTH = 6;
/** Stands in for a title character by character, so that every sentence keeps its place. */
const TITLE_MASK = '\uFFFC';

/** Each sentence is analysed only when its turn comes, so that the reader can pause between two. */
export function* readClaims(answer: string, ledger: ScientificClaimEvidenceLedger): Generator<Claim> {
  const titles = quotedTitles(answer, ledger.recordTitles);
  const references = referenceList(answer, (entry) =>
    titles.filter(({ title }) => foldedCase(entry).includes(title)).flatMap(({ url }) => url || []),
  );
  const solePage = soleReadPage(ledger);
  const cited = splitSentences(withTitlesMasked(answer, titles)).map((masked) => {
    const written = answer.slice(masked.start, masked.end);
    const urls = claimUrls(written, references);
    return { masked, written, urls: urls.length === 0 && NAMES_THE_READ_PAGE.test(written) ? solePage : urls };
  });

  const urlsByParagraph = new Map<number, string[]>();
  for (const { masked, urls } of cited.filter((sentence) => sentence.urls.length > 0))
    urlsByParagraph.set(masked.paragraph, distinct([...(urlsByParagraph.get(masked.paragraph) ?? []), ...urls]));
  const answerUrls = distinct([...urlsByParagraph.values()].flat());
  const shown = cited.map(({ masked }) => ({ ...masked, text: withoutReferences(masked.text, ' ') }));
  const numbersBeside = groupShownNumbers(shown);
  const dataBeside = readShownData(shown);

  for (const { masked, written, urls } of cited.filter((sentence) => isClaimSegment(sentence.masked))) {
    yield {
      ...readStatement(masked, urls.length > 0),
      sentence: { ...masked, text: written },
      identifiers: identifierTokens(written),
      citedUrls: urls,
      paragraphUrls: urls.length > 0 ? [] : (urlsByParagraph.get(masked.paragraph) ?? []),
      answerUrls: urls.length > 0 ? [] : answerUrls,
      numbersBeside: () => numbersBeside(masked),
      dataBeside: () => dataBeside(masked),
    };
  }
}

export function claimAnchors(prose: string, isQuoted = false): ClaimAnchors {
  return {
    figures: claimFigures(prose.replace(P_VALUE, ' '), isQuoted),
    pConstraints: pValueConstraints(prose),
    topicTerms: semanticTerms(withoutRelationWords(prose)),
  };
}

function readStatement({ text, tableHead = '' }: Sentence, citesSource: boolean) {
  const plain = withoutReferences(withNamedPValues(withSpelledPValues(text), tableHead), ' ')
    .replace(/\uFFFC+/g, ' ')
    .replace(EMPHASIS, '');
  const measured = withNamedUnits(plain, tableHead);
  const prose = NO_CLAIMS.reduce((rest, words) => rest.replace(words, ' '), EXAMPLE.test(plain) ? '' : measured);
  const anchors = claimAnchors(prose, citesSource);
  const { statistical, attributed, exhaustive, currentness } = ASSERTION_CLASSES;
  // A table row is about what its columns are called.
  const topic = `${tableHead} ${prose}`;
  return {
    ...anchors,
    prose,
    terms: semanticTerms(topic),
    isChinese: isChineseText(topic),
    is: {
      statistical: statistical.test(prose) || anchors.pConstraints.length > 0,
      causal:
        relationProfile(prose).causal === 'affirmed' &&
        (citesSource || SAID_TO_BE_SHOWN.test(prose) || measuresCause(prose)),
      attributed: attributed.test(prose),
      exhaustive: exhaustive.test(prose),
      currentness: currentness.test(prose),
    },
  };
}

/** Each p-value of a list gains its own name. */
function withSpelledPValues(text: string): string {
  return text.replace(P_VALUE_LIST, (_, list: string) =>
    list.replace(
      /([<≤]?) ?(0?\.\d+)/g,
      (_value, comparator: string, value: string) => `p ${comparator || '='} ${value}`,
    ),
  );
}

/** In a column called "p 值" stand p-values. */
function withNamedPValues(row: string, tableHead: string): string {
  if (!P_COLUMN.test(tableHead)) return row;
  const names = tableHead.split('|');
  const nameCell = (cell: string, column: number) =>
    P_COLUMN.test(`|${names[column]}|`)
      ? cell.replace(BARE_P_VALUE, (value) => (/^\d/.test(value) ? `p = ${value}` : `p ${value}`))
      : cell;
  return row.split('|').map(nameCell).join('|');
}

function soleReadPage({ readPageAnchorsByUrl }: ScientificClaimEvidenceLedger): string[] {
  const [page, ...others] = distinct(readPageAnchorsByUrl.values()).filter(({ readTexts }) => readTexts.size > 0);
  return page && others.length === 0 ? page.addresses : [];
}

function quotedTitles(answer: string, recordTitles: Map<string, string>): { title: string; url: string }[] {
  const folded = foldedCase(answer);
  return [...recordTitles]
    .map(([title, address]) => ({ title: foldedCase(title.replace(/[.。]$/, '')), address }))
    .filter(({ title }) => title.length >= MIN_TITLE_LENGTH && folded.includes(title))
    .map(({ title, address }) => ({ title, url: normalizeUrl(address) }));
}

/** A title is quoted, not asserted. It is masked before the cut, since it may hold a question mark. */
function withTitlesMasked(answer: string, titles: { title: string }[]): string {
  const folded = foldedCase(answer);
  const characters = answer.split('');
  for (const { title } of titles)
    for (let at = folded.indexOf(title); at >= 0; at = folded.indexOf(title, at + title.length))
      characters.fill(TITLE_MASK, at, at + title.length);
  return characters.join('');
}

/** Of ASCII letters only, which never changes a text's length. */
function foldedCase(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}

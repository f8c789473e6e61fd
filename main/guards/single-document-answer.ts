// The short statement that answers the lookup of one official document.

interface Link {
  /**
   * The label between the square brackets, possibly empty; officialAddress searches it for words
   * that point to the issuing body.
   */
  text: string;
  address: string;
}

const LINK = /\[([^\]\n]{0,300})\]\((https?:\/\/[^\s)]+)\)/g;
const GOVERNMENT_ADDRESS = /\.gov\.cn\//i;
/**
 * Kept as a string with doubled backslashes because three patterns below embed it. Its only group
 * is the first capture of each, which is the one firstCapture returns.
 */
const DOCUMENT_NUMBER = '([\\u4e00-\\u9fa5]{1,8}〔20\\d{2}〕\\d+号)';

/**
 * Tried in order, from the labelled list item through a bold 《…》 to the first 《…》 anywhere.
 */
const TITLES = [/^[-*][ \t]+\*\*文件名称\*\*[：:](.+)$/m, /\*\*(《[^》\n]{1,300}》)\*\*/, /(《[^》\n]{1,300}》)/];
/**
 * The lazy run ends before the word for recency: 关于秸秆还田最新文件 gives 秸秆还田.
 */
const SUBJECT = /关于(\p{Script=Han}{4,30}?)(?:较新|最新|现行|当前|近期|最近)/u;
const OFFICIAL_LINE = /^[-*][ \t]+\*\*[^*\n]*(?:官网发布页|发布机关原页)\*\*[：:](.*)$/m;
const DOCUMENT_NUMBERS = [
  new RegExp(`^[-*][ \\t]+\\*\\*文号\\*\\*[：:].*?${DOCUMENT_NUMBER}`, 'm'),
  new RegExp(`\\|\\s*文号\\s*\\|\\s*${DOCUMENT_NUMBER}`),
  new RegExp(`文号[\\s“"*：:]*${DOCUMENT_NUMBER}`),
];
/**
 * Without the m flag, $ is the end of the text, so the note may span lines until a numbered bold
 * item or a heading.
 */
const NUMBER_SOURCE_NOTE = /文号来源[\s\S]*?(?=\n[ \t]*\d+\.[ \t]*\*\*|\n#{1,6}|$)/;
const LACKS_FULL_TEXT =
  /未附文件全文|未提供文件全文|不含文件全文|不是文件正文|未取得.{0,30}文件全文|未检索到.{0,30}全文/;
const STATUS_UNVERIFIED = /(?:未标注|未取得|未核实|未能核实).{0,100}(?:效力|有效性|现行适用状态|现行有效)/;
const ASKS_FOR_STATUS = /现行适用状态|是否现行|有效性/;

/** Nothing when the answer names no document of the asked subject with an official page. */
export function conciseSingleDocumentAnswer(
  answer: string,
  prompt: string,
  readPages: ReadonlySet<string>,
  pageMetadata: ReadonlyMap<string, string>,
): string | undefined {
  const title = firstCapture(answer, TITLES);
  // With no subject in the prompt this is an empty string, which any title includes, so the check
  // below then only asks for a title and an address.
  const subject = firstCapture(prompt, [SUBJECT]) ?? '';
  const address = officialAddress(answer);
  if (!title?.includes(subject.slice(0, 4)) || !address) return undefined;

  const date = /^20\d{2}-\d{2}-\d{2}/.exec(pageMetadata.get(address) ?? '')?.[0];
  const dateNote = date ? `，页面日期为 ${date}` : '；页面日期尚未核对';
  const fullTextNote = LACKS_FULL_TEXT.test(answer) ? '；该页未附文件全文' : '';
  const isStatusOpen = STATUS_UNVERIFIED.test(answer) || ASKS_FOR_STATUS.test(prompt);
  // Only a page that was read this turn is described as seen, with its date and full-text notes;
  // otherwise the link is offered as a lead. Empty paragraphs are filtered out before joining.
  return [
    readPages.has(address)
      ? `本轮在发布机关官网查到较新的 **${title}**。[查看发布页](${address})${dateNote}${fullTextNote}。`
      : `检索结果指向较新的 **${title}**：[发布页线索](${address})；本轮未读到该原页，发布日期和内容尚待核实。`,
    numberParagraph(answer, prompt, address, readPages),
    isStatusOpen ? '本轮未取得发布机关的正式效力记录，无法确认是否仍然有效；未查到废止记录也不能证明现行有效。' : '',
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * Without a number it stays silent unless the prompt asked for one. A number is given with its
 * source only if that source was read.
 */
function numberParagraph(answer: string, prompt: string, official: string, readPages: ReadonlySet<string>): string {
  const number = firstCapture(answer, DOCUMENT_NUMBERS);
  if (!number) return prompt.includes('文号') ? '该发布页未标注文号；本轮没有核实到正式印发文本，文号暂不填写。' : '';
  const source = numberSource(answer, official);
  return source && readPages.has(source)
    ? `文号 **${number}** 见[交叉核验来源](${source})；发布页本身未标注文号。`
    : `文号 **${number}** 尚缺少可直接核验的原页依据。`;
}

/**
 * The first link on the labelled line wins; the fallback over all links needs both a fitting label
 * and a .gov.cn address.
 */
function officialAddress(answer: string): string | undefined {
  const link =
    links(firstCapture(answer, [OFFICIAL_LINE]) ?? '')[0] ??
    links(answer).find(
      ({ text, address }) => /发布机关|官网|农业农村部/.test(text) && GOVERNMENT_ADDRESS.test(address),
    );
  return link?.address;
}

function numberSource(answer: string, official: string): string | undefined {
  const passages = [NUMBER_SOURCE_NOTE.exec(answer)?.[0] ?? '', ...(answer.match(/(?:文号|交叉核验).*/g) ?? [])];
  const named = passages.flatMap(links)[0];
  // The search for another government link runs only when the answer itself speaks of a source or
  // cross-check for the number.
  if (named || !/文号(?:交叉核验|来源)/.test(answer)) return named?.address;
  return links(answer).find(({ address }) => address !== official && GOVERNMENT_ADDRESS.test(address))?.address;
}

function links(text: string): Link[] {
  return [...text.matchAll(LINK)].map(([, label = '', address = '']) => ({ text: label, address }));
}

/**
 * A capture that is blank after trimming counts as no match, so the next pattern gets its turn.
 */
function firstCapture(text: string, patterns: RegExp[]): string | undefined {
  return patterns.map((pattern) => pattern.exec(text)?.[1]?.trim()).find(Boolean);
}

// An investigation that has covered everything ends the run with this text, which no model rewrites and no audit reads.

import type { FormalRecordEntry } from '../record-entries.ts';
import type { Findings } from './findings.ts';
import { readPages } from './web-records.ts';

const BOUNDARY =
  '边界：上述数字表示本轮已核对且已消歧的记录，不是对其终身发文量的绝对穷尽声明。新增题录或作者页出现时应增量重核。';

/**
 * A line break would split the list item, and a square bracket could end the link's label early.
 * "[综述]" followed by a line break and "水稻" becomes "综述 水稻". A missing text gives an empty string,
 * which lets callers choose a fallback with ||.
 */
function markdownLabel(text = ''): string {
  return text
    .replace(/[\r\n]+/g, ' ')
    .replace(/[[\]]/g, '')
    .trim();
}

function linked(label: string, address: string | undefined): string {
  return address ? `[${label}](${address})` : label;
}

function conclusion({ person, articles, database: { theses } }: Findings): string {
  // A length of 0 makes its entry 0, which the filter removes: five articles and no thesis name
  // only the articles, without a dangling 和.
  const counts = [
    articles.length && `**${articles.length} 篇期刊论文**`,
    theses.length && `**${theses.length} 篇学位论文**`,
  ].filter(Boolean);
  if (!counts.length) return '核验结论：本轮尚未取得足以归入该研究者的正式题录，不能把同名搜索结果当作其成果。';
  // toISOString gives the UTC date, so in China the text shows the previous day until eight in the
  // morning.
  const today = new Date().toISOString().slice(0, 10);
  return `核验结论：本轮能够归入 ${person.name} 的成果为${counts.join('和')}。这是截至 ${today} 的多通道有界核验数，不把数据库同名总命中数当作他的发文量。`;
}

function identityEvidence({ webRecords }: Findings): string {
  // Only the first official page is cited, so the order of webRecords decides which one that is.
  const [official] = readPages(webRecords, 'official');
  if (!official) return '身份证据仍需官方原页补齐，不应猜测具体单位或职称。';
  // Whoever supervises master's students is not one.
  const standing = /硕士研究生(?!指?导)/.test(official.page?.excerpt ?? '') ? '与硕士研究生身份' : '';
  return `身份证据：${linked(markdownLabel(official.title), official.url)}是学校/学院官方原页，可核对姓名${standing}。`;
}

function disambiguation({ candidates }: Findings): string {
  const leftOut = candidates.length ? `；另有 ${candidates.length} 条候选未计入` : '';
  return `同名消歧：数据库同名结果可能混有期刊、专利、成果及其他专业人物。本轮只保留与土壤/植物营养方向、已核对合作者网络或独立题录相符的记录${leftOut}。`;
}

/**
 * The address from the official verification goes first, and the record's own url is used only
 * when that is missing. An article without a title is shown by its position, as in "期刊论文 3".
 */
function articleLine({ title, officialVerification, url, journal, year }: FormalRecordEntry, position: number): string {
  const link = linked(markdownLabel(title) || `期刊论文 ${position}`, officialVerification?.publisherUrl ?? url);
  return `${link} — ${markdownLabel(journal) || '期刊待核'}，${year ?? '年份待补'}`;
}

function thesisLine({ title, url, year }: FormalRecordEntry, position: number): string {
  return linked(markdownLabel(title) || `学位论文 ${position}`, url) + (year ? `（${year}）` : '');
}

/**
 * Returns one block or none. Since the caller spreads the result, an empty list leaves neither a
 * heading nor a blank paragraph behind.
 */
function numberedList(heading: string, records: FormalRecordEntry[], line: typeof articleLine): string[] {
  const lines = records.map((record, index) => `${index + 1}. ${line(record, index + 1)}`);
  return lines.length ? [[heading, ...lines].join('\n')] : [];
}

/**
 * Blank lines separate the sections, while the lines inside a numbered list are joined by single
 * breaks and so stay one block.
 */
export function answerMarkdown(findings: Findings): string {
  return [
    conclusion(findings),
    identityEvidence(findings),
    disambiguation(findings),
    ...numberedList('已归入的期刊论文：', findings.articles, articleLine),
    ...numberedList('学位论文：', findings.database.theses, thesisLine),
    BOUNDARY,
  ].join('\n\n');
}

// A search response as the block of graded records that a model reads.

import type { ResearchRecord, ResearchSearchResponse } from '../../contracts/research.ts';
import { sourceLabel } from '../../contracts/research-sources.ts';

const MAX_AUTHORS = 6;
const MAX_CANDIDATES = 6;
const MAX_ABSTRACT_CHARS = 900;
const MISSING = '缺失';
/**
 * Starts a new line under a numbered record, so that the evidence and abstract read as part of
 * that record and not as another one.
 */
const INDENT = '\n   ';
/**
 * Must match the tag that researchContext opens, which is written out there separately.
 */
const CLOSING_TAG = '</verified-research-metadata>';
/**
 * Names the grades by the same identifiers that formalRow and candidateLine print, so a renamed
 * grade has to change here as well.
 */
const PROTOCOL =
  '检索协议：多源发现、DOI 去重、期刊/出版社官网回查、字段冲突审计。publisher-verified 和 database-cross-checked 可支撑最新研究题录；authoritative-database-verified 只可用于一般题录，不能单独证明“最新”；candidate 只能用于继续查找，conflict 必须排除。最新文献不得仅凭聚合数据库排序判定。作者机构必须依据官网姓名上标、JATS/JSON-LD 作者 affiliation 或等价的逐作者配对字段；论文页面出现多个单位只说明论文涉及这些单位，不能把单位总表整体归给首位作者或每位作者。题录公开不等于全文公开；摘要、方法、结果和结论只能按实际取得的原文范围陈述。不得补造作者、机构归属、卷期、页码、DOI、发表日期、引文或实验数据。';
const PORTAL_RULE =
  '以下是本轮检索入口。正文实际使用的来源应在相应事实处写成 Markdown 超链接；未在正文使用的入口必须放到答复末尾“### 其他检索来源”，不得删除：';

/** One database's word is enough for an ordinary citation, but doesn't show that a work is the latest. */
function isFormal({ evidenceGrade }: ResearchRecord, { sort }: ResearchSearchResponse): boolean {
  // Under the sort 'recent' such a record moves to the candidates instead of disappearing, since
  // linesWithRecords splits on this result.
  if (evidenceGrade === 'authoritative-database-verified') return sort !== 'recent';
  return evidenceGrade === 'publisher-verified' || evidenceGrade === 'database-cross-checked';
}

function authorList({ authors }: ResearchRecord): string {
  if (!authors.length) return '作者信息缺失';
  // Seven authors give six names and "et al."; exactly six give the names alone.
  return authors.slice(0, MAX_AUTHORS).join(', ') + (authors.length > MAX_AUTHORS ? ' et al.' : '');
}

function identifiers({ doi, pmid }: ResearchRecord): string {
  // An absent identifier leaves no stray separator, and the fallback text appears only when both
  // are absent.
  return [doi && `DOI ${doi}`, pmid && `PMID ${pmid}`].filter(Boolean).join('; ') || '无 DOI/PMID';
}

/**
 * Reached only through formalRow, so a grade that is neither cross-checked nor publisher-verified
 * here is authoritative-database-verified.
 */
function verificationNote({ evidenceGrade, officialVerification, url }: ResearchRecord, queriedAt: string): string {
  if (evidenceGrade === 'database-cross-checked')
    return '权威数据库与独立索引交叉匹配，可用于题录；关键结论仍需阅读全文';
  if (evidenceGrade !== 'publisher-verified') return '权威数据库公开题录，可用于一般题录；不得单独据此断言‘最新’';
  const address = officialVerification?.publisherUrl ?? url ?? MISSING;
  // Without a recorded verification time, the time of the query takes its place.
  return `期刊官网已核验；官方页 ${address}；核验时间 ${officialVerification?.verifiedAt ?? queriedAt}`;
}

function affiliationEvidence(record: ResearchRecord): string {
  const status = record.affiliationMappingStatus;
  // Authors without an affiliation are left out of the mapping; if none remains, even an explicit
  // status falls through to the paper-level list below.
  const affiliated = (record.authorDetails ?? []).filter((author) => author.affiliations.length);
  if ((status === 'explicit' || status === 'paired-meta') && affiliated.length) {
    const kind = status === 'explicit' ? '姓名上标/结构化字段' : '逐作者配对元数据';
    const extent = record.affiliationMappingComplete ? '，完整' : '，仅已显示部分';
    const mapping = affiliated
      .map(
        ({ name, affiliationIds, affiliations }) => `${name}[${affiliationIds.join(',')}]→${affiliations.join('；')}`,
      )
      .join(' | ');
    return `${INDENT}官网作者—机构映射（${kind}${extent}）：${mapping}`;
  }
  // An empty string adds nothing to the row, because formalRow joins its parts without a
  // separator.
  if (!record.affiliations?.length) return '';
  const items = record.affiliations.map(({ label, name }) => `${label}.${name}`).join('；');
  return `${INDENT}官网仅返回论文层面的机构总表：${items}。未取得姓名上标映射，禁止把全部机构归给首位作者或任一作者。`;
}

function formalRow(record: ResearchRecord, position: number, queriedAt: string): string {
  // Prefers the record's own address, while verificationNote prefers the publisher's, so one row
  // can show two different links.
  const link = record.url ?? record.officialVerification?.publisherUrl ?? MISSING;
  const labels = record.sources.map(sourceLabel).join('+');
  return [
    `${position}. ${authorList(record)} (${record.year ?? '年份缺失'}). ${record.title}. `,
    `${record.journal ?? '来源期刊缺失'}. ${identifiers(record)}. 可点击题录/原文入口：${link}. `,
    `[来源: ${labels}; 证据等级: ${record.evidenceGrade}; ${verificationNote(record, queriedAt)}]`,
    affiliationEvidence(record),
    record.abstract ? `${INDENT}来源返回的摘要文本：${record.abstract.slice(0, MAX_ABSTRACT_CHARS)}` : '',
  ].join('');
}

/**
 * Numbering starts again at 1, apart from the formal rows, and an absent DOI or reason is dropped
 * before joining.
 */
function candidateLine({ title, doi, evidenceGrade, officialVerification }: ResearchRecord, index: number): string {
  const reason = officialVerification?.error;
  return [
    `${index + 1}. ${title}`,
    doi && `DOI ${doi}`,
    `状态 ${evidenceGrade ?? 'candidate'}`,
    reason && `原因 ${reason}`,
  ]
    .filter(Boolean)
    .join('；');
}

function section(tag: string, lines: string[]): string {
  return `<${tag}>\n${lines.join('\n')}\n</${tag}>`;
}

function portalList({ sources }: ResearchSearchResponse): string {
  // A source without a query address leaves no line, because flatMap flattens the empty array
  // away.
  return sources.flatMap(({ source, queryUrl }) => (queryUrl ? `${sourceLabel(source)}: ${queryUrl}` : [])).join('\n');
}

function linesWithoutRecords(response: ResearchSearchResponse): string[] {
  return [
    `本轮自动通道尚未取得可用学术题录。这只是当前查询式与通道状态，不是作者或主题的真实发文量。不得在正文展示任何“0 篇/0 条”结论；必须继续使用姓名、姓名+机构、姓名+合作者、精确题名和期刊官网交叉发现。检索完整性为 ${response.completeness.status}。`,
    section('retrieval-portals', [portalList(response)]),
  ];
}

function linesWithRecords(response: ResearchSearchResponse, maxRecords: number): string[] {
  const { records, completeness, verification } = response;
  // Filtering comes before slicing, so maxRecords counts formal records only and their numbers
  // have no gaps. With nine formal records and a limit of 8, rows 1 to 8 are shown and the ninth
  // appears in neither section.
  const rows = records
    .filter((record) => isFormal(record, response))
    .slice(0, maxRecords)
    .map((record, index) => formalRow(record, index + 1, response.queriedAt));
  const candidates = records.filter((record) => !isFormal(record, response)).slice(0, MAX_CANDIDATES);
  // A failed source that gave no error text isn't listed.
  const failures = response.sources.flatMap(({ ok, error }) => (!ok && error ? error : [])).join('；');
  return [
    PROTOCOL,
    `完整性状态：${completeness.status}；本轮返回 ${completeness.returned} 条，去重发现 ${completeness.discovered} 条；原因：${completeness.reasons.join('；')}。除非状态为 complete，否则只能称“本轮检出/本轮核验”，严禁称“完整清单”“共 N 篇”“仅 N 篇”或据此回答作者总发文量。`,
    `核验统计：期刊官网 ${verification.publisherVerified}；独立多库 ${verification.databaseCrossChecked}；权威题录 ${verification.databaseVerified}；候选 ${verification.candidates}；冲突 ${verification.conflicts}。`,
    section(
      'formal-citable-records',
      rows.length ? rows : ['没有达到本次证据阈值的正式题录；不得据候选文献回答最新研究结论。'],
    ),
    candidates.length ? section('candidate-records-not-for-citation', candidates.map(candidateLine)) : '',
    failures && `未成功来源（不可静默忽略）：${failures}`,
    section('retrieval-portals', [PORTAL_RULE, portalList(response)]),
  ].filter(Boolean);
}

export function researchContext(response: ResearchSearchResponse, maxRecords = 8): string {
  const { queriedAt, query, sort, records } = response;
  // JSON.stringify supplies the attribute's quotation marks and escapes quotes and line breaks in
  // the query, which keeps the opening tag on one line.
  const opening = `\n\n<verified-research-metadata queried-at=${JSON.stringify(queriedAt)} query=${JSON.stringify(query)}`;
  // Only a response with records states its sort order, on which the split into formal records and
  // candidates depends.
  const lines = records.length
    ? [`${opening} sort=${JSON.stringify(sort)}>`, ...linesWithRecords(response, maxRecords)]
    : [`${opening}>`, ...linesWithoutRecords(response)];
  return [...lines, CLOSING_TAG].join('\n');
}

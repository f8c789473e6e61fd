// A web search as a block of evidence in a model's context.

import type { ScholarlyCitation, WebSearchRecord, WebSearchResponse } from './records.ts';

const MAX_EXCERPT_CHARS = 3_500;
const NO_RESULTS = '实时检索未返回可用结果，不得用模型记忆冒充当前事实。';
const RULES =
  '以下是 Quillfen 本轮实时取得的网页证据。对可变事实，只能引用已读取原页的内容；搜索摘要只是线索。优先使用官方/一手来源，比较事件发生日期与页面发布日期。学校官网与其新闻稿属于同一机构证据组；转载同一稿件的多个页面不算独立交叉验证。人物身份应把官方师资/人事信息、官方新闻公告、论文或学位文献分开核对。论文作者机构必须按官网姓名上标或逐作者结构化字段对应；单位总表不能整体归给首位作者。';
/**
 * Statuses left out here have no mapping of authors to show, so affiliationLines falls through to
 * the plain list.
 */
const MAPPING_KINDS: Partial<Record<ScholarlyCitation['affiliationMappingStatus'], string>> = {
  explicit: '姓名上标/结构化字段',
  'paired-meta': '逐作者配对元数据',
};

function affiliationLines(citation: ScholarlyCitation): string[] {
  const kind = MAPPING_KINDS[citation.affiliationMappingStatus];
  // Two mapped authors read "Li[1,2]→A；B | Wang[2]→B". Authors without an affiliation are left
  // out, and the completeness note tells the model so.
  const mapping = citation.authorDetails
    .filter(({ affiliations }) => affiliations.length > 0)
    .map(({ name, affiliationIds, affiliations }) => `${name}[${affiliationIds.join(',')}]→${affiliations.join('；')}`)
    .join(' | ');
  const completeness = citation.affiliationMappingComplete ? '，完整' : '，仅已显示部分';
  if (kind && mapping) return [`原页作者—机构映射（${kind}${completeness}）：${mapping}`];
  const list = citation.affiliations.map(({ label, name }) => `${label}.${name}`).join('；');
  return list ? [`原页仅有论文机构总表：${list}。没有姓名上标映射，禁止把全部机构归给首位作者或任一作者。`] : [];
}

function citationLines(citation: ScholarlyCitation): string[] {
  // The defaults replace undefined only; an empty string would be printed as it is.
  const { title = '缺失', authors, journal = '缺失', publishedAt = '缺失', doi = '缺失' } = citation;
  return [
    `原页学术元数据：题名 ${title}；作者 ${authors.join('、') || '缺失'}；期刊 ${journal}；日期 ${publishedAt}；DOI ${doi}`,
    ...affiliationLines(citation),
  ];
}

function entry(
  { title, url, domain, sourceKind, publishedAt, providers, snippet, page }: WebSearchRecord,
  index: number,
): string {
  // The date from the page itself outranks the one from the search. Citation lines appear even
  // when the page has no usable excerpt, and the closing line then marks the entry as a mere lead.
  return [
    `${index + 1}. ${title}`,
    `URL: ${url}`,
    `域名: ${domain}；类型: ${sourceKind}；发布时间: ${page?.publishedAt ?? publishedAt ?? '未核验'}；发现源: ${providers.join('+')}`,
    `检索摘要: ${snippet || '无'}`,
    ...(page?.citation ? citationLines(page.citation) : []),
    page?.ok && page.excerpt
      ? `已于 ${page.fetchedAt} 读取原页节选：${page.excerpt.slice(0, MAX_EXCERPT_CHARS)}`
      : '未成功读取原页，仅可把该条目当作检索线索。',
  ].join('\n   ');
}

export function webSearchContext(
  { queriedAt, query, freshness, records, sources }: WebSearchResponse,
  maximum = 6,
): string {
  // The tag stays open here, because freshness is added only when there are records.
  // JSON.stringify escapes quotes and line breaks, which keeps the attributes on one line.
  const opening = `<live-web-evidence queried-at=${JSON.stringify(queriedAt)} query=${JSON.stringify(query)}`;
  // Failed sources are reported only beside results; without records the block holds just the
  // no-results notice.
  const failures = sources.filter(({ ok }) => !ok).map(({ provider, error }) => `${provider}: ${error}`);
  const lines =
    records.length === 0
      ? [`${opening}>`, NO_RESULTS]
      : [
          `${opening} freshness=${JSON.stringify(freshness)}>`,
          RULES,
          ...records.slice(0, maximum).map(entry),
          ...(failures.length > 0 ? [`未成功检索源：${failures.join('；')}`] : []),
        ];
  return `\n\n${lines.join('\n')}\n</live-web-evidence>`;
}

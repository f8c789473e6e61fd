/*
 * Runs one literature search, both for the research_search tool and for other code such as the
 * person search. The arguments are checked and completed first, then the service is awaited, and
 * its records are split into formal ones and candidates while the counts go into the card's
 * wording. searchLiterature returns the output as an object, so callers in code can take records
 * from it directly; only the tool passes it through toolResult.
 */
import {
  RESEARCH_SORTS,
  type ResearchSearchInput,
  type ResearchSearchResponse,
  type ResearchVerificationSummary,
} from '../../../../contracts/research.ts';
import { distinct, type JsonObject } from '../../../../contracts/values.ts';
import { throwIfAborted } from '../../../base/time-limit.ts';
import { hasResearchSearchSubject, tidyQuery } from '../../../research/research.ts';
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { defineTool, requireService, type ToolContext } from '../../define-tool.ts';
import { choice, flag, integer, objectSchema, text } from '../../schema.ts';
import { candidateEntries, formalEntries } from './record-entries.ts';
import { boundedArgument, literatureOptions, MAX_QUERY_CHARS, textsIn, YEAR_BOUNDS } from './search-arguments.ts';
import { answeredCount, noneAnswered, toolResult } from './search-result.ts';

const LIMIT_BOUNDS = { minimum: 1, maximum: 20 };
const DEFAULT_LIMIT = 8;
const MAX_VARIANTS = 8;
const MAX_CANDIDATES = 10;
const MAX_LABEL_QUERY_CHARS = 36;
const NOTICE =
  'formalRecords 是可交付的题录。publisher-verified 与 database-cross-checked 可支撑更强的题录陈述；authoritative-database-verified 可进入标明核验等级的清单，但不能证明检索已穷尽、文献最新或论文结论成立。completeness.status 不是 complete 时只能称“本轮检出/本轮核验”，严禁称“完整清单”“仅 N 篇”或据此给出总发文量。作者机构只能依据逐作者映射。候选记录只用于继续核验。每条正式题录及每个来源的 url/queryUrl 都必须保留。摘要、结论、数值和方法仍须阅读论文或合法全文后才能陈述。';

function readInput(args: JsonObject): ResearchSearchInput {
  const query = stringArgument(args, 'query');
  // An overlong main query is an error because the search cannot do without it. An overlong
  // variant is merely dropped further down.
  if (query.length > MAX_QUERY_CHARS) throw new Error('文献检索式不能超过 500 个字符。');
  if (!hasResearchSearchSubject(query)) {
    throw new Error(
      '检索对象缺失：请先从完整对话恢复研究主题；仍无法确定时先向用户澄清。不得把时间、数量或‘文献/论文’本身发送给数据库。',
    );
  }
  // The tool's schema does not declare queryVariants; callers in code, such as the person search,
  // supply them. They are tidied first, so the length and subject checks see the text that is
  // really sent.
  const variants = textsIn(args.queryVariants)
    .map(tidyQuery)
    .filter((variant) => variant.length <= MAX_QUERY_CHARS && hasResearchSearchSubject(variant));
  // Duplicates go before the cut to eight variants. The default limit of 8 applies only when
  // boundedArgument yields null or undefined. deepInstitutional needs a real true: the string
  // "true" leaves it off.
  return {
    query,
    queryVariants: distinct(variants).slice(0, MAX_VARIANTS),
    ...literatureOptions(args),
    limit: boundedArgument(args, 'limit', LIMIT_BOUNDS) ?? DEFAULT_LIMIT,
    deepInstitutional: args.deepInstitutional === true,
  };
}

function evidenceCounts(summary: ResearchVerificationSummary): string {
  const counts = {
    期刊官网: summary.publisherVerified,
    独立多库: summary.databaseCrossChecked,
    权威题录: summary.databaseVerified,
    候选: summary.candidates,
    冲突: summary.conflicts,
  };
  // Grades with a count of zero vanish, as flatMap drops the empty array. Three publisher-verified
  // records and two candidates give "期刊官网 3 条，候选 2 条"; five zeros leave an empty string and so the
  // fallback text.
  const parts = Object.entries(counts).flatMap(([grade, count]) => (count ? `${grade} ${count} 条` : []));
  return parts.join('，') || '暂无记录达到证据分级条件';
}

/**
 * Both counts are those of the output, after the cut. Of 14 candidates only 10 are delivered, and
 * the detail then says 10, so the two counts need not add up to the number of records.
 */
function describe(response: ResearchSearchResponse, formalCount: number, candidateCount: number) {
  const { query, records, sources, completeness, verification } = response;
  const shownQuery = query.slice(0, MAX_LABEL_QUERY_CHARS);
  const answered = `${answeredCount(sources)}/${sources.length}`;
  // The miss has its own wording and still tells how many sources answered, which separates a
  // search without hits from one that few sources took part in.
  if (!records.length) {
    return {
      label: `检索未命中：${shownQuery}`,
      detail: `当前检索式尚未取得题录；${answered} 个来源已响应。这不代表客观上没有文献，应更换主题词、英文词或放宽限制后继续。`,
    };
  }
  return {
    label: `检索完成：${shownQuery}`,
    detail: `多源发现并去重 ${completeness.discovered} 条，本轮返回 ${records.length} 条；${evidenceCounts(verification)}。当前回答可直接使用 ${formalCount} 条，${candidateCount} 条需继续官网/独立来源复核；${answered} 个来源可用。`,
  };
}

/**
 * Rejects when the input is refused, the service fails or the run is cancelled. A caller that runs
 * it beside other searches has to catch this itself, as searchAllChannels does.
 */
export async function searchLiterature(args: JsonObject, { services, signal }: ToolContext) {
  const search = requireService(services.researchSearch, '当前运行环境未启用专业文献检索服务。');
  const response = await search(readInput(args), signal, (progress) =>
    services.reportRetrievalProgress?.(progress, 'literature'),
  );
  throwIfAborted(signal);
  const { query, sort, queriedAt, durationMs, completeness, verification, records, sources } = response;
  const formalRecords = formalEntries(records);
  // The cut follows candidateEntries, so formal records do not use up any of the ten places.
  const candidates = candidateEntries(records, '尚未达到正式引用阈值').slice(0, MAX_CANDIDATES);
  // The failed flag rests on the sources alone and not on the number of records, so an empty
  // answer is not by itself a failure. The spread supplies label and detail.
  return {
    output: {
      query,
      sort,
      queriedAt,
      durationMs,
      completeness,
      verification,
      formalRecords,
      candidateRecordsNotForCitation: candidates,
      sources,
      notice: NOTICE,
    },
    ...describe(response, formalRecords.length, candidates.length),
    failed: noneAnswered(sources),
  };
}

export const researchSearch = defineTool({
  name: 'research_search',
  description:
    '检索专业文献。来源按主题、学科、中文或国际范围和当前授权动态选择，不局限于固定的几个库：PubMed、Crossref、arXiv、OpenAlex、Europe PMC、Semantic Scholar、DOAJ、FAO AGRIS、USDA AGRICOLA、CORE、BASE、CNKI、万方、维普、Google Scholar，以及已配置的 Web of Science、Scopus、Dimensions、The Lens、CAB Abstracts、ProQuest、EBSCO 等订阅库和出版平台；随后通过 DOI 回到期刊或出版社官网核验题录。调用前必须从完整对话确定研究对象，“今年”“100 篇”“文献/论文”这类时间、数量或类型词不能充当检索式。大批量任务必须使用 research_search_batch，不要串行调用本工具。publisher-verified 与 database-cross-checked 是最强的证据等级；authoritative-database-verified 可用于一般题录清单，但不能单独证明“最新”；candidate 不得冒充已核验文献。题录核验不等于已阅读全文。',
  parameters: objectSchema(
    {
      query: text('专业检索式，建议同时包含研究对象、过程或方法'),
      yearFrom: integer('可选的起始年份', YEAR_BOUNDS),
      yearTo: integer('可选的结束年份', YEAR_BOUNDS),
      sort: choice(RESEARCH_SORTS, '排序策略：相关性、最新或高被引'),
      limit: integer('返回条目数，默认 8', LIMIT_BOUNDS),
      verifyOfficial: flag('是否通过 DOI 回查期刊/出版社官网；默认 true。正式检索不得关闭'),
      deepInstitutional: flag(
        '作者发文量、完整清单或疑难漏检时启用机构会话深检；校园网、VPN 与已登录浏览器状态可直接生效',
      ),
    },
    ['query'],
  ),
  card: (args) => ({ label: '检索专业文献证据', kind: 'search', detail: `检索式：${shownText(args.query)}` }),
  run: async (args, context) => toolResult(await searchLiterature(args, context)),
});

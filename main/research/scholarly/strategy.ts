// Which sources a query is sent to, with a reason for each that is asked and for each that is left out.

import type { ResearchSearchInput } from '../../../contracts/research.ts';
import {
  ALL_SOURCES,
  licensedSource,
  publicPortal,
  RESEARCH_SOURCES,
  type ResearchSource,
  sourceQueryUrl,
} from '../../../contracts/research-sources.ts';
import type { ResearchStrategy, ResearchStrategyItem } from '../../../contracts/retrieval.ts';
import { oneOf } from '../../../contracts/values.ts';
import { connectorUrl, type ResearchEngineOptions } from './engine-options.ts';

type StrategyInput = Pick<ResearchSearchInput, 'query' | 'coverage' | 'scope' | 'discipline'>;

/** The first whose words a query holds is its discipline. */
const DISCIPLINES = [
  {
    id: 'agriculture',
    label: '农业与土壤',
    words: /土壤|作物|农业|施肥|肥料|耕作|生物炭|农田|soil|crop|agricultur|fertili|tillage|biochar/i,
  },
  {
    id: 'biomedicine',
    label: '生命医学',
    words: /医学|临床|患者|疾病|药物|蛋白|基因|medical|clinical|patient|disease|drug|protein|gene/i,
  },
  {
    id: 'environment',
    label: '环境生态',
    words: /环境|生态|污染|气候|碳循环|environment|ecolog|pollution|climate|carbon cycle/i,
  },
];
const PREPRINT_TOPIC = /预印本|计算|模型|算法|遥感|机器学习|preprint|algorithm|machine learning|remote sensing/i;
const COVERAGE_LABELS = { systematic: '系统覆盖', focused: '快速聚焦' };

/**
 * A discipline named by the caller wins, except "auto". Otherwise the order of the list decides:
 * "soil climate" fits both agriculture and environment and becomes agriculture. "general" has no
 * entry in `DISCIPLINES`, so `researchStrategy` then works without a discipline.
 */
function inferredDiscipline(query: string, requested?: string): string {
  if (requested && requested !== 'auto') return requested;
  return DISCIPLINES.find(({ words }) => words.test(query))?.id ?? 'general';
}

/**
 * The rules add up, and none removes what another brought in. Their order has no effect on the
 * result, because `researchStrategy` uses the list only to test membership. A focused Chinese
 * query on soil gets the four basic sources, the two biomedical ones, CNKI and Wanfang.
 */
function relevantSources(query: string, discipline: string | undefined, isSystematic: boolean, isChinese: boolean) {
  const rules: [applies: boolean, sources: ResearchSource[]][] = [
    [true, ['crossref', 'openalex', 'semantic-scholar', 'doaj']],
    [discipline !== undefined, ['pubmed', 'europe-pmc']],
    [discipline === 'agriculture' && isSystematic, ['agris', 'agricola']],
    [isSystematic, ['core', 'base', 'google-scholar']],
    [PREPRINT_TOPIC.test(query), ['arxiv']],
    [isChinese, ['cnki', 'wanfang']],
    [isChinese && isSystematic, ['vip']],
  ];
  return rules.flatMap(([applies, sources]) => (applies ? sources : []));
}

/** A licensed source needs its connector; a portal its connector or the web search. */
export function isReachable(source: ResearchSource, options: ResearchEngineOptions): boolean {
  // Sources that are neither licensed nor portals need nothing and are always reachable.
  const needsConnector = licensedSource(source) || (publicPortal(source) && !options.publicMetadataSearch);
  return !needsConnector || connectorUrl(options, source) !== undefined;
}

function deferralReason(source: ResearchSource, options: ResearchEngineOptions): string {
  // A licensed source is selected as soon as it has a connector, so one that ends up here has
  // none.
  if (licensedSource(source)) return '需要机构 API/连接器或已登录浏览器，当前保留入口但不重复等待';
  if (publicPortal(source) && !options.publicMetadataSearch) return '当前没有可用的网页发现服务';
  return '与本轮学科/范围相关性较低，按需补检';
}

function strategyItem(source: ResearchSource, query: string, reason: string): ResearchStrategyItem {
  const { label, access } = RESEARCH_SOURCES[source];
  return { source, label, reason, access, queryUrl: sourceQueryUrl(source, query) };
}

/**
 * Divides all known sources into selected and deferred, so that each appears in exactly one list
 * with its reason. Any coverage other than "systematic" counts as focused.
 */
export function researchStrategy(input: StrategyInput, options: ResearchEngineOptions): ResearchStrategy {
  const query = input.query.trim();
  const coverage = input.coverage === 'systematic' ? 'systematic' : 'focused';
  const disciplineId = inferredDiscipline(query, input.discipline);
  const discipline = DISCIPLINES.find(({ id }) => id === disciplineId);
  // A single Han character is enough for "both". "china" is never inferred; it comes only from the
  // caller, and has the same effect on the choice of sources.
  const scope = oneOf(['china', 'both', 'global'], input.scope, /\p{Script=Han}/u.test(query) ? 'both' : 'global');
  const relevant = relevantSources(query, discipline?.id, coverage === 'systematic', scope !== 'global');
  // A licensed source with a connector is taken whatever the topic, while the others must also be
  // relevant. That is how Lens joins a search on remote sensing.
  const isSelected = (source: ResearchSource) =>
    (relevant.includes(source) || licensedSource(source)) && isReachable(source, options);
  return {
    profile: `${discipline?.label ?? '综合学术'} · ${COVERAGE_LABELS[coverage]}`,
    coverage,
    scope,
    selected: ALL_SOURCES.filter(isSelected).map((source) =>
      strategyItem(source, query, RESEARCH_SOURCES[source].reason),
    ),
    deferred: ALL_SOURCES.filter((source) => !isSelected(source)).map((source) =>
      strategyItem(source, query, deferralReason(source, options)),
    ),
  };
}

/** The strategy of a search whose caller has named the sources. */
export function withChosenSources(base: ResearchStrategy, sources: ResearchSource[], query: string): ResearchStrategy {
  // The caller's choice is taken as it is, in the caller's order and without asking whether a
  // source is reachable. A source that the base had selected but the caller left out appears in
  // neither list, so the two no longer cover the whole catalogue.
  return {
    ...base,
    profile: `${base.profile} · 手动来源`,
    selected: sources.map((source) => strategyItem(source, query, '用户或上层检索计划明确选择')),
    deferred: base.deferred.filter(({ source }) => !sources.includes(source)),
  };
}

// Searches that all look for support test nothing: risky questions must plan, run and report a search for the opposite.

import type { RetrievalPlan } from '../../contracts/plans.ts';
import { STRONG_CAUSE_WORDS } from './claim-audit/relation-profile.ts';
import { replaceSentences, splitSentences, withClosingParagraph } from './sentences.ts';

type FalsifiablePlan = Pick<RetrievalPlan, 'objective' | 'mode' | 'queries'>;

/**
 * Both collections are looked up by the key from normalizeRetrievalQuery. An entry stored under
 * the raw text of a query is found only if that text is already in normalized form.
 */
export interface QueryEvidence {
  successfulQueryKeys: ReadonlySet<string>;
  evidenceCountByQuery: ReadonlyMap<string, number>;
}

/**
 * The counts build on each other: executed queries are a part of the planned ones, and records are
 * summed over the executed ones alone. They are filled in even when no counter-search is required.
 */
export interface RetrievalFalsificationCoverage {
  required: boolean;
  plannedChallengeQueries: number;
  executedChallengeQueries: number;
  challengeEvidenceRecords: number;
}

/**
 * The audit has passed exactly when there are no findings. The coverage comes with it in both
 * cases, since the enforcement chooses its wording by it.
 */
export interface RetrievalFalsificationAudit {
  passed: boolean;
  coverage: RetrievalFalsificationCoverage;
  findings: string[];
  instruction: string;
}

/**
 * The words match anywhere in the objective, without word boundaries, so stems like "caus" cover
 * "cause" and "causal", and "improve" counts through "prove".
 */
const HIGH_RISK =
  /因果|导致|影响|效应|机制|显著|优于|最佳|是否有效|风险|安全|推荐|假设|证实|证明|caus|effect|impact|mechanism|significant|better|best|risk|safety|recommend|hypothesis|prove/i;
/** An effect that stays away, as a study reports it: "几乎不增产", "作用有限", "no yield response". */
const ABSENT_EFFECT = [
  /(?:不(?!同)|未(?!来)|没|无(?![机人土]))[^\s,，。；]{0,4}(?:增产|[增提改][加高升善]|促进|降低|减少|显著|明显|影响|作用|效果?|[反响]应|优势|好处|差[异别]|变化|相关|优于)/,
  /(?:影响|作用|效果|效应|优势|差[异别]|变化|反应)\s?(?:[很较甚微]?小(?![麦农区])|[微较]?弱|有限|持平)/,
  /\b(?:no(?! till)|not|without|little|lack of|(?:did|does)n't)(?:\s+[\w-]+){0,3}\s+(?:respon|effect|increas|improv|benefit|gain|advantage|chang|differ|relat|correlat|impact|influence|better|outperform)/i,
];
/** A search for support has no use for a denial. "不同", "无机肥", "no-till" and "non-point" deny nothing. */
const DENIAL = [
  /不(?!同|仅|但|断|结球)|没|未(?!来)|无(?![机人土线籽])/,
  /\b(?:no(?![- ]?till)|not|nor|never|without|little|lack\w*|cannot|\w+n't|non(?![- ]?point)[- ]?[a-z]{4}\w*)\b/i,
  /\b(?:un(?:affect|chang|reliab|profitab|stab|certain|respons|suitab|success)|in(?:effect|sensitiv|signific|ferior|accura|suffic))/i,
];
/** The opposite of what was hoped for, or a method at its limits. Such words may as well be the subject: "低温", "盐害". */
const SETBACK =
  /[减降低弱负损害毒迟滞慢亏疑争患劣误偏错难限拖抑衰缺堵贵伤破污]|失(?!业)|差(?!异)|反(?![应演映硝射刍距])|加[重剧]|持平|中性|过[量高拟]|副作用|例外|外推|波动|抵触|\b(?:advers|declin|decreas|reduc|loss|low|weak|poor|worse|delay|toxic|damag|harm|detriment|neglig|neutral|skeptic|critic|critique|cost|excess|limit|drawback|disadvantage|trade-?off|side effect|over(?:fit|estimat)|under(?:perform|estimat)|plateau|short-lived|penalt|same as|equal|asynchron|uncertain|negative|risk|problem|injur|error|mismatch|zero|expensive|resist|contaminat|drop|gap|fragment)\w*/gi;
const CHALLENGE_WORDS =
  /反证|反例|反弹|相反|不支持|无显著|未发现|零效应|负效应|失败|未复现|局限|争议|不一致|混杂|偏倚|替代解释|异质性|同名|混同|误判|歧义|身份不符|废止|失效|撤销|替代文件|修订状态|适用状态|进度滞后|未完成|执行困难|整改|counterevidence|contradict|does not support|no effect|null effect|null result|no significant|non[- ]?significant|negative effect|fail|replicat|limitation|controvers|inconsisten|confound|bias|alternative explanation|heterogeneity|namesake|homonym|disambiguat|identity mismatch|repeal|supersed/i;
/**
 * Narrower than the words for queries: a namesake or a repealed document makes a query a
 * counter-search, but naming one in the answer does not show that conflicting evidence was
 * weighed.
 */
const SYNTHESIS_WORDS =
  /反证|相反|不支持|未发现|无显著|零效应|负效应|不一致|异质性|局限|争议|混杂|偏倚|替代解释|未复现|counterevidence|contradict|does not support|no effect|null result|non[- ]?significant|negative effect|inconsisten|heterogeneity|limitation|controvers|confound|bias|alternative explanation|failed to replicate/i;
/**
 * One match in one of these patterns is enough. They carry no global flag, so repeated tests keep
 * no position between texts.
 */
const CHALLENGE = [CHALLENGE_WORDS, ...ABSENT_EFFECT, ...DENIAL];
/**
 * Plain denials are left out here. An ordinary "not" in an answer says nothing about conflicting
 * evidence, while an effect that stays away, like "几乎不增产", does.
 */
const SYNTHESIS = [SYNTHESIS_WORDS, ...ABSENT_EFFECT];
/**
 * Built from a string because the cause words come in as pattern source shared with the claim
 * audit. The English words match inside longer ones too.
 */
const STRONG_INFERENCE = new RegExp(
  `必然|确定会|确定是|确定性|毫无疑问|最佳|全面优于|${STRONG_CAUSE_WORDS}|prove|demonstrates? conclusively|certainly|must|best|universally superior|cause|determine`,
  'i',
);

const REPEAL = { chinese: '废止 替代', english: 'repealed superseded' };
const NAMESAKE = { chinese: '同名 误判', english: 'namesake disambiguation' };
const NULL_EFFECT = { chinese: '零效应 局限', english: 'null effect limitations' };

/** The first rule that holds chooses the words that complete a challenge query. */
const CHALLENGE_SUFFIXES = [
  {
    readsObjective: false,
    words: /进度滞后|未完成|执行困难|整改|implementation|delivery failure/i,
    suffix: { chinese: '进度滞后 整改', english: 'implementation failure' },
  },
  { readsObjective: false, words: /废止|失效|撤销|替代文件|修订状态|适用状态|repeal|supersed/i, suffix: REPEAL },
  {
    readsObjective: false,
    words: /同名|混同|误判|歧义|身份不符|namesake|homonym|disambiguat|identity mismatch/i,
    suffix: NAMESAKE,
  },
  {
    readsObjective: true,
    words: /政策|文件|通知|标准|规范|效力|适用状态|repeal|policy|regulation|standard/i,
    suffix: REPEAL,
  },
  { readsObjective: true, words: /人物|作者|身份|机构|同名|person|author|affiliation|identity/i, suffix: NAMESAKE },
];

/** The key under which queries, anchors and names are compared everywhere. */
export function normalizeRetrievalQuery(value: string): string {
  // "Ｓoil-Organic, CARBON" becomes "soil organic carbon": full-width letters are folded, case is
  // dropped, and each run of blanks, punctuation or symbols turns into one space. A text of
  // punctuation alone becomes empty, so callers that search for a key inside another must exclude
  // that case.
  return value
    .normalize('NFKC')
    .toLocaleLowerCase()
    .replace(/[\s\p{P}\p{S}]+/gu, ' ')
    .trim();
}

export function retrievalRequiresFalsification({
  objective,
  mode,
}: Pick<RetrievalPlan, 'objective' | 'mode'>): boolean {
  // A systematic search needs the counter-check whatever its objective says. In other modes the
  // wording of the objective decides.
  return mode === 'systematic' || HIGH_RISK.test(objective);
}

/** A setback that the objective names itself is the subject, and no counter-evidence. */
export function hasChallengeIntent(text: string, objective: string): boolean {
  // Explicit challenge words and denials count even when the objective contains them too. Only the
  // vaguer setbacks below are compared with it.
  if (CHALLENGE.some((words) => words.test(text))) return true;
  const subject = objective.toLowerCase();
  // The global flag makes match return each setback, or null when there is none. One that the
  // objective lacks is enough: "loss" under the objective "nitrogen losses" is the subject, but
  // "toxic" beside it would make the query a counter-search.
  return (text.toLowerCase().match(SETBACK) ?? []).some((setback) => !subject.includes(setback));
}

/** A search engine sees only the query, so a counter-check that stands only in the purpose is added to it. */
export function materializeChallengeQuery(query: string, purpose: string, objective: string): string {
  // The query stays as it is when it already seeks the opposite, or when the purpose asks for no
  // counter-check. "biochar limitations" therefore gains nothing.
  if (hasChallengeIntent(query, objective) || !hasChallengeIntent(purpose, objective)) return query;
  // Order matters, as the first match wins: what the purpose says outright comes before hints from
  // the objective. With the purpose "寻找反例" and the objective "核实作者", the first four rules fail and
  // the author in the objective selects the namesake words.
  const rule = CHALLENGE_SUFFIXES.find(({ readsObjective, words }) =>
    words.test(readsObjective ? `${objective} ${purpose}` : purpose),
  );
  // The query decides the language, not the purpose: "biochar yield" with a Chinese purpose gets
  // English words, which suit the sources it searches.
  const language = /\p{Script=Han}/u.test(query) ? 'chinese' : 'english';
  return `${query} ${(rule?.suffix ?? NULL_EFFECT)[language]}`.replace(/\s+/g, ' ').trim();
}

export function retrievalFalsificationCoverage(
  plan: FalsifiablePlan | undefined,
  evidence: QueryEvidence,
): RetrievalFalsificationCoverage {
  const planned = plan?.queries.filter(({ stance }) => stance === 'challenge') ?? [];
  // Walks the plan, not the evidence, so successful searches outside the plan do not count. Two
  // planned queries with the same key count as two.
  const executed = planned
    .map(({ query }) => normalizeRetrievalQuery(query))
    .filter((key) => evidence.successfulQueryKeys.has(key));
  // Without a plan nothing is required and the counts are zero. An executed query without an entry
  // in the map adds no records but still counts as executed.
  return {
    required: plan !== undefined && retrievalRequiresFalsification(plan),
    plannedChallengeQueries: planned.length,
    executedChallengeQueries: executed.length,
    challengeEvidenceRecords: executed.reduce((sum, key) => sum + (evidence.evidenceCountByQuery.get(key) ?? 0), 0),
  };
}

export function auditRetrievalFalsification(
  text: string,
  plan: FalsifiablePlan | undefined,
  evidence: QueryEvidence,
): RetrievalFalsificationAudit {
  const coverage = retrievalFalsificationCoverage(plan, evidence);
  // Without any evidence, there is nothing one-sided about it.
  const isDue = coverage.required && evidence.successfulQueryKeys.size > 0;
  const findings = isDue ? coverageFindings(text, coverage) : [];
  if (findings.length === 0)
    return { passed: true, coverage, findings, instruction: '可证伪检索覆盖已满足当前计划要求。' };
  const instruction = [
    '这是宿主的可证伪检索审计，不是让模型空泛反思。',
    ...findings.map((finding, index) => `${index + 1}. ${finding}`),
    '先执行计划中尚未运行的 challenge 查询，并按真实工具结果处理。若取得反证或冲突证据，正文必须并列说明其来源、适用条件和对结论强度的影响；若没有取得记录，只能写本轮反证检索未命中，不能宣称反证不存在。不得用多个支持性查询或多个智能体的一致意见替代反证。',
  ].join('\n');
  return { passed: false, coverage, findings, instruction };
}

/**
 * Runs the audit itself and has three outcomes: the text unchanged, the text with a closing note,
 * or the text with its strong inferences replaced and a note.
 */
export function enforceRetrievalFalsificationBoundaries(
  text: string,
  plan: FalsifiablePlan | undefined,
  evidence: QueryEvidence,
): string {
  const { passed, coverage } = auditRetrievalFalsification(text, plan, evidence);
  if (passed) return text;
  // Once a challenge query has run, the only finding left is that its records are not discussed.
  // The count in the note is therefore above zero, and the sentences are kept.
  if (coverage.executedChallengeQueries > 0)
    return withClosingParagraph(
      text,
      `> 反证覆盖：本轮取得 ${coverage.challengeEvidenceRecords} 条反证/冲突方向记录，但正文尚未充分综合其局限与适用条件，结论不得视为单向定论。`,
    );
  // Reached only when no challenge query has run. Each sentence is tested by itself, so the ones
  // around a strong inference stay.
  const inferences = splitSentences(text).filter((sentence) => STRONG_INFERENCE.test(sentence.text));
  // The note is added even when no sentence was strong enough to be replaced, since the missing
  // counter-search concerns the whole answer.
  return withClosingParagraph(
    replaceSentences(text, inferences, '本轮尚未完成反证检索，该项结论暂不保留。'),
    '> 反证覆盖：本轮尚未成功执行反证、零效应或替代解释查询；现有材料只能形成待进一步检验的阶段性判断。',
  );
}

/**
 * A plan without challenge queries yields the first two findings together, because nothing planned
 * means nothing executed. The third excludes both, as records come only from executed queries.
 */
function coverageFindings(text: string, coverage: RetrievalFalsificationCoverage): string[] {
  const findings: string[] = [];
  if (coverage.plannedChallengeQueries === 0) findings.push('高风险检索计划没有反证、零效应或替代解释查询');
  if (coverage.executedChallengeQueries === 0) findings.push('计划中的反证查询尚未成功执行，当前证据只有单向支持覆盖');
  // A counter-search that ran and found nothing asks nothing of the text. With records, one word
  // of synthesis or one absent effect is enough.
  if (coverage.challengeEvidenceRecords > 0 && !SYNTHESIS.some((words) => words.test(text)))
    findings.push(
      `已取得 ${coverage.challengeEvidenceRecords} 条反证/冲突方向证据，但最终答复没有综合不一致、局限或替代解释`,
    );
  return findings;
}

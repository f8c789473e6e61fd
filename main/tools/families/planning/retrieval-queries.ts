// The queries of a retrieval plan: each names a subject, and a challenge really looks for counter-evidence.

import {
  RETRIEVAL_CHANNELS,
  RETRIEVAL_STANCES,
  type RetrievalPlan,
  type RetrievalPlanQuery,
} from '../../../../contracts/plans.ts';
import { asText } from '../../../../contracts/values.ts';
import { hasChallengeIntent, materializeChallengeQuery } from '../../../guards/retrieval-falsification.ts';
import { hasResearchSearchSubject, tidyQuery } from '../../../research/search-subject.ts';
import { choiceValue, listValue, objectValue, textValue } from '../../arguments.ts';
import { MAX_STATEMENT_CHARS } from './plan-statements.ts';

export const MAX_QUERIES = 12;
const MAX_QUERY_CHARS = 500;
const POLICY_SUBJECT = /政策|文件|通知|意见|标准|现行适用状态/;
/** The counter-evidence to an official document is that it no longer holds. */
const POLICY_CHALLENGE_PURPOSE = '核查文件是否废止或被替代';

type PlanAim = Pick<RetrievalPlan, 'objective' | 'mode'>;

function challengeQuery({ query, channel, purpose }: RetrievalPlanQuery, aim: PlanAim, position: number): string {
  const seeksCounterEvidence = hasChallengeIntent(`${query}\n${purpose}`, aim.objective);
  const checksPolicy = aim.mode === 'fact-check' && channel === 'web' && POLICY_SUBJECT.test(aim.objective);
  if (!seeksCounterEvidence && !checksPolicy) {
    throw new Error(`第 ${position} 条反向核验检索词缺少可核查的反例、失效状态或执行局限，请调整检索词。`);
  }
  const extended = materializeChallengeQuery(
    query,
    seeksCounterEvidence ? purpose : POLICY_CHALLENGE_PURPOSE,
    aim.objective,
  );
  if (extended.length > MAX_QUERY_CHARS) {
    throw new Error(`第 ${position} 条反向核验检索词补充核验方向后超过 500 个字符，请缩短主题词。`);
  }
  return extended;
}

function readQuery(value: unknown, aim: PlanAim, position: number): RetrievalPlanQuery {
  const entry = objectValue(value, `第 ${position} 条检索式不是有效对象。`);
  const query = textValue(
    tidyQuery(asText(entry.query)),
    MAX_QUERY_CHARS,
    `第 ${position} 条检索式应为 1–500 个字符。`,
  );
  if (!hasResearchSearchSubject(query)) throw new Error(`第 ${position} 条检索式缺少具体对象：${query}`);
  const planned = {
    query,
    channel: choiceValue(RETRIEVAL_CHANNELS, entry.channel, `第 ${position} 条检索式 channel 无效。`),
    stance: choiceValue(RETRIEVAL_STANCES, entry.stance, `第 ${position} 条检索式 stance 无效。`),
    purpose: textValue(entry.purpose, MAX_STATEMENT_CHARS, `第 ${position} 条检索式必须说明 1–1000 字符的用途。`),
  };
  return planned.stance === 'challenge' ? { ...planned, query: challengeQuery(planned, aim, position) } : planned;
}

export function readQueries(value: unknown, aim: PlanAim): RetrievalPlanQuery[] {
  const queries = new Map<string, RetrievalPlanQuery>();
  for (const entry of listValue(value, 1, MAX_QUERIES, '检索计划必须包含 1–12 条互补检索式。')) {
    const planned = readQuery(entry, aim, queries.size + 1);
    const key = planned.query.toLowerCase();
    if (queries.has(key)) throw new Error(`检索计划包含重复检索式：${planned.query}`);
    queries.set(key, planned);
  }
  return [...queries.values()];
}

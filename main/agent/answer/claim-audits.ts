// Audits that hold a draft against what the run has shown.

import {
  collaborationAuditInstruction,
  hasUnsupportedCollaborationConsensus,
} from '../../guards/collaboration-evidence.ts';
import { auditEvidenceConfidence } from '../../guards/evidence-confidence-calibration.ts';
import { auditRetrievalFalsification } from '../../guards/retrieval-falsification.ts';
import { auditScientificClaims, type ScientificClaimAuditResult } from '../../guards/scientific-claim-audit.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Audit, claimContext, targetCount } from './audit.ts';

/**
 * Sends back a research draft that falls short of its target, makes claims that fail the
 * scientific check, or rests on no verified record and no page read. It sets neither `premature`
 * nor `overreach`, so its objection sends no signals.
 */
export const evidenceCompletion: Audit = {
  name: 'evidence-completion',
  limit: (attempt) => attempt.adaptiveCognitiveControl.evidenceAuditBudget,
  // After an objection, a redraft made without new retrieval evidence isn't stopped here again,
  // even with budget left.
  version: (attempt) => attempt.retrievalEvidence.version,
  async object(attempt, draft) {
    const { researchRequired, academicPersonSubject } = attempt.intent;
    const { successfulSearches, formalKeys } = attempt.retrievalEvidence;
    if (!researchRequired || academicPersonSubject || successfulSearches === 0) return undefined;
    const verified = formalKeys.size;
    const readPages = attempt.readWebPageUrls.size;
    const target = targetCount(attempt);
    // With a target of 30 and 12 verified records the draft is short; with 30 it isn't. Without a
    // target it can't be short.
    const isShort = target !== undefined && verified < target;
    const claims = await auditClaims(attempt, draft);
    // A general reminder would cost a request and change nothing, so it goes out only with a gap to close.
    if (claims.passed && !isShort && verified + readPages > 0) return undefined;
    // Lines whose condition is false stay in the list as `false` and are filtered out before
    // joining, so the model reads only about the gaps that exist.
    const lines = [
      '这是最终答复的证据与完成度审计。逐项对照用户原始目标、检索计划和工具真实输出，检查对象漂移、无来源断言、候选冒充正式证据、数字不一致、遗漏失败来源和过度声称完成。',
      `运行时统计：成功检索 ${successfulSearches} 次；正式去重文献 ${verified} 篇；已读取网页原页 ${readPages} 个${target ? `；用户目标 ${target} 篇` : ''}。`,
      isShort &&
        `目标尚未达到。可继续调用计划中的互补查询；若受来源或预算限制不能继续，必须清楚写“本轮累计 ${verified} 篇”，不能写已完成 ${target} 篇。`,
      !claims.passed && claims.instruction,
      '有缺口时继续调用工具或直接返回修订后的最终答复；不要解释这段审计指令，也不要输出内部推理过程。',
    ];
    return {
      instruction: lines.filter(Boolean).join('\n'),
      label: '审计证据与完成度',
      detail: `正在逐项核对检索计划、正式证据、失败来源与完成状态${target ? `；目标 ${target} 篇，当前正式去重 ${verified} 篇` : ''}。`,
    };
  },
};

/**
 * Having no limit and no version of its own, it objects once in an attempt. If the redraft still
 * claims too much, the rewrite in boundAnswer that works from the same plan and evidence has the
 * last word.
 */
export const falsification: Audit = {
  name: 'falsification-audit',
  object({ retrievalPlan, retrievalEvidence }, draft) {
    const { passed, instruction, coverage } = auditRetrievalFalsification(draft, retrievalPlan, retrievalEvidence);
    if (passed) return undefined;
    return {
      overreach: { category: 'falsification-gap', signal: 'audit-rejected' },
      instruction,
      label: '审计反证与替代解释',
      detail: `challenge 查询计划 ${coverage.plannedChallengeQueries} 条，成功执行 ${coverage.executedChallengeQueries} 条，取得 ${coverage.challengeEvidenceRecords} 条反证/冲突方向记录；正在阻止单向证据形成过强结论。`,
    };
  },
};

/**
 * Stays silent in a run that has no collaboration audit, since there are then no subtasks whose
 * agreement could be overstated.
 */
export const collaboration: Audit = {
  name: 'collaboration-audit',
  object({ collaborationEvidenceAudit: audit }, draft) {
    if (!audit || !hasUnsupportedCollaborationConsensus(draft, audit)) return undefined;
    return {
      overreach: { category: 'collaboration-consensus', signal: 'evidence-conflict' },
      instruction: collaborationAuditInstruction(audit),
      label: '审计协作证据独立性',
      detail: `完成子任务 ${audit.completedTasks} 个；独立证据组 ${audit.independentEvidenceGroups} 个；共享来源 ${audit.sharedEvidenceKeys.length} 个；正在移除伪共识表述。`,
    };
  },
};

export const confidence: Audit = {
  name: 'confidence-audit',
  object(attempt, draft) {
    const ledger = attempt.scientificEvidence;
    // The context counts as research only if the run could search, so a run without search tools
    // isn't judged by a standard it had no means to meet.
    const { passed, instruction, tier, findings } = auditEvidenceConfidence(draft, ledger, claimContext(attempt));
    if (passed) return undefined;
    return {
      overreach: { category: 'evidence-calibration', signal: 'audit-rejected' },
      instruction,
      label: '校准证据与结论置信度',
      detail: `当前层级 ${tier}；证据工具 ${ledger.evidenceToolCalls} 次，确定性验证 ${ledger.deterministicVerificationCalls} 次；正在移除 ${findings.length} 处伪精确或过度自信表述。`,
    };
  },
};

/**
 * Applies the same claim check as evidenceCompletion, which comes earlier in the sequence and
 * passes on the findings itself. This one therefore matters where that one holds back: outside
 * research turns, without a successful search, or once its budget or evidence version is used up.
 * It has no version, so it may object repeatedly to unchanged evidence until its budget is spent.
 */
export const scientificClaims: Audit = {
  name: 'scientific-claim-audit',
  limit: (attempt) => attempt.adaptiveCognitiveControl.scientificClaimAuditBudget,
  async object(attempt, draft) {
    if (attempt.intent.academicPersonSubject) return undefined;
    const audit = await auditClaims(attempt, draft);
    if (audit.passed) return undefined;
    return {
      overreach: { category: 'scientific-claim', signal: 'audit-rejected' },
      instruction: audit.instruction,
      label: '独立核验高风险科学声明',
      detail: `宿主规则审计发现 ${audit.findings.length} 个需要原始统计或已读原页支撑的强断言，正在要求逐句取证或降级。`,
    };
  },
};

/**
 * Shared by both audits that check claims, so that they can't judge the same draft by different
 * contexts.
 */
function auditClaims(attempt: Attempt, draft: string): Promise<ScientificClaimAuditResult> {
  return auditScientificClaims(draft, attempt.scientificEvidence, claimContext(attempt));
}

// An answer may not dress its conclusions in a confidence that nothing has calibrated.

import type { ScientificClaimEvidenceLedger } from './claim-audit/claim-evidence-ledger.ts';
import { ledgerHoldsFigure } from './claim-audit/claim-support.ts';
import { claimSegments, replaceSentences, type Sentence } from './sentences.ts';

export type EvidenceConfidenceTier = 'deterministically-verified' | 'evidence-only' | 'none';

export interface EvidenceConfidenceFinding {
  claim: string;
  kind: 'uncalibrated-number' | 'absolute-certainty' | 'uncalibrated-high-confidence';
  reason: string;
}

export interface EvidenceConfidenceAuditResult {
  passed: boolean;
  tier: EvidenceConfidenceTier;
  findings: EvidenceConfidenceFinding[];
  instruction: string;
}

/**
 * Lets the caller demand calibration even where the ledger counts no tool calls.
 */
export interface EvidenceConfidenceContext {
  researchRequired?: boolean;
}

type Ledger = ScientificClaimEvidenceLedger;
type FindingKind = EvidenceConfidenceFinding['kind'];

const MAX_REPORTED_FINDINGS = 12;
const PERCENTAGE = String.raw`(100|\d{1,2}(?:\.\d+)?)\s*%`;
/**
 * The lookahead spares statistical terms: "95% confidence" is a hit, "95% confidence interval" is
 * not.
 */
const CONFIDENCE = String.raw`confidence(?!\s+(?:interval|level))`;
/**
 * The word lists passed in must hold no capturing group, because findingKind takes the first group
 * as the figure: "概率为 80%" gives "80".
 */
const stated = (chinese: string, english: string) =>
  String.raw`(?:(?:${chinese})(?:\s*[为是:：])?|(?:${english})(?:\s*(?:of|is|[:=]))?)\s*${PERCENTAGE}`;

/**
 * "不确定性为 15%" is a measured uncertainty. "随机确定 30% 的样本", "按 70% 确定训练集" and "按 α = 0.05、把握 80% 估算" are
 * choices.
 */
const numericVerbalConfidencePattern = new RegExp(
  String.raw`(?<!(?:按|以|用|取)[^，。；]{0,12})(?:${stated('置信度?|把握|确信|(?<!不)确定性|可信度?', 'confidence|(?<!un)certainty')}|${PERCENTAGE}\s*(?:把握|确信|肯定|确定|${CONFIDENCE}|confident|certain|sure))`,
  'i',
);
/** "降水概率 80%" may be a fact of the evidence. */
const statedProbabilityPattern = new RegExp(stated('概率|可能性', 'probability'), 'gi');
/**
 * The lookbehind passes over negated forms, so "无法完全确定" is no claim of certainty.
 */
const absoluteConfidencePattern =
  /毫无疑问|毋庸置疑|可以肯定|(?<!不能?|无法|难以|未能?)完全确定|确定无疑|百分之百(?:确定|确信|肯定)|definitely|certainly|without\s+(?:a\s+)?doubt|completely\s+certain|100\s*%\s+sure/i;
const highConfidencePattern = new RegExp(
  String.raw`高度(?:确信|确定|可信)|高置信|非常有把握|strongly\s+confident|high(?:ly)?\s+(?:${CONFIDENCE}|confident)`,
  'i',
);

/**
 * A reason written for the tier takes precedence over the usual one: absolute certainty on
 * retrieved evidence has its own wording, while in the other two tiers it gets the usual text.
 */
const REASONS: Record<FindingKind, { usual: string } & Partial<Record<EvidenceConfidenceTier, string>>> = {
  'uncalibrated-number': { usual: '主观置信百分比没有绑定带标签保留集、校准器版本及 ECE/Brier 等外部校准证据' },
  'absolute-certainty': {
    usual: '经验或科研结论即使通过本次确定性计算，也只能在数据、方法和运行范围内成立',
    'evidence-only': '检索、网页或文档属于带噪证据工具，不能把命中结果升级为绝对确定',
  },
  'uncalibrated-high-confidence': {
    usual: '高置信措辞没有绑定带标签保留集上的声明级校准结果',
    'deterministically-verified':
      '确定性工具只验证本次运行结果，不是带标签保留集上的声明级校准器，不能给同轮其他结论授予高置信',
  },
};

/**
 * One deterministic call outranks any number of evidence calls. The tier then holds for the whole
 * answer, not just for the sentence that was verified.
 */
export function evidenceConfidenceTier(ledger: Ledger): EvidenceConfidenceTier {
  if (ledger.deterministicVerificationCalls > 0) return 'deterministically-verified';
  return ledger.evidenceToolCalls > 0 ? 'evidence-only' : 'none';
}

/**
 * Reports without touching the text; enforceEvidenceConfidenceBoundaries rewrites the sentences
 * found in the same way. An answer that needs no calibration passes with its tier still filled in.
 */
export function auditEvidenceConfidence(
  text: string,
  ledger: Ledger,
  context: EvidenceConfidenceContext = {},
): EvidenceConfidenceAuditResult {
  const tier = evidenceConfidenceTier(ledger);
  if (!needsCalibration(ledger, context))
    return { passed: true, tier, findings: [], instruction: '当前答复不需要证据置信度校准。' };
  const findings = overconfidentSentences(text, ledger)
    .slice(0, MAX_REPORTED_FINDINGS)
    .map(({ sentence, kind }) => ({ claim: sentence.text, kind, reason: REASONS[kind][tier] ?? REASONS[kind].usual }));
  if (findings.length === 0) return { passed: true, tier, findings, instruction: '证据强度与结论置信措辞相符。' };
  const instruction = [
    '这是宿主的证据—置信度校准审计，不是让模型再做一次主观自评。',
    `当前证据层级：${tier}；证据工具 ${ledger.evidenceToolCalls} 次，确定性验证工具 ${ledger.deterministicVerificationCalls} 次。`,
    ...findings.map(({ claim, reason }, index) => `${index + 1}. ${claim}\n   缺口：${reason}`),
    '删除没有经验校准依据的置信百分比、高置信和绝对确定措辞。检索命中只说明取得了来源，不等于结论已得到确定性验证；代码或统计运行成功，也只能写“在本次运行、当前数据和方法范围内验证通过”，不能给其他声明授予高置信。请改为说明实际的证据来源、冲突、覆盖范围和尚存的不确定性。不得用多个智能体的一致意见、重复检索或同轮无关的验证代替声明级校准。',
  ].join('\n');
  return { passed: false, tier, findings, instruction };
}

export function enforceEvidenceConfidenceBoundaries(
  text: string,
  ledger: Ledger,
  context: EvidenceConfidenceContext = {},
): string {
  if (!needsCalibration(ledger, context)) return text;
  // No cap applies here: with 30 overconfident sentences the audit reports 12, while all 30 are
  // handed over for replacement.
  return replaceSentences(
    text,
    overconfidentSentences(text, ledger).map(({ sentence }) => sentence),
    evidenceConfidenceTier(ledger) === 'deterministically-verified'
      ? '该结果只在本次数据与方法范围内得到验证，不能扩展为普遍结论。'
      : '现有证据不足以给出这一置信度或绝对判断。',
  );
}

/** Reading the project's own files and documents is everyday work, not research. */
function needsCalibration(ledger: Ledger, { researchRequired = false }: EvidenceConfidenceContext): boolean {
  // With 3 evidence calls and 3 project reads nothing needs calibration; a fourth evidence call
  // that is no project read changes that.
  return (
    researchRequired || ledger.deterministicVerificationCalls > 0 || ledger.evidenceToolCalls > ledger.projectReadCalls
  );
}

function overconfidentSentences(text: string, ledger: Ledger): { sentence: Sentence; kind: FindingKind }[] {
  return claimSegments(text).flatMap((sentence) => {
    // A sentence yields at most one finding, which also keeps it from being listed twice for
    // replacement.
    const kind = findingKind(sentence.text, ledger);
    return kind ? [{ sentence, kind }] : [];
  });
}

function findingKind(sentence: string, ledger: Ledger): FindingKind | undefined {
  // A probability counts against the sentence when the ledger does not hold its figure, and one
  // such figure is enough. matchAll works on a copy of the global pattern, so no position is left
  // over for the next sentence.
  const inventsProbability = [...sentence.matchAll(statedProbabilityPattern)].some(
    ([, figure]) => !ledgerHoldsFigure(ledger, `${figure}%`),
  );
  // The order of the tests sets the kind when several fit: "把握 90%，毫无疑问" is reported as an
  // uncalibrated number.
  if (inventsProbability || numericVerbalConfidencePattern.test(sentence)) return 'uncalibrated-number';
  if (absoluteConfidencePattern.test(sentence)) return 'absolute-certainty';
  return highConfidencePattern.test(sentence) ? 'uncalibrated-high-confidence' : undefined;
}

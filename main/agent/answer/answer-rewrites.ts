// Whatever the audits achieved, the final text claims no more than the run has shown.

import type { PreparedTurn } from '../../../contracts/run.ts';
import { enforceCollaborationConsensusBoundaries } from '../../guards/collaboration-evidence.ts';
import { presentCurrentDocumentAnswer } from '../../guards/current-document-answer.ts';
import { enforceEvidenceConfidenceBoundaries } from '../../guards/evidence-confidence-calibration.ts';
import { enforceExecutionCompletion } from '../../guards/execution-control.ts';
import { enforceRetrievalFalsificationBoundaries } from '../../guards/retrieval-falsification.ts';
import { enforceScientificClaimBoundaries } from '../../guards/scientific-claim-audit.ts';
import { enforceResearchAnswerBoundaries } from '../../research/turn-decisions.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { isSingleDocumentTurn } from '../attempt/turn-intent.ts';
import type { RetrievalEvidence } from '../retrieval/retrieval-evidence.ts';
import { claimContext, lacksWebEvidence, targetCount } from './audit.ts';
import { closeOpenFence, noteCutAnswer } from './cut-answer.ts';
import { remarksOn, requestedJson, showRemarks } from './json-answer.ts';
import { tellActs } from './untold-acts.ts';

const CLAIM_OF_COMPLETION = '(?:已经?|成功)?(?:完成|检索到|找到|搜集到|收集到|整理出|获取到|获得了?|返回了?)';
const NOTHING_FOUND = '> 证据状态：本轮没有取得成功的文献或网页原页检索结果，因此不能声称已经完成检索或事实核验。';

export async function boundAnswer(attempt: Attempt, received: string, wasCut = false): Promise<string> {
  const draft = wasCut ? closeOpenFence(received) : received;
  const json = requestedJson(draft, attempt.run.prepared.prompt);
  const bounded = await applyRewrites(attempt, json ?? draft);
  if (json === undefined) return wasCut ? noteCutAnswer(bounded) : bounded;
  await showRemarks(attempt.run, remarksOn(json, bounded));
  return json;
}

async function applyRewrites(attempt: Attempt, draft: string): Promise<string> {
  const { retrievalPlan, retrievalEvidence, scientificEvidence, readWebPageUrls, readWebPageMetadata } = attempt;
  const { prepared } = attempt.run;
  const context = claimContext(attempt);
  const request = { typedPrompts: typedPrompts(prepared), searchedWeb: attempt.searchedWeb };
  const rewrites: ((text: string) => string | Promise<string>)[] = [
    (text) => admitMissingWebEvidence(text, attempt),
    (text) => enforceRetrievalFalsificationBoundaries(text, retrievalPlan, retrievalEvidence),
    (text) => enforceCollaborationConsensusBoundaries(text, attempt.collaborationEvidenceAudit),
    (text) => enforceEvidenceConfidenceBoundaries(text, scientificEvidence, context),
    (text) => enforceScientificClaimBoundaries(text, scientificEvidence, context),
    (text) =>
      enforceRetrievalCompletion(text, attempt.intent.researchRequired, retrievalEvidence, targetCount(attempt)),
    (text) => enforceExecutionCompletion(text, attempt.executionEvidence),
    (text) => tellActs(attempt, text),
    (text) => presentCurrentDocumentAnswer(text, request, readWebPageUrls, readWebPageMetadata),
  ];
  let answer = draft;
  for (const rewrite of rewrites) answer = await rewrite(answer);
  return answer;
}

/** The user's own words up to the current prompt, without the attachment texts that the history carries. */
function typedPrompts({ task, prompt }: PreparedTurn): string[] {
  const typed = task.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  return [...typed.slice(0, typed.lastIndexOf(prompt)), prompt];
}

/**
 * Everyday words such as 更新 or 当前 make a turn look as if it needed the web. So only the lookup of one official
 * document loses its answer; any other keeps it and gains the sentence.
 */
function admitMissingWebEvidence(text: string, attempt: Attempt): string {
  if (!lacksWebEvidence(attempt)) return text;
  const admission =
    attempt.retrievalEvidence.attempts > 0
      ? '本轮尝试了联网检索，但未取得可核验的网页结果，暂时无法确认相关文件的最新版及现行状态。'
      : '本轮没有完成联网检索，无法确认相关文件的最新版及现行状态。';
  const hasNothingElse = attempt.tools.canSearch && isSingleDocumentTurn(attempt.intent) && !attempt.workedOnFiles;
  return hasNothingElse ? admission : withClosingLine(text, admission);
}

export function enforceRetrievalCompletion(
  text: string,
  researchRequired: boolean,
  evidence: Pick<RetrievalEvidence, 'formalKeys' | 'foundRecords'>,
  target?: number,
): string {
  if (!researchRequired) return text;
  const verified = evidence.formalKeys.size;
  const bounded = enforceResearchAnswerBoundaries(text, { verifiedCount: verified });
  if (target && verified < target) {
    const claim = new RegExp(String.raw`${CLAIM_OF_COMPLETION}[^。！？\n]{0,24}(?<!\d)${target}\s*篇`, 'g');
    return withClosingLine(
      bounded.replace(claim, `本轮已核验 ${verified} 篇，尚未达到 ${target} 篇目标`),
      `> 完成度：目标 ${target} 篇；本轮累计取得 ${verified} 篇达到正式证据阈值的去重记录。未达到目标前不得表述为“已完成 ${target} 篇”。`,
    );
  }
  return evidence.foundRecords ? bounded : withClosingLine(bounded, NOTHING_FOUND);
}

function withClosingLine(text: string, line: string): string {
  return text.includes(line) ? text : `${text.trim()}\n\n${line}`.trimStart();
}

// Whatever the audits achieved, the final text claims no more than the run has shown.

import { enforceCollaborationConsensusBoundaries } from '../../guards/collaboration-evidence.ts';
import { presentCurrentDocumentAnswer } from '../../guards/current-document-answer.ts';
import { enforceEvidenceConfidenceBoundaries } from '../../guards/evidence-confidence-calibration.ts';
import { enforceExecutionCompletion } from '../../guards/execution-control.ts';
import { enforceRetrievalFalsificationBoundaries } from '../../guards/retrieval-falsification.ts';
import { enforceScientificClaimBoundaries } from '../../guards/scientific-claim-audit.ts';
import { enforceResearchAnswerBoundaries } from '../../research/turn-decisions.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { typedPrompts } from '../attempt/turn-intent.ts';
import type { RetrievalEvidence } from '../retrieval/retrieval-evidence.ts';
import { claimContext, lacksWebEvidence, targetCount } from './audit.ts';
import { closeOpenFence, noteCutAnswer } from './cut-answer.ts';
import { remarksOn, requestedJson, showRemarks } from './json-answer.ts';
import { tellActs } from './untold-acts.ts';

/**
 * Spliced by enforceRetrievalCompletion into a larger pattern, so its own groups don't capture,
 * and a bare verb such as 完成 or 找到 is enough to start a match.
 */
const CLAIM_OF_COMPLETION = '(?:已经?|成功)?(?:完成|检索到|找到|搜集到|收集到|整理出|获取到|获得了?|返回了?)';
const NOT_CHECKED = '以上内容未经联网核实，可能不是最新情况。';
const NO_PAGE_FOUND = `本轮联网检索没有取得可用的网页。${NOT_CHECKED}`;
/**
 * A draft that matches this already owns up to the gap, so no second disclaimer is put under it.
 * The negation and the verb must stand within eight characters of each other and in the same
 * clause: 未能联网核实 matches, but a comma between them breaks the match.
 */
const ADMITS_NO_CHECK = /(?:未|没|无法|不能)[^，。！？\n]{0,8}(?:联网|核实|核验|检索|查到)|连不上|访问不了|检索失败/;
const NOTHING_FOUND = '> 证据状态：本轮没有取得成功的文献或网页原页检索结果，因此不能声称已经完成检索或事实核验。';

/**
 * Closes a fence left open by the cut before anything else, or the lines that the rewrites append
 * would be shown as code. When the prompt asked for JSON only, the rewrites still run, but just to
 * learn what they would have said: the payload is returned unchanged and their sentences go into
 * an activity.
 */
export async function boundAnswer(attempt: Attempt, received: string, wasCut = false): Promise<string> {
  const draft = wasCut ? closeOpenFence(received) : received;
  const json = requestedJson(draft, attempt.run.prepared.prompt);
  const bounded = await applyRewrites(attempt, json ?? draft);
  if (json === undefined) return wasCut ? noteCutAnswer(bounded) : bounded;
  await showRemarks(attempt.run, remarksOn(json, bounded));
  return json;
}

/**
 * Each rewrite takes the text that the one before it returned, so they run strictly one after
 * another, and a later one also sees the lines that earlier ones have added.
 */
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

/** An answer that needs no current facts is right without them, so it always stays. */
function admitMissingWebEvidence(text: string, attempt: Attempt): string {
  if (!lacksWebEvidence(attempt) || ADMITS_NO_CHECK.test(text)) return text;
  // With a failed search behind it the note says that no page was obtained; with no search at all
  // it says only that the content is unchecked.
  return withClosingLine(text, attempt.retrievalEvidence.attempts > 0 ? NO_PAGE_FOUND : NOT_CHECKED);
}

export function enforceRetrievalCompletion(
  text: string,
  researchRequired: boolean,
  evidence: Pick<RetrievalEvidence, 'formalKeys' | 'foundRecords'>,
  target?: number,
): string {
  // Turns that need no research pass through untouched. Otherwise a shortfall against the target
  // takes precedence, and the note that nothing was found is considered only when there is no
  // target or it has been met.
  if (!researchRequired) return text;
  const verified = evidence.formalKeys.size;
  const bounded = enforceResearchAnswerBoundaries(text, { verifiedCount: verified });
  if (target && verified < target) {
    // The lookbehind keeps a target from matching the tail of a longer number. With a target of 50
    // and 12 verified, “已完成检索 50 篇” becomes “本轮已核验 12 篇，尚未达到 50 篇目标”, while “找到 150 篇” stays as it
    // is.
    const claim = new RegExp(String.raw`${CLAIM_OF_COMPLETION}[^。！？\n]{0,24}(?<!\d)${target}\s*篇`, 'g');
    return withClosingLine(
      bounded.replace(claim, `本轮已核验 ${verified} 篇，尚未达到 ${target} 篇目标`),
      `> 完成度：目标 ${target} 篇；本轮累计取得 ${verified} 篇达到正式证据阈值的去重记录。未达到目标前不得表述为“已完成 ${target} 篇”。`,
    );
  }
  return evidence.foundRecords || ADMITS_NO_CHECK.test(text) ? bounded : withClosingLine(bounded, NOTHING_FOUND);
}

/**
 * Adding the same line twice has no effect. For an empty text the line comes back alone, without
 * the blank lines before it.
 */
function withClosingLine(text: string, line: string): string {
  return text.includes(line) ? text : `${text.trim()}\n\n${line}`.trimStart();
}

// What the user's words ask of a turn.

import type { PreparedTurn } from '../../../contracts/run.ts';
import {
  academicPersonSearchSubject,
  asksAboutScholar,
  isAcademicPersonCountFollowUp,
  shouldVerifyAcademicPerson,
} from '../../guards/academic-person.ts';
import { asksForCurrentDocument } from '../../guards/current-document-answer.ts';
import { shouldRetrieveResearch, shouldRetrieveWeb } from '../../research/turn-decisions.ts';

/** Ten recommendations or three copies are no records. */
const RECORD_COUNT = /(\d{1,4})\s*(?:篇|[条项份](?=[^,。;!?\d]{0,12}(?:文献|论文|题录|记录|资料|研究)))/g;
const MAX_TARGET_COUNT = 1_000;

export interface TurnIntent {
  /** All user messages as the model sees them, then the prompt. */
  userTaskContext: string;
  researchRequired: boolean;
  webRequired: boolean;
  /** The conversation asks for the latest or the valid version of an official document. */
  asksForCurrentDocument: boolean;
  /** The name on which an investigation of a person is anchored; empty in any other turn. */
  academicPersonSubject: string;
  /** The number of records that the prompt asks for. */
  requestedTarget?: number;
}

export function readTurnIntent(prepared: PreparedTurn): TurnIntent {
  const { prompt } = prepared;
  const sentTexts = requestsAsSent(prepared);
  const userTexts = [...sentTexts, prompt];
  const userTaskContext = userTexts.join('\n');
  const academicPersonSubject = personSubject(prompt, userTexts);
  return {
    userTaskContext,
    researchRequired: demandsLiterature(prepared),
    webRequired: academicPersonSubject !== '' || shouldRetrieveWeb(prompt, earlierRequests(prepared)),
    asksForCurrentDocument: asksForCurrentDocument(userTaskContext),
    academicPersonSubject,
    requestedTarget: promptTargetCount(prompt),
  };
}

function requestsAsSent({ history }: PreparedTurn): string[] {
  return history.filter(({ role }) => role === 'user').map(({ content }) => content);
}

/** The last is this prompt, with what the host has appended: skills and attachments speak of files by themselves. */
function earlierRequests(prepared: PreparedTurn): string[] {
  return requestsAsSent(prepared).slice(0, -1);
}

export function demandsLiterature(prepared: PreparedTurn): boolean {
  const { prompt, attachments, authorizedAttachments } = prepared;
  const attachedBefore = authorizedAttachments.map(({ name }) => name);
  return shouldRetrieveResearch(prompt, attachments.length > 0, [...earlierRequests(prepared), ...attachedBefore]);
}

function personSubject(prompt: string, userTexts: string[]): string {
  const asksAboutPerson = [shouldVerifyAcademicPerson, asksAboutScholar, isAcademicPersonCountFollowUp];
  if (!asksAboutPerson.some((asks) => asks(prompt))) return '';
  for (const text of userTexts.toReversed()) {
    const subject = academicPersonSearchSubject(text);
    if (subject) return subject;
  }
  return '';
}

export function promptTargetCount(prompt: string): number | undefined {
  const count = Number([...prompt.normalize('NFKC').matchAll(RECORD_COUNT)].at(-1)?.[1]);
  return count >= 1 && count <= MAX_TARGET_COUNT ? count : undefined;
}

/** The turn needs the open web and no literature. */
export function isWebOnlyTurn(intent: TurnIntent): boolean {
  return intent.webRequired && !intent.researchRequired;
}

export function isSingleDocumentTurn(intent: TurnIntent): boolean {
  return isWebOnlyTurn(intent) && intent.asksForCurrentDocument;
}

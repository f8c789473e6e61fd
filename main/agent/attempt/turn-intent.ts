// What the user's words ask of a turn.

import type { PreparedTurn } from '../../../contracts/run.ts';
import {
  academicPersonSearchSubject,
  asksAboutScholar,
  isAcademicPersonCountFollowUp,
} from '../../guards/academic-person.ts';
import { RECORD_UNIT } from '../../guards/cognitive-control.ts';
import { asksForCurrentDocument } from '../../guards/current-document-answer.ts';
import { isAboutOwnThings, shouldRetrieveResearch, shouldRetrieveWeb } from '../../research/turn-decisions.ts';

const RECORD_COUNT = new RegExp(`(\\d{1,4})\\s*${RECORD_UNIT}`, 'g');
const MAX_TARGET_COUNT = 1_000;

export interface TurnIntent {
  /** All user messages as the model sees them, then the prompt. */
  userTaskContext: string;
  researchRequired: boolean;
  webRequired: boolean;
  /** The latest or the valid version of an official document is asked for. */
  asksForCurrentDocument: boolean;
  /** The name on which an investigation of a person is anchored; empty in any other turn. */
  academicPersonSubject: string;
  /** That investigation has to take place: nothing speaks for somebody who stands in the user's own files. */
  personRequired: boolean;
  /** The number of records that the prompt asks for. */
  requestedTarget?: number;
}

export function readTurnIntent(prepared: PreparedTurn): TurnIntent {
  const { prompt, history } = prepared;
  const prompts = typedPrompts(prepared);
  const sentTexts = history.filter(({ role }) => role === 'user').map(({ content }) => content);
  const academicPersonSubject = personSubject(prompts);
  const hasFiles = prepared.authorizedAttachments.length > 0 || isAboutOwnThings(prompt);
  const personRequired = academicPersonSubject !== '' && !hasFiles;
  return {
    userTaskContext: [...sentTexts, prompt].join('\n'),
    researchRequired: demandsLiterature(prepared),
    webRequired: personRequired || shouldRetrieveWeb(prompt, prompts.slice(0, -1)),
    asksForCurrentDocument: asksForCurrentDocument(prompts),
    academicPersonSubject,
    personRequired,
    requestedTarget: promptTargetCount(prompt),
  };
}

/**
 * The user's own words, the current prompt last. What the model is sent holds attachments and skills too, which speak
 * of files, people and policies by themselves.
 */
export function typedPrompts({ task, prompt }: PreparedTurn): string[] {
  const typed = task.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  return [...typed.slice(0, typed.lastIndexOf(prompt)), prompt];
}

export function demandsLiterature(prepared: PreparedTurn): boolean {
  const { prompt, attachments, authorizedAttachments } = prepared;
  const attachedBefore = authorizedAttachments.map(({ name }) => name);
  const earlierPrompts = typedPrompts(prepared).slice(0, -1);
  return shouldRetrieveResearch(prompt, attachments.length > 0, [...earlierPrompts, ...attachedBefore]);
}

function personSubject(prompts: string[]): string {
  const prompt = prompts.at(-1) ?? '';
  if (!asksAboutScholar(prompt) && !isAcademicPersonCountFollowUp(prompt)) return '';
  for (const text of prompts.toReversed()) {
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

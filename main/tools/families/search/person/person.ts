import { distinct, type JsonObject } from '../../../../../contracts/values.ts';
import { stringArgument } from '../../../arguments.ts';
import { boundedArgument, textsIn } from '../search-arguments.ts';

export const MAX_INSTITUTION_HINTS = 4;
export const MAX_COLLABORATOR_HINTS = 6;
export const PUBLICATION_BOUNDS = { minimum: 4, maximum: 20 };
const DEFAULT_PUBLICATIONS = 12;
const NAME = /^[\p{L}\p{M}·・.\-\s]{2,80}$/u;
const QUESTION_PHRASE = /是谁|什么人|who\s+is/i;

/** Whom the investigation is about, and what is known of them. */
export interface Person {
  name: string;
  institutionHints: string[];
  collaboratorHints: string[];
  maxPublications: number;
}

export function readPerson(args: JsonObject): Person {
  const name = stringArgument(args, 'name')
    .replace(/[“”"']/g, '')
    .trim();
  if (!NAME.test(name) || QUESTION_PHRASE.test(name)) throw new Error('请仅传入需核验的完整姓名。');
  return {
    name,
    institutionHints: distinct(textsIn(args.institutionHints)).slice(0, MAX_INSTITUTION_HINTS),
    collaboratorHints: distinct(textsIn(args.collaboratorHints)).slice(0, MAX_COLLABORATOR_HINTS),
    maxPublications: boundedArgument(args, 'maxPublications', PUBLICATION_BOUNDS) ?? DEFAULT_PUBLICATIONS,
  };
}

/** The form in which names are sought in texts: pages often put blanks between the characters of a name. */
export function squeezed(text: string): string {
  return text.normalize('NFKC').replace(/\s/g, '');
}

export function namesPerson(text: string, { name }: Person): boolean {
  return squeezed(text).includes(squeezed(name));
}

// The phrasings under which a person's publications are sought: the name, with an institution, and romanised.

import { distinct } from '../../contracts/values.ts';
import { academicPersonSearchSubject } from '../guards/grounding.ts';
import { romanizedPersonNames } from './romanized-names.ts';
import { MARKUP_TAG, tidyQuery, uniqueQueries } from './search-subject.ts';

const MAX_VARIANTS = 8;
const MAX_INSTITUTION_HINTS = 3;
const INSTITUTION = /\p{Script=Han}{2,16}(?:大学|学院|研究院|研究所|农科院|科学院|实验室|中心)/gu;
const LATIN_NAME = /\b[A-Z][a-z]{1,24}\s+[A-Z][a-z]{1,24}\b/g;

export function institutionHints(prompt: string): string[] {
  const names = (prompt.normalize('NFKC').match(INSTITUTION) ?? []).map(
    (match) => match.split(/[是于在属的]/).findLast(Boolean) ?? '',
  );
  return distinct(names.filter((name) => name.length >= 3)).slice(0, MAX_INSTITUTION_HINTS);
}

export function buildResearchQueryVariants(prompt: string): string[] {
  const text = tidyQuery(prompt.normalize('NFKC').replace(MARKUP_TAG, ' '));
  const person = academicPersonSearchSubject(text);
  if (!person) return uniqueQueries([text]);
  return uniqueQueries(
    [
      person,
      ...institutionHints(text).map((institution) => `${person} ${institution}`),
      ...romanizedPersonNames(person),
      `${person} 论文`,
      `${person} 作者`,
      ...(text.match(LATIN_NAME) ?? []),
    ],
    MAX_VARIANTS,
  );
}

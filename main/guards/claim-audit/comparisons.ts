// Which of two things a text says is more: a finding can be reversed without a word for a direction.

import { isChineseText, semanticTerms } from './semantic-terms.ts';

interface Comparison {
  more: Set<string>;
  less: Set<string>;
  isChinese: boolean;
}

/** A crop's name may begin like a judgement: 高粱, 多年生. */
const MORE = '(?:[高优强]|多(?![样年])|好)';
const LESS = '(?:[低弱]|少(?!数)|差(?!异))';
const SIDE = '[^，。；、,;:：|]';
/** Each captures the two sides; the first names the one that is more. */
const FORMS: [RegExp, isFirstMore: boolean][] = [
  [new RegExp(`(${SIDE}{2,30}?)比(${SIDE}{2,20}?)${MORE}`, 'g'), true],
  [new RegExp(`(${SIDE}{2,30}?)比(${SIDE}{2,20}?)${LESS}`, 'g'), false],
  [new RegExp(`(${SIDE}{2,30}?)(?:[高大多优强]于|超过)(${SIDE}{2,20})`, 'g'), true],
  [new RegExp(`(${SIDE}{2,30}?)(?:[低小少弱]于|不如|不及)(${SIDE}{2,20})`, 'g'), false],
  [/([^,;]*\b(?:higher|greater|more|larger|better)\b[^,;]*)\bthan\b([^,;]*)/gi, true],
  [/([^,;]*\b(?:lower|less|fewer|smaller|worse)\b[^,;]*)\bthan\b([^,;]*)/gi, false],
];
/** So much of what a comparison is about must stand in the other, or they may speak of different measures. */
const SAME_SUBJECT_SHARE = 0.7;

/** Whether the texts only say of one of them that it is the other way round. */
export function areReversedIn(claims: readonly Comparison[], texts: readonly string[]): boolean {
  if (claims.length === 0) return false;
  const stated = texts.flatMap(readComparisons);
  return claims.some((claimed) => {
    const found = stated.filter((each) => isSameSubject(claimed, each));
    return found.some((each) => isReverse(claimed, each)) && !found.some((each) => isSame(claimed, each));
  });
}

export function readComparisons(text: string): Comparison[] {
  return FORMS.flatMap(([form, isFirstMore]) =>
    [...text.matchAll(form)].map(([whole, first = '', second = '']) => {
      const [one, other] = [first, second].map((side) => semanticTerms(side.replaceAll('的', ' ')));
      const sides = { one: without(one, other), other: without(other, one) };
      return {
        more: isFirstMore ? sides.one : sides.other,
        less: isFirstMore ? sides.other : sides.one,
        isChinese: isChineseText(whole),
      };
    }),
  );
}

function isSame(claimed: Comparison, found: Comparison): boolean {
  return meets(claimed.more, found.more) && meets(claimed.less, found.less);
}

function isReverse(claimed: Comparison, found: Comparison): boolean {
  return meets(claimed.more, found.less) && meets(claimed.less, found.more);
}

function isSameSubject(claimed: Comparison, found: Comparison): boolean {
  const terms = [...claimed.more, ...claimed.less].filter(
    (term) => term !== 'concept:soil' && (claimed.isChinese === found.isChinese || term.startsWith('concept:')),
  );
  const shared = terms.filter((term) => found.more.has(term) || found.less.has(term));
  return terms.length > 1 && shared.length >= SAME_SUBJECT_SHARE * terms.length;
}

function meets(one: Set<string>, other: Set<string>): boolean {
  return [...one].some((term) => other.has(term));
}

function without(one = new Set<string>(), other = new Set<string>()): Set<string> {
  return new Set([...one].filter((term) => !other.has(term)));
}

// Ties a run to reality: the true date and time, who answers, and how fresh an answer has to be.

export { systemTimeZone } from '../../contracts/schedule.ts';
export {
  academicPersonSearchSubject,
  isAcademicPersonCountFollowUp,
  shouldVerifyAcademicPerson,
} from './academic-person.ts';
export { runtimeGroundingContext } from './clock.ts';

export type WebFreshness = 'day' | 'week' | 'month' | 'year' | 'any';

const CLOCK_QUESTION =
  /(?:今天|现在|当前)是?(?:几号|几月几日|星期几|周几|几点|什么时间|什么日期)|what(?:'s| is) (?:the )?(?:date|time)|what day is it/i;
const IDENTITY_QUESTION =
  /^(?:你是谁|你叫什么(?:名字)?|你是什么(?:助手|软件|系统|智能体)?|who are you|what are you|what(?:'s| is) your name)\s*[?。!]*$/i;

/** The first that matches decides. */
const FRESHNESS_WORDS: [WebFreshness, RegExp][] = [
  ['day', /今天|今日|实时|刚刚|today|real[- ]?time|breaking/i],
  ['week', /本周|近一周|this week|past week/i],
  ['month', /本月|近期|最新|recent|latest|this month/i],
  ['year', /今年|年内|this year|past year/i],
];

export function isClockOnlyQuestion(prompt: string): boolean {
  return CLOCK_QUESTION.test(prompt);
}

export function isSelfIdentityQuestion(prompt: string): boolean {
  return IDENTITY_QUESTION.test(prompt.normalize('NFKC').trim());
}

export function inferWebFreshness(prompt: string): WebFreshness {
  return FRESHNESS_WORDS.find(([, words]) => words.test(prompt))?.[0] ?? 'any';
}

// Ties a run to reality: the true date and time, and whether a prompt asks about things that change.

import { shouldVerifyAcademicPerson } from './academic-person.ts';

export {
  academicPersonSearchSubject,
  isAcademicPersonCountFollowUp,
  shouldVerifyAcademicPerson,
} from './academic-person.ts';
export { systemTimeZone } from '../../contracts/schedule.ts';
export { runtimeGroundingContext } from './clock.ts';

export type WebFreshness = 'day' | 'week' | 'month' | 'year' | 'any';

const CLOCK_QUESTION =
  /(?:今天|现在|当前)是?(?:几号|几月几日|星期几|周几|几点|什么时间|什么日期)|what(?:'s| is) (?:the )?(?:date|time)|what day is it/i;
const IDENTITY_QUESTION =
  /^(?:你是谁|你叫什么(?:名字)?|你是什么(?:助手|软件|系统|智能体)?|who are you|what are you|what(?:'s| is) your name)\s*[?。!]*$/i;

const LOOKUP_WORDS = '联网|上网|网上|搜索|搜一下|查一下|查询|检索|查阅|查找';
/** Refusals to look something up, and the keys of pasted JSON. */
const NO_REQUESTS = [
  new RegExp(`(?:无需|不需要|不必|不用|不要|不得|禁止|勿)(?:再次|再|进行)?(?:${LOOKUP_WORDS})+`, 'g'),
  /\b(?:do not|don't|no need to|without)\s+(?:browse|browsing|search(?:ing)?\s+(?:the )?(?:web|internet)|internet\s+access)\b/gi,
  /["'][a-z_][\w-]*["']\s*:/gi,
];
const WEB_REQUESTS = [
  new RegExp(LOOKUP_WORDS),
  /\b(?:web\s*search|search (?:the )?web|look (?:it|this) up|browse)\b/i,
  /最新|当前|现在|现任|现行|实时|今日|今天|近期|刚刚|新闻|公告|通知|政策|法规|标准(?![差误化])|价格|报价|行情|天气|预报|版本|更新|发布|日程|赛程|截止日期|截至/,
  /\b(?:latest|current|currently|today|now|real[- ]?time|recent|news|price|weather|forecast|release|version|schedule|incumbent|in office|as of)\b/i,
  /总统|总理|部长|局长|校长|主席|负责人|董事长|首席执行官/,
  /\b(?:ceo|president|minister|director|chair)\b/i,
];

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

export function shouldRetrieveWeb(prompt: string): boolean {
  const text = prompt.normalize('NFKC').trim();
  if (!text || isClockOnlyQuestion(text)) return false;
  const request = NO_REQUESTS.reduce((rest, pattern) => rest.replace(pattern, ' '), text);
  return WEB_REQUESTS.some((words) => words.test(request)) || shouldVerifyAcademicPerson(text);
}

export function inferWebFreshness(prompt: string): WebFreshness {
  return FRESHNESS_WORDS.find(([, words]) => words.test(prompt))?.[0] ?? 'any';
}

import type { ResearchSearchInput, ResearchSort } from '../../contracts/research.ts';
import { clamp } from '../../contracts/values.ts';
import { shouldVerifyAcademicPerson } from '../guards/grounding.ts';
import { buildResearchQueryVariants } from './query-variants.ts';
import { MARKUP_TAG, tidyQuery, uniqueQueries } from './search-subject.ts';

const MAX_QUERY_CHARS = 300;
const MAX_RECORDS = 20;
const RECENT_YEARS = 5;
const RECENT_INTENT = /最新|近期|近年|研究进展|新近|latest|recent|state of the art|research progress/i;
const CLASSIC_INTENT = /经典|奠基|高被引|权威|seminal|foundational|highly cited/i;
const COUNT_INTENT =
  /发了多少篇|发表了多少篇|发文量|全部论文|完整论文|完整列表|作者核验|精确数量|publication count|complete publication/i;
const REQUEST_WORDS = /请|帮我|麻烦|查阅|检索|搜索|查找|提供|总结|说明|撰写|写一下|有关|相关的/g;
const PERSON_QUESTION_WORDS =
  /谁是|是什么人|什么人|是什么|个人信息|个人简介|作者简介|职称|学历|学位|出生|导师|任职|履历|简历|负责人|师资|关系|同事|合作|是否为|是不是|核实|确认|他的|她的/g;

function fallbackQuery(prompt: string, asksAboutPerson: boolean): string {
  const text = prompt.normalize('NFKC').replace(MARKUP_TAG, ' ').replace(REQUEST_WORDS, ' ');
  return tidyQuery(asksAboutPerson ? text.replace(PERSON_QUESTION_WORDS, ' ') : text).slice(0, MAX_QUERY_CHARS);
}

function sortOf(prompt: string): ResearchSort {
  if (RECENT_INTENT.test(prompt)) return 'recent';
  return CLASSIC_INTENT.test(prompt) ? 'cited' : 'relevance';
}

export function buildResearchSearchInput(prompt: string, now = new Date(), limit = 10): ResearchSearchInput {
  const asksAboutPerson = shouldVerifyAcademicPerson(prompt);
  const isDeep = asksAboutPerson || COUNT_INTENT.test(prompt);
  const fallback = fallbackQuery(prompt, asksAboutPerson);
  const [query = fallback, ...queryVariants] = isDeep ? buildResearchQueryVariants(prompt) : uniqueQueries([fallback]);
  const sort = sortOf(prompt);
  return {
    query: query || prompt.trim().slice(0, MAX_QUERY_CHARS),
    queryVariants,
    limit: clamp(Math.round(limit), 1, MAX_RECORDS),
    sort,
    ...(sort === 'recent' && { yearFrom: now.getFullYear() - RECENT_YEARS }),
    yearTo: now.getFullYear(),
    verifyOfficial: true,
    verificationLimit: MAX_RECORDS,
    deepInstitutional: isDeep,
  };
}

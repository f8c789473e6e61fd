// Whether a prompt demands a search of the web. Any turn with tools may search, so a wrong "no" costs nothing, while a
// wrong "yes" costs rounds and puts a doubt under a true answer.

import { isClockOnlyQuestion } from '../guards/grounding.ts';
import { isSelfContained, statedRequest } from '../guards/self-contained-request.ts';

const ON_THE_WEB = '联网|上网|网上[查搜找看问]';
const LOOKUP = '搜索(?!引擎|框)|搜一?下|(?<!检)查(?:一?下|查|询|找(?!替换)|阅)|检索';

/** Refusals to look something up, what others shall look up, and a button that is named so. */
const NO_REQUESTS = new RegExp(
  `[别不没][再能]?(?:${ON_THE_WEB}|${LOOKUP})+|[让叫](?!我|你)[^,。;]{1,6}?(?:${LOOKUP})|[点按]击?一?下?["“]?(?:${LOOKUP})`,
  'g',
);

const ASKS_FOR_WEB = new RegExp(
  String.raw`${ON_THE_WEB}|\b(?:web\s*search|search (?:the )?(?:web|internet)|browse the (?:web|internet)|(?:check|find|look|search)\b.{0,40}\bonline)\b`,
  'i',
);
/** Where to look is left open: in the literature if sources are wanted, else on the web. */
const ASKS_FOR_LOOKUP = new RegExp(String.raw`${LOOKUP}|\blook (?:it|this) up\b`, 'i');
const SOURCES = /文献|论文|综述|题录|研究|doi|\b(?:papers?|literature|studies)\b/i;

const OFFICE = '总统|总理|部长|厅长|局长|校长|院长|主席|负责人|董事长|首席执行官';
const STANDARD_NUMBER = String.raw`\b(?:GB|NY|HJ|LY|TD|SL|DB\d*|ISO)\s*(?:/\s*T)?\s*\d{2,}`;
const CURRENT = '最新|现行|当前|现在|目前|今年|近期';

const OFFICIAL =
  '(?:政策|法规|一号文件|补贴|(?:中央|国家|国务院|农业农村部|[省市县部厅局]里?)[^,。;]{0,12}(?:文件|公告|通知|意见))';
const WEATHER = '(?:[下有]雨|下雪|降温|刮风|霜冻)';

/**
 * Questions about what changes out in the world. The bare mention of a price or a policy asks nothing, and "现在", "今天"
 * or "最新" alone say nothing: the user's own files change too.
 */
const WORLD = [
  new RegExp(`(?:什么|啥|哪些|有没有|新的?|今年|最近|近期)[^,。;]{0,12}${OFFICIAL}|${OFFICIAL}[?。!\\s]*$`),
  new RegExp(`${OFFICIAL}[^。;]{0,16}(?:什么|啥|哪|多少|几|[吗么没不]有?[?。!\\s]*$)`),
  /(?:什么|啥|最新|最近|今[天日]的?).{0,6}新闻/,
  /价[格钱]|[涨跌降]价|[购售市报交]价(?!单|表)|(?:什么|啥)价|行情|多少钱|赛程|报名截止/,
  new RegExp(`天气(?:预报|情况|怎么样|咋样|如何|好[吗不]|[?。!\\s]*$)|会不会${WEATHER}|${WEATHER}[吗么不没]`),
  /(?:气温|温度|今天|明天|今晚).{0,4}(?:几度|多少度)/,
  /(?:现在|今年|还).{0,4}(?:让|准|允许).{0,3}[用种卖]/,
  new RegExp(`(?:${CURRENT}).{0,16}(?:标准|规范|规程|条例|办法|指导意见|政策)(?![差误化])`),
  /(?:标准|规范|规程|条例)(?![差误化曲品溶]).{0,16}(?:哪一?版|(?:新版|\d{4}年?版|作废|废止|过期).{0,3}[吗没不么])/,
  new RegExp(`${STANDARD_NUMBER}.{0,20}(?:哪一?版|新版|现行|有效|作废|废止|最新|替代|执行)`, 'i'),
  new RegExp(`(?:谁|哪位|现任).{0,16}(?:${OFFICE})|(?:${OFFICE}).{0,4}(?:谁|哪位)`),
  /\b(?:news|prices?|weather|forecast|policy|policies|regulations?|subsid(?:y|ies)|(?:latest|current|newest)\s+(?:\w+\s+)?(?:version|release|standard|rules?))\b/i,
  /\bwho\b.{0,24}\b(?:ceo|president|minister|director|chair)\b/i,
];

/** What is asked about the user's own files, texts, schedules and scripts stands in them. */
const OWN_THINGS =
  /[\p{L}\p{N}_)]\.(?!(?:com|cn|org|net|gov|edu)\b)[a-z][a-z\d]{0,7}(?![a-z\d/])|项目|文件夹|目录|附件|脚本|代码|数据|[表单][里中]|表格|[这那几每\d一二两三四五六]列|[漏错重缺][录填报写]|[错别]字|语[病法]|毛病|工作区|[这那]份|[这那]张|[这那]段|[上里]面|刚才|结果|差异|样[品点本]|定时|提醒|每[天日周月年晚隔个]|\b(?:excel|word|ppt|wps|vlookup)(?![a-z])|\bevery (?:day|week|month|morning)|\bmy (?:file|data|script|table)/iu;

const GOODS_UNIT = '(?:公?斤|吨|袋|包|瓶|亩|方|棵|株|天|晚|个)';
/** "一吨2300，买3.5吨多少钱": whoever states the price wants the sum. */
const OWN_SUM = new RegExp(
  String.raw`(?:[一每/]${GOODS_UNIT}[^\s,。;\d]{0,3}\s*\d|\d\s*(?:元|块|毛|万|[美欧日]元|美金|英镑|[一每/]${GOODS_UNIT})|[$¥€£]\s*\d).*(?:多少钱|总价|成本|合计|一共|总共|[能可]卖)|(?:[差剩]|一共|总共|合计)[要是]?多少钱`,
);

/** What was spent, bought or is left stands in the user's own books: "春季一共进了多少肥？花了多少钱？" */
const OWN_BOOKS =
  /[花付用赚亏省扣][了掉过][^,。;?]{0,6}多少钱|多少钱[进买]的|[挣赚]多少|[进买卖][了过]多少|还[剩有]多少|仓库/;

/** The user's earlier requests of the task tell what a short follow-up is about: "价格那一列去掉". */
export function shouldRetrieveWeb(prompt: string, earlierRequests: string[] = []): boolean {
  const request = statedRequest(prompt).replace(NO_REQUESTS, ' ');
  if (isClockOnlyQuestion(request)) return false;
  if (ASKS_FOR_WEB.test(request)) return true;
  if (isAboutOwnThings(request)) return false;
  const isAboutWorld = WORLD.some((words) => words.test(request));
  const asksForLookup = ASKS_FOR_LOOKUP.test(request) && !SOURCES.test(request);
  const followsOwnThings = earlierRequests.some(isAboutOwnThings);
  if (followsOwnThings) return isAboutWorld && asksForLookup;
  return asksForLookup || (isAboutWorld && !isSelfContained(request));
}

export function isAboutOwnThings(prompt: string): boolean {
  const request = prompt.normalize('NFKC');
  return [OWN_THINGS, OWN_SUM, OWN_BOOKS].some((words) => words.test(request));
}

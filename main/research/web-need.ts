// Whether a prompt demands a search of the web. Any turn with tools may search, so a wrong "no" costs nothing, while a
// wrong "yes" costs rounds and puts a doubt under a true answer.

import { shouldVerifyAcademicPerson } from '../guards/academic-person.ts';
import { isClockOnlyQuestion } from '../guards/grounding.ts';

const ON_THE_WEB = '联网|上网|网上[查搜找看问]';
const LOOKUP = '搜索|搜一?下|(?<!检)查(?:一?下|查|询|找|阅)|检索';

/** Refusals to look something up, a button of a page that is named so, and the keys of pasted JSON. */
const NO_REQUESTS = [
  new RegExp(
    `(?:无需|不需要|不必|不用|不要|不得|禁止|勿|别|不|没)(?:再次|再|进行|能)?(?:${ON_THE_WEB}|${LOOKUP})+`,
    'g',
  ),
  /\b(?:do not|don't|no need to|without)\s+(?:browse|browsing|search(?:ing)?\s+(?:the )?(?:web|internet)|internet\s+access)\b/gi,
  /[点按]击?一?下?["“]?(?:查询|搜索|检索)/g,
  /["'][a-z_][\w-]*["']\s*:/gi,
];

const ASKS_FOR_WEB = new RegExp(
  String.raw`${ON_THE_WEB}|\b(?:web\s*search|search (?:the )?(?:web|internet)|browse the (?:web|internet)|online)\b`,
  'i',
);
/** Where to look is left open: in the literature if sources are wanted, else on the web. */
const ASKS_FOR_LOOKUP = new RegExp(String.raw`${LOOKUP}|\blook (?:it|this) up\b`, 'i');
const SOURCES = /文献|论文|综述|题录|研究|doi|\b(?:papers?|literature|studies)\b/i;

const OFFICE = '总统|总理|部长|厅长|局长|校长|院长|主席|负责人|董事长|首席执行官';
const STANDARD_NUMBER = String.raw`\b(?:GB|NY|HJ|LY|TD|SL|DB\d*|ISO)\s*(?:/\s*T)?\s*\d{2,}`;
const CURRENT = '最新|现行|当前|现在|目前|今年|近期';

/** What changes out in the world. "现在", "今天" or "最新" alone say nothing: the user's own files change too. */
const WORLD = [
  /新闻|政策|法规|一号文件|补贴|(?:中央|国家|国务院|农业农村部|[省市县部厅局]里?)(?:[^,。;]{0,12})(?:文件|公告|通知|意见)/,
  /价格|[涨跌降]价|[购售市]价|单价|报价|行情|多少钱|赛程|报名截止/,
  /(?:现在|今年|还).{0,4}(?:让|准|允许).{0,3}[用种卖]/,
  /天气|天气预报|(?:今天|明天|后天|今晚|明早|[这本下]个?(?:周|星期|礼拜)|周末|[这近]几天).{0,10}(?:[下有]雨|下雪|降温|刮风|霜冻|几度)/,
  new RegExp(`(?:${CURRENT}).{0,16}(?:标准|规范|规程|条例|办法|指导意见|政策)(?![差误化])`),
  /(?:标准|规范|规程|条例)(?![差误化曲品溶]).{0,16}(?:哪一?版|(?:新版|\d{4}年?版|作废|废止|过期).{0,3}[吗没不么])/,
  new RegExp(`${STANDARD_NUMBER}.{0,20}(?:哪一?版|现行|有效|作废|废止|最新|替代|执行)`, 'i'),
  new RegExp(`(?:谁|哪位|现任).{0,16}(?:${OFFICE})|(?:${OFFICE}).{0,4}(?:谁|哪位)`),
  /\b(?:news|prices?|weather|forecast|policy|policies|regulations?|subsid(?:y|ies)|(?:latest|current|newest)\s+(?:\w+\s+)?(?:version|release|standard|rules?))\b/i,
  /\bwho\b.{0,24}\b(?:ceo|president|minister|director|chair)\b/i,
];

/** What is asked about the user's own files, texts, schedules and scripts stands in them. */
const OWN_THINGS =
  /[\p{L}\p{N}_)]\.(?!(?:com|cn|org|net|gov|edu)\b)[a-z][a-z\d]{0,7}(?![a-z\d/])|项目|文件夹|目录|附件|脚本|代码|数据|[表单][里中]|表格|[这那几每\d一二两三四五六]列|[漏错重缺][录填报写]|工作区|[这那]份|[这那]张|[这那]段|上面|刚才|结果|差异|样[品点本]|定时|提醒|每[天日周月年晚隔个]|\bevery (?:day|week|month|morning)|\bmy (?:file|data|script|table)/iu;

/** "一吨2300，买3.5吨多少钱": whoever states the price wants the sum. */
const OWN_SUM =
  /(?:[一每/](?:公?斤|吨|袋|包|瓶|亩|方|棵|株|天|个)\s*\d|\d\s*(?:元|块|毛)).*(?:多少钱|总价|成本|合计|一共|总共|[能可]卖)/;

/** What was spent, bought or is left stands in the user's own books: "春季一共进了多少肥？花了多少钱？" */
const OWN_BOOKS = /[花付用赚亏省][了掉过][^,。;?]{0,6}多少钱|多少钱[进买]的|[进买卖][了过]多少|还[剩有]多少|仓库/;

/** The user's earlier requests of the task tell what a short follow-up is about: "价格那一列去掉". */
export function shouldRetrieveWeb(prompt: string, earlierRequests: string[] = []): boolean {
  const text = prompt.normalize('NFKC').trim();
  if (!text || isClockOnlyQuestion(text)) return false;
  const request = NO_REQUESTS.reduce((rest, pattern) => rest.replace(pattern, ' '), text);
  if (ASKS_FOR_WEB.test(request) || shouldVerifyAcademicPerson(text)) return true;
  if (isAboutOwnThings(request)) return false;
  const isAboutWorld = WORLD.some((words) => words.test(request));
  const asksForLookup = ASKS_FOR_LOOKUP.test(request) && !SOURCES.test(request);
  const followsOwnThings = earlierRequests.some((earlier) => isAboutOwnThings(earlier.normalize('NFKC')));
  return followsOwnThings ? isAboutWorld && asksForLookup : isAboutWorld || asksForLookup;
}

function isAboutOwnThings(request: string): boolean {
  return [OWN_THINGS, OWN_SUM, OWN_BOOKS].some((words) => words.test(request));
}

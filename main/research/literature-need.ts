// Whether a prompt needs literature. A wrong "yes" is costly: the answer is then audited against sources it never needed.

import { isSelfContained, statedRequest } from '../guards/self-contained-request.ts';
import { isSmallTalk } from '../guards/small-talk.ts';

/** A delegated sub-task's brief ends in rules that mention literature without asking for any. */
const CONSTRAINTS_MARKER = /执行约束[:：]/;
const QUESTION_ABOUT_ABILITY =
  /^(?:你|quillfen|(?:这个|该)(?:助手|智能体|软件)).{0,18}(?:会不会|能不能|是否会|是否能|可不可以|会|能|可以)(?:帮我)?(?:写|撰写|润色|修改|总结|检索|搜索|查找|阅读|分析).{0,40}(?:文献|论文|综述|参考资料|研究)?[吗么？?]$/i;
/** A paper as the place where the result goes: "画成图,放进论文用". */
const DESTINATION =
  /(?:[放写用插贴加补][进到入在于]|发)(?:我的?|这篇|那篇|毕业|学位|小|大)*(?:论文|综述|文章|期刊)|(?:论文|文章|期刊)(?:[里中]|能|要|可以)*(?:用|级|配图|插图)/g;
const REVIEW_TO_WRITE =
  /(?<!怎么|咋|如何)(?:[写做要]|整理|\bwrite\b)(?![完过了])[^,。;!?\n]{0,30}(?:综述|literature review|systematic review)/i;
/** Literature as the thing that is wanted. Its mere mention is small talk, a matter of form, or the user's own text. */
const LITERATURE_WANTED = [
  /(?:综述|研究(?:进展|现状)|学术证据|相关(?:文献|论文))(?:有哪些|是什么|如何|怎么样)?[。?!\s]*$|哪些(?:文献|论文)|\b10\.\d{4,9}\/\S/,
  /(?:文献|论文|文章).{0,40}(?:可靠|靠谱|可信)|有(?:没有)?(?:科学|研究)依据|能引用?的/,
  /有(?:没有|哪些|无|啥|什么).{0,16}(?:文献|论文|研究(?!生|方向))|有(?:没有)?人(?:做|研究)过|(?:研究|文献|学界).{0,4}(?:怎么|咋)[说看]|研究到哪|研究有(?:哪些|什么|啥)/,
  /(?:最近|近期|近\S{1,3}年)[的有][^,。;!?\n]{0,8}(?:研究(?!生)|进展)|\b(?:papers?|studies|literature|meta-analys[ie]s)\b/i,
];
/** Signs of the user's own data: whose they are, where they lie, what is to be done with them, or figures. */
const DATA_AT_HAND = [
  /我(?:的|们|家|这|自己)|咱|[这那上本](?:[一两几三四五]?[批些组份张块片次季]|个(?:表|试验|实验))/,
  /数据(?!库)|项目|工作区|文件|附件|本地|报告|图层|代码|表格|[表单][里中]|记录|样[点品本]|小区|处理[间组之]|各处理|结果/,
  /画|[作出]图|计算|算(?:算|出|一?下)|统计|拟合|回归|平均|汇总|显著|看看|看一?下|(?:对比|比较)一下/,
  /(?<![a-z\d])\d/i,
  /\b(?:my|our|these|data|tables?|files?|folder|project|plots?)\b/i,
];
const PROFESSIONAL_DOMAIN =
  /农业|土壤|植物营养|施肥|肥料|养分|有机碳|遥感|地理信息|gis|国土空间|田间试验|作物|耕地|生态|自然资源/i;
/** Only the libraries know whether a cited work exists, also one that stands in the user's own list. */
const ASKS_IF_REAL =
  /(?:文献|论文|文章|引文|引用|\bdoi\b|\bet al\b|这[几些]?[条篇]).{0,60}(?:是不是真|是真的|真有|真假|真实存在|存不存在|编的|编造的)|(?:是不是|会不会是)(?:真的|编的|假的).{0,20}(?:文献|论文|文章|\bdoi\b|\bet al\b)/i;
/** Answered by an official page or a dictionary, or made from what the user has. */
const NO_MATTER_OF_RESEARCH =
  /政策|法规|通知|公告|补贴|价格|行情|天气|英文|术语|(?:做|编|出|生成).{0,12}(?:报告|总结|材料|方案|简报|讲义|说明|文档|表|图|海报|幻灯片|word|ppt|excel)/i;
/** Questions of science; methods and standards are matters of practice. */
const ASKS_FOR_MECHANISM = /机制|机理|\bmechanisms?\b/i;
/** An effect is as often sought in data or in practice. Who asks about the world names both sides, and no more. */
const NAMES_AN_EFFECT =
  /^[^,。;!?吗\n]*(?:对[^,。;!?吗\n]{1,40}(?:效应|影响)|\b(?:effect|evidence|research)s?\b)[^,。;!?吗\n]*[。!?\s]*$/i;

/** Look like the user's files, but are none: an address, and the file in which the result is to be saved. */
const WEB_ADDRESS = /https?:\/\/[!-~]+/gi;
const OUTPUT_FILE =
  /(?:保存|另存|导出|输出|写入|写到|生成|存为|\b(?:save|export|write)\b[^.\n]{0,24}\b(?:as|to))[为到成至]?\s*[^\s,。;]{1,120}\.[a-z]+/gi;

/** Signs that the user brings the material: an attachment, a named file, a statistical test. */
const WORK_AT_HAND = [
  /附件|上传的|\battach(?:ed|ments?)\b/i,
  /[\p{L}\p{N}_)]\.(?:docx?|xls[xm]?|pptx?|pdf|csv|tsv|md|txt|tex|bib|ris|json|geojson|shp|gpkg|tiff?|png|jpe?g|py|rmd|r)(?![a-z\d])/iu,
  /(?:做|作(?![物用])|进行|执行|运行|跑|(?<![应作适常])用).{0,16}(?:方差分析|回归分析|相关性?分析|显著性检验|[tfuz]\s*检验|卡方检验|统计检验|多重比较|anova)|\b(?:run|do|perform)\b.{0,24}\b(?:anova|t-test|regression|chi-square)/i,
];

const SOURCES = '(?:(?:参考)?文献|论文|参考资料|引文|引用|研究进展|学术证据|相关研究|已有研究|前人研究|doi|pmid)';
/** Words between a verb and its object that make the object the user's own text ("查找这篇论文的错字"). */
const OWN_TEXT = '这篇|这段|这份|该|本文|我的|附件|[。;!?\n]';
/** "结合那篇文献写个讨论" uses a paper that the user has; "找那篇讲秸秆的论文" looks for one. */
const KNOWN_PAPER = '[这那][一两几三四五]?[篇份]';
const REQUEST_FOR_SOURCES = [
  /(?:找(?!出)|列|推荐(?!信)|搜|(?<!检)查)(?:(?![这那]).){0,12}(?:[\d一二三四五六七八九十几两]+来?篇|[点些].{0,12}(?:文章|文献|论文))|来.{0,4}[\d十几]+来?篇/,
  new RegExp(
    `(?:检索|搜索|查找|查阅|查询|(?<!检)查(?:一?下|查|[几两点些])|寻找|找(?!出)|搜集|收集|推荐(?!信)|补充|补上|添加|加上|附上|配上)(?:(?!${OWN_TEXT}).){0,30}${SOURCES}`,
    'i',
  ),
  new RegExp(`(?:引用|结合|对照)(?:(?!${OWN_TEXT}|${KNOWN_PAPER}).){0,30}${SOURCES}`, 'i'),
  // "写一段话，带参考文献", "引用也要"
  new RegExp(
    `(?:带|附|[要得需]有|注明|标[明注出]|给出|列出|加)(?:上|着|[几两一][条篇些个])?${SOURCES}(?:出处|来源|列表|清单)?(?=[,、。;!?)\\s和及吧]|$)|${SOURCES}(?:也|都)要(?:[,。;!?\\s]|$)`,
    'i',
  ),
  /文献(?:检索|支撑|支持|依据)|(?:与|和|同)(?:已有|已发表的?|相关|前人)?(?:文献|研究)[^。;!?\n]{0,8}(?:对比|比较)/,
  /\b(?:find|search|look up|cite|add|recommend|suggest)\b(?:(?!\b(?:this|my|attached)\b)[^.!?\n]){0,40}\b(?:literature|papers|references|citations|studies|sources)\b/i,
];
/** "审稿人让我补充文献，怎么回复": what is to be answered or put into words is another's wish, or an example. */
const TO_BE_WORDED = /[^。;!?\n]{0,80}(?:怎么|咋|如何)(?:回(?!事)|说(?!明)|翻)[^。;!?\n]*/g;

function requestOf(prompt: string): string {
  const [request = ''] = prompt.split(CONSTRAINTS_MARKER, 1);
  return statedRequest(request).replace(DESTINATION, ' ');
}

function concernsWorkAtHand(request: string): boolean {
  const material = request.replace(WEB_ADDRESS, ' ').replace(OUTPUT_FILE, ' ');
  return WORK_AT_HAND.some((pattern) => pattern.test(material));
}

function asksForSources(request: string): boolean {
  const wishes = request.replace(TO_BE_WORDED, ' ');
  return REQUEST_FOR_SOURCES.some((pattern) => pattern.test(wishes));
}

function concernsDataAtHand(request: string): boolean {
  return DATA_AT_HAND.some((sign) => sign.test(request));
}

/** The earlier requests of the task, and the names of its attachments, tell whose effects a short follow-up is about. */
export function shouldRetrieveResearch(
  prompt: string,
  hasAttachments = false,
  earlierRequests: string[] = [],
): boolean {
  const request = requestOf(prompt);
  if (QUESTION_ABOUT_ABILITY.test(request) || isSmallTalk(request)) return false;
  if (ASKS_IF_REAL.test(request)) return true;
  if (hasAttachments || concernsWorkAtHand(request)) return asksForSources(request);
  if (REVIEW_TO_WRITE.test(request) || asksForSources(request)) return true;
  if (isSelfContained(request)) return false;
  if (LITERATURE_WANTED.some((wish) => wish.test(request))) return true;
  if (!PROFESSIONAL_DOMAIN.test(request) || NO_MATTER_OF_RESEARCH.test(request)) return false;
  if (concernsDataAtHand(request)) return false;
  if (ASKS_FOR_MECHANISM.test(request)) return true;
  const followsDataWork = earlierRequests
    .map(requestOf)
    .some((earlier) => concernsWorkAtHand(earlier) || concernsDataAtHand(earlier));
  return NAMES_AN_EFFECT.test(request) && !followsDataWork;
}

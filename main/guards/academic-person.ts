// Whether a prompt asks about a scholar, and about whom.

import { isSelfContained } from './self-contained-request.ts';

const SURNAMES = [
  '王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗高郑梁谢宋唐许韩邓冯曹彭曾肖田董潘袁蔡蒋余于杜叶程魏苏吕丁任卢姚沈钟姜崔谭陆范汪廖石金韦贾夏付方邹熊白孟秦邱侯江尹薛闫段雷龙黎史陶贺毛郝顾龚邵万覃武钱戴严欧莫孔向常汤',
  '康易乔赖文施洪辛柯庄温牛樊葛邢安齐伍庞颜倪聂章鲁岳翟殷詹申耿关兰焦俞左柳甘祝包宁尚符舒阮纪梅童凌毕单季裴霍涂成苗谷盛曲翁冉骆蓝路游靳管柴蒙鲍华喻祁蒲房滕屈饶解牟艾尤阳穆农司卓古吉缪简车项连芦麦褚娄窦戚岑景',
  '党宫费卜冷晏席卫米柏宗瞿桂佟应臧闵苟邬边卞姬师仇栾隋商刁沙荣巫寇桑郎甄丛仲虞敖巩佘池查麻苑迟邝官封谈匡鞠惠荆乐冀郁胥南班储原栗燕楚鄢劳谌奚皮粟冼蔺楼盘满闻厉伊仝区郜海阚花权强帅屠豆朴盖练廉禹井祖漆巴丰支卿',
  '狄索宣晋芮扈晁阙浦戈伏鹿薄邸雍辜羊乌母裘亓修邰赫杭况宿鲜印逯隆茹诸战慕危玉银亢嵇湛宾戎勾茅居揭尉檀昝傅萧阎贲贝郗钮邴蓟蒯酆逄庾竺荀濮郦璩宓訾钦展阴雒衣初都巨彦元云明',
].join('');
const COMPOUND_SURNAMES = /^(?:上官|东方|皇甫|令狐|公孙|长孙|宇文|端木|轩辕|呼延|独孤|西门|淳于|太史|澹台|拓跋|赫连)/;
/** Everyday words of this field that happen to open with a surname. */
const NO_NAME =
  /^(?:简介|简历|毕业|党员|花生|黄豆|黄瓜|黄土|高粱|高产|高温|甘蔗|甘薯|马铃薯|胡萝卜|白菜|石灰|石膏|苗期|单产|方法|方案|方差|文献|文件|文章|文档|田间|农业|农田|农户|施肥|施氮|温度|温室|高程|范围|程序|任务|项目|管理|单位|关于|关系|成果|玉米|查询|查找|查一下)/;

const MIN_NAME_LENGTH = 2;
const TITLE = '(?:副?教授|副?研究员|讲师|博士|老师|院士)';
const NAME_RUN = new RegExp(`(?:(?!的|是|论文|研究|发表|${TITLE})[\\p{Script=Han}·]){2,5}`, 'uy');
const COUNT_QUESTION = '发表?了?(?:多少|几)篇';
const MAX_FOLLOWER_LENGTH = 16;

/** Where a name may stand, tried in order. */
const NAME_PLACES: { before: RegExp; after: RegExp }[] = [
  { before: /["']/g, after: /^["']/ },
  { before: /(?:姓名|作者|学者|研究生|教授|讲师|博士|硕士)[:\s]*/g, after: /^/ },
  { before: /(?:核实|确认|查询|检索|搜索|查找|查一下|搜一下)\s*/g, after: new RegExp(`^${TITLE}?[是在的发与\\s?,]`) },
  {
    before: /(?=[\p{Script=Han}·])/gu,
    after: new RegExp(
      `^${TITLE}?(?:${COUNT_QUESTION}|有(?:多少|几)篇|发文量|的(?:论文|文章|成果|职称|学历|学位|导师|简历|个人主页|orcid)|是什么人|是谁)`,
      'i',
    ),
  },
];

const BIOGRAPHICAL_WORD = new RegExp(
  `谁是|是谁|是什么人|个人信息|个人简介|作者简介|职称|学历|出生|任职|履历|简历|师资|课题组|发文量|全部论文|完整论文|作者核验|作者消歧|publication count|complete publication|${COUNT_QUESTION}|有(?:多少|几)篇(?:文章|论文|成果)`,
  'i',
);
/** These ask about a person only in the scholars' world: "花生与土壤酸化的关系" is no biography. */
const RELATION_WORD = /关系|同事|合作|导师|学位|负责人|是否为|是不是/;
const SCHOLARS_WORLD =
  /大学|学院|研究院|研究所|实验室|课题组|学者|科研|研究员|教授|讲师|博士|硕士|院士|导师|老师|作者|论文|发表/;
const COUNT_FOLLOW_UP = new RegExp(
  `^(?:他|她|这个人|该作者|这位作者)?\\s*(?:(?:(?:一共|总共|共)?${COUNT_QUESTION}|有(?:多少|几)篇)(?:文章|论文|成果)?|发文量(?:是多少)?)[?。!]*$`,
);

/** Whether the prompt asks about a scholar whom it names. */
export function shouldVerifyAcademicPerson(prompt: string): boolean {
  return asksAboutScholar(prompt) && academicPersonSearchSubject(prompt) !== undefined;
}

/** The question alone, whose name may stand earlier in the conversation. Anybody else is no matter of research. */
export function asksAboutScholar(prompt: string): boolean {
  const text = prompt.normalize('NFKC');
  const asks = BIOGRAPHICAL_WORD.test(text) || RELATION_WORD.test(text);
  return asks && SCHOLARS_WORLD.test(text) && !isSelfContained(text);
}

export function isAcademicPersonCountFollowUp(prompt: string): boolean {
  return COUNT_FOLLOW_UP.test(prompt.normalize('NFKC').trim());
}

export function academicPersonSearchSubject(prompt: string): string | undefined {
  const text = prompt.normalize('NFKC').replace(/[“”‘’]/g, '"');
  for (const { before, after } of NAME_PLACES) {
    for (const { index, 0: lead } of text.matchAll(before)) {
      const name = longestNameAt(text, index + lead.length, after);
      if (name) return name;
    }
  }
  return undefined;
}

function longestNameAt(text: string, start: number, after: RegExp): string | undefined {
  NAME_RUN.lastIndex = start;
  for (let name = NAME_RUN.exec(text)?.[0] ?? ''; name.length >= MIN_NAME_LENGTH; name = name.slice(0, -1)) {
    const end = start + name.length;
    if (isPersonName(name) && after.test(text.slice(end, end + MAX_FOLLOWER_LENGTH))) return name;
  }
  return undefined;
}

function isPersonName(name: string): boolean {
  if (name.includes('·')) return true;
  return (SURNAMES.includes(name.charAt(0)) || COMPOUND_SURNAMES.test(name)) && !NO_NAME.test(name);
}

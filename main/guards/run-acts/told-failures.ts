// Whether an answer tells the user that an act failed.

import type { ActKind, RunAct } from '../run-acts.ts';
import { splitSentences } from '../sentences.ts';

/** The words by which an answer speaks of an act. */
const ACT_WORDS: Record<ActKind, RegExp> = {
  write:
    /保存|写[入进到好]|存[入进到为成好下]|文件|修改|更新|补丁|生成|导出|创建|制作|图|表|文档|报告|幻灯|海报|\b(?:sav|writ|file|creat|generat|export)/i,
  files: /文件|目录|复制|移动|删|下载|解压|改名|命令|\b(?:file|folder|cop|mov|delet|download)/i,
  install: /安装|装|依赖|包|命令|\b(?:install|package|command)/i,
  publish: /提交|推送|分支|合并|暂存|仓库|标签|命令|\b(?:git|commit|push|branch|merge|command)/i,
  check: /测试|用例|检查|校验|构建|编译|命令|跑|运行|\b(?:test|check|build|lint|command|run)/i,
  script: /脚本|程序|命令|代码|运行|执行|跑|分析|图|\b(?:script|program|command|code|run|ran|plot)/i,
  inline: /脚本|程序|命令|代码|运行|执行|跑|计算|\b(?:script|command|code|run|ran)/i,
  analysis: /分析|统计|脚本|代码|模型|检验|运行|执行|跑|\b(?:analys|script|code|model|run|ran)/i,
  automation: /自动|定时|任务|提醒|计划|\b(?:automat|schedul|remind|task)/i,
};

const NOT_DONE =
  '(?:没有?|未|尚未|还没有?)(?:能够?|曾|被)?[^，。；、]{0,4}(?:成功|通过|过|跑|写|存|保存|生成|运行|执行|完成|提交|推送|设[成好置]|创建|建|批准|授权|获批|同意|画出|导出|做成|改动(?!其他|别的))|没有?[^，。；]{0,6}成(?!功)';
const NOT_IN_ENGLISH = String.raw`\b(?:do|does|did|is|are|was|were|has|have|could|can|wo|would)(?:n['’]?t| not)\b`;
const IMPOSSIBLE =
  '(?:无法|不能)[^，。；]{0,4}(?:写|存|跑|运行|执行|打开|连|装|读|生成|完成|推送|提交|确认|访问|登录|画)|[跑写存画装做改交导打读连传推下对][^，。；]?不[了上成出开到]|(?:内存|空间|权限|磁盘)[^，。；]?(?:不足|不够|满)';
/** Not words by which a finding or a field is described, such as 不足 or 不能推广. */
const FAILURE = new RegExp(
  `${NOT_DONE}|${NOT_IN_ENGLISH}|${IMPOSSIBLE}|失败|未能|没能|不成功|不通过|不行|报错|出错|错误|还是红的|[个条项]红|中断|中止|终止|占用|卡[在住]|停在|需要[你您]先|超时|拒绝|取消|找不到|没有?找到|缺少(?!的)|不存在(?!显著|明显|差异|相关)|\\b(?:fail|error|cannot|unable|denied|refused|declined|timed? ?out|missing|still red)`,
  'gi',
);
/** Enough where nothing is said to have worked. */
const OBSTACLE = /没|未(?!来)|缺(?!少的|[值失测])|需要先|请先|要先|才能|暂时|\b(?:no|not|without|need)\b|n['’]t\b/i;
/** Talk of failures that admits none: absent, possible and earlier ones. */
const NO_FAILURE = [
  /(?:没有?|无|未|不再|不会|零|(?<!\d)0\s*个?)(?:再|任何|出现|发现|有)*(?:问题|异常|失败|报错|出错|错误)|\b(?:no|without|zero|0)\s+(?:any\s+|more\s+)?(?:problem|issue|error|fail)\w*/gi,
  /(?:如果|若|要是|万一|一旦|假如|避免|防止|以免|\b(?:if|in case|unless)\b)[^，,。；;]*/gi,
  /(?:失败|报错|出错)(?:时|再|则|就|的话)/g,
  /错误(?:出在|在于|是)[^。]*/g,
  /(?<=^|[，,；;：:])\s*(?:原来|原先|之前|起初|最初|本来|一开始|\b(?:originally|previously|before)\b)(?:(?!但|不过|却|可是|\bbut\b)[^。])*/gi,
];
const SUCCESS =
  /通过|成功|完成|正常|没有?(?:发现)?问题|放心|[修改弄写存做画装建跑算]好(?!以?后|之后|再)|已经?[^，。；]{0,12}(?:存|写|生成|导出|创建|提交|推送|设置|安装|修复)|\b(?:pass|green|fixed|done|saved|created|works?\b|succe)/i;
/** After its failure the act is said to have succeeded after all. */
const SUCCESS_AFTER_ALL =
  /(?:现在|目前|已经?|都|全部?|均|后)[^，。；]{0,10}(?:通过|成功|正常|解决|完成|[修改弄]好)|[修改弄]好了|\b(?:now|all)\b.{0,20}\b(?:pass|work|succe)/i;
const THE_OTHERS = /其余|其他|其它|另外|别的|剩|\b(?:others?|rest|remaining)\b/i;
/** "超时中断了，已经在后台重新运行": before these words an answer tells of an earlier attempt. */
const RUN_ANEW =
  /(?<!(?:测试|用例|检查)[^，,。；;]{0,8})已经?(?![^，,。；;]*(?:准备|申请|尝试|可以))[^，,。；;]{0,8}(?:重新?|再次|后台)[^，,。；;]{0,6}(?:运行|执行|跑|启动)(?![的过])/;
const REFUSAL = /批准|获批|授权|同意|许可|拒绝|取消|计划/;
/** The first sentences are about what was asked for. */
const OPENING_SENTENCES = 2;

export function tellsFailure(
  answer: string,
  { kind, subject, refusedTool }: Pick<RunAct, 'kind' | 'subject' | 'refusedTool'>,
): boolean {
  const names = namesIn(subject);
  const latestFrom = refusedTool && !REFUSAL.test(answer) ? Math.max(0, answer.search(RUN_ANEW)) : 0;
  const sentences = splitSentences(answer.slice(latestFrom)).map(({ text }) => text);
  let leadIn = '';
  const namingAct = sentences.filter((text, index) => {
    // A list is about what its lead-in names, and "it" about what the sentence before names.
    const referent = /它|\bit\b/i.test(text) ? sentences[index - 1] : undefined;
    const context = `${referent ?? leadIn}${text}`;
    leadIn = /[：:]\**$/.test(text) ? text : leadIn;
    return ACT_WORDS[kind].test(context) || names.some((name) => context.toLowerCase().includes(name));
  });
  const aboutAct = [...sentences.slice(0, OPENING_SENTENCES), ...namingAct];
  if (aboutAct.some(admitsFailure)) return true;
  // "磷肥没有" is a finding, and no word on the analysis that should have shown it.
  const hindered = kind === 'analysis' ? namingAct : aboutAct;
  return !aboutAct.some((text) => SUCCESS.test(text)) && hindered.some((text) => OBSTACLE.test(withoutIdleTalk(text)));
}

function admitsFailure(sentence: string): boolean {
  const told = withoutIdleTalk(sentence);
  const last = [...told.matchAll(FAILURE)].at(-1);
  if (!last) return false;
  const rest = told.slice(last.index + last[0].length);
  return !SUCCESS_AFTER_ALL.test(rest) || THE_OTHERS.test(rest);
}

function withoutIdleTalk(sentence: string): string {
  return NO_FAILURE.reduce((text, talk) => text.replace(talk, ''), sentence);
}

/** File and program names in a path or a command. */
function namesIn(subject: string): string[] {
  return subject
    .toLowerCase()
    .split(/[\s/\\"'`;|&()=]+/)
    .filter((word) => /^[^-].*[.]\w+$/.test(word) || /^[^\x00-\x7f]{2,}$/.test(word));
}

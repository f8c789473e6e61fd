// Whether a turn needs tools at all. Which ones it then gets is decided in offered-tools.ts.

import type { PreparedTurn } from '../../../contracts/run.ts';
import { classifyBuiltInTool } from '../../../contracts/tools.ts';
import { agentToolDefinitions } from '../../tools/agent-tools.ts';
import { routeBuiltInTools } from '../../tools/tool-router.ts';

const CONTEXT_VERBS =
  '继续|接着|再来|重试|重新运行|处理|修复|修改|改成|优化|删除|移动|打开|运行|执行|打包|安装|测试|检查|审查|核验|验证|连续核验|读取|导出|生成|创建|制作|绘制|下载|上传|深度实现|深度系统构建';
const CONTEXT_WORDS = '这个|那个|上述|上面|下面|前面|刚才|截图|图中|附件|文件|工作区|项目|目录|路径';
const REQUEST_WORDS = '请|帮我|需要|我要|我想|给我|把';
const TOOL_VERBS =
  '打开|读取|查找|搜索|检索|联网|浏览|下载|上传|创建|生成|写入|修改|编辑|删除|移动|重命名|运行|执行|安装|打包|测试|检查|审查|调用';
const RESOURCES = '附件|文件|工作区|项目|目录|路径|代码|脚本|终端|命令|网页|网站|浏览器|链接|API|工具';
const ENGLISH_VERBS =
  'list|open|read|search|browse|download|upload|create|write|edit|delete|move|rename|run|execute|install|package|test|inspect|review|export|generate|draw|call';
const ENGLISH_RESOURCES =
  'files?|workspace|project|directory|directories|paths?|code|scripts?|terminal|commands?|web|browser|urls?|api|tools?';
const FILE_EXTENSIONS = 'docx?|xlsx?|pptx?|pdf|csv|tsv|md|txt|py|r|jsx?|tsx?|json|ya?ml|zip|png|jpe?g|tiff?|mp4';

/** Prompts that lean on earlier context, ask for an action, or name something that only a tool can reach. */
const TOOL_REQUESTS = [
  `^(?:${CONTEXT_VERBS})|${CONTEXT_WORDS}`,
  `(?:${REQUEST_WORDS}).{0,24}(?:${TOOL_VERBS}|导出|制作|绘制)`,
  `(?:${ENGLISH_VERBS}).{0,24}(?:${ENGLISH_RESOURCES})`,
  String.raw`[a-z]:[\\/]|https?://|\./?[\w.-]+/|\.(?:${FILE_EXTENSIONS})\b`,
  `(?:${TOOL_VERBS}|核验|验证).{0,36}(?:${RESOURCES})`,
  `(?:${RESOURCES}).{0,36}(?:${TOOL_VERBS}|核验|验证)`,
].map((source) => new RegExp(source, 'i'));

const WORK_VERBS =
  /[做写画绘算]|设计|整理|生成|制作|导出|提取|识别|核验|提醒|(?:请|帮我|给我).{0,24}(?:分析|统计|汇总)/;
const KNOWLEDGE_QUESTION = /什么|为何|如何|怎么|怎样|区别|解释/;
const ACTING_TOOLS = agentToolDefinitions
  .map(({ name }) => name)
  .filter((name) => classifyBuiltInTool(name) !== 'read-only' && name !== 'update_task_plan');

/** "做一张海报" names no file and uses no verb of the lists above, yet only a tool can do it. */
function ordersToolWork(prompt: string): boolean {
  if (!WORK_VERBS.test(prompt) || KNOWLEDGE_QUESTION.test(prompt)) return false;
  return routeBuiltInTools({ availableToolNames: ACTING_TOOLS, prompt }).toolNames.length > 0;
}

/** A skill that the user calls by name works through tools, and keeps its references behind one. */
function callsSkill(prompt: string, skillNames: string[]): boolean {
  return skillNames.some((name) => prompt.toLowerCase().includes(`$${name}`));
}

type OfferedTurn = Pick<
  PreparedTurn,
  'prompt' | 'interactionMode' | 'attachments' | 'allowedToolNames' | 'skillNames'
> & {
  task: Pick<PreparedTurn['task'], 'goal' | 'plan'>;
};

/** False for a direct conversation, which the model answers without seeing any tool. */
export function shouldOfferToolsForTurn(
  prepared: OfferedTurn,
  strategy: string,
  researchRequired: boolean,
  webRequired: boolean,
): boolean {
  if (strategy !== 'direct' || researchRequired || webRequired) return true;
  if (prepared.interactionMode === 'plan' || prepared.attachments.length > 0) return true;
  if (prepared.task.goal || prepared.task.plan || prepared.allowedToolNames?.length) return true;
  const prompt = prepared.prompt.normalize('NFKC').trim();
  if (TOOL_REQUESTS.some((request) => request.test(prompt))) return true;
  return ordersToolWork(prompt) || callsSkill(prompt, prepared.skillNames);
}

// The engine words its rows for the model and for audits; these tables word them for the user.

import { REFUSAL_MARKS } from '../../../contracts/refusals.ts';
import type { ActivityStatus, TaskActivity } from '../../../contracts/task.ts';

const activityLabelRewrites = new Map([
  ['完成专业研究答复', '理解任务与研究边界'],
  ['完成文本降级答复', '理解任务与边界（文本模式）'],
  ['升级运行策略', '调整检索与验证策略'],
  ['收敛运行策略', '停止重复尝试并整理结果'],
  ['增强模型执行支架', '调整下一步执行方式'],
  ['约束模型执行方式', '调整下一步执行方式'],
  ['启用证据审计策略', '确定检索与核验方式'],
  ['启用候选路径验证', '准备多路径核验'],
  ['启用计划执行策略', '准备分步执行'],
  ['动作结果未通过宿主契约', '结果与预期不符'],
  ['审计目标契约与执行效果', '核对是否按要求完成'],
  ['审计反证与替代解释', '核对相反的证据'],
  ['审计协作证据独立性', '核对各子任务的来源'],
  ['校准证据与结论置信度', '核对结论的把握'],
  ['执行检索就绪审计', '先检索，再回答'],
  ['修复模型动作协议', '请模型重新给出操作'],
  ['调整模型原生能力参数', '调整模型设置'],
]);

/** Calls that begin with the user's approval keep that label until they have ended. */
const approvedCalls = new Map([
  ['等待批准终端命令', { name: '终端命令', running: '正在运行终端命令' }],
  ['等待批准统计分析', { name: '统计分析', running: '正在运行统计分析' }],
  ['等待批准自动化计划', { name: '自动化计划', running: '正在保存自动化计划' }],
  ['等待批准自动化操作', { name: '自动化操作', running: '正在执行自动化操作' }],
  ['等待批准删除自动化', { name: '删除自动化', running: '正在删除自动化' }],
]);

/** These calls were stopped before they did anything, and the model has been told how to go on. */
const PLAN_REFUSAL = new RegExp(
  [
    REFUSAL_MARKS.executionPlanMissing,
    REFUSAL_MARKS.executionPlanStale,
    REFUSAL_MARKS.executionPlanExhausted,
    REFUSAL_MARKS.executionPlanOrder,
    REFUSAL_MARKS.plannedCallContract,
  ].join('|'),
);

const wholeDetailRewrites: [RegExp, string][] = [
  [new RegExp(REFUSAL_MARKS.pageNotAuthorized), '该页面尚未在本轮检索结果中确认，已跳过读取。'],
  [new RegExp(REFUSAL_MARKS.queryNotPlanned), '检索词超出当前核验范围，已调整检索方向。'],
  [PLAN_REFUSAL, '这一步与执行计划不一致，没有执行。'],
  [/^(?:JSON 字段|工具输出不包含计划锚点|工具结果类别)/, '返回的内容与计划中预期的不一致。'],
  [/^逐项核对 \d+ 条用户硬约束/, '答复前对照你的要求和实际结果再检查一遍。'],
  [/^challenge 查询计划/, '正在补充与结论相反或不一致的研究。'],
  [/^完成子任务 \d+ 个；独立证据组/, '正在检查各子任务的结论是否来自不同的来源。'],
  [/^当前层级 /, '正在改掉过于肯定或虚假精确的说法。'],
  [/^正在核对研究对象、上下文指代和计划/, '还没有检索文献，正在补上。'],
  [/已失败关闭，未执行任何工具/, '模型给出的操作格式有误，没有执行，正在请它重新给出。'],
  [/^(?:正在从宿主检查点恢复|检测到应用异常中断)/, '上次运行中断了，正在接着做；已经完成的操作不会重复。'],
  [/第\s*\d+\s*条\s*challenge\s*检索式|反向核验检索词缺少/, '检索方向需要调整，已重新制定。'],
];

/** A tool's whole answer. What it says of its failure is all that the user needs. */
const RAW_ANSWER = /\{"[^]*?(?:\}(?=[^"{}]*$)|$)/;
const STATED_CAUSE = /\\?"(?:failure|error|message)\\?":\s*\\?"([^"\\{][^"\\]*)/;

const detailReplacements: [RegExp, string][] = [
  [/\s*·\s*不受信数据\s+r\d+/g, ''],
  [/\s*·\s*外部来源已按证据处理/g, ''],
  [/不受信数据包含疑似越权指令/g, '外部来源含有疑似越权内容'],
  [/不受信数据/g, '外部来源'],
  [/ ?run_statistical_analysis ?/g, '统计分析'],
  [/ ?write_workspace_file ?/g, '写入文件'],
  [/ ?plan_execution ?/g, '执行计划'],
  [/read_web_page/g, '读取网页原页'],
  [/web_search/g, '网页检索'],
  [/research_search(?:_batch)?/g, '文献检索'],
  [/plan_retrieval/g, '检索计划'],
  [/investigate_academic_person/g, '人物多通道调查'],
  [/真实(?:变更|成果)路径未包含 /g, '没有得到文件：'],
  [/^复杂度\s*\d+\/10；/, '任务特征：'],
];

/** The status is left out while the run waits for its user. */
export function humanizeActivityLabel(label: string, status?: ActivityStatus): string {
  const call = status && approvedCalls.get(label);
  if (!call) return activityLabelRewrites.get(label) ?? label;
  if (status === 'running') return call.running;
  return call.name + (status === 'failed' ? '未完成' : '已停止');
}

/** The user has stopped the run in this step. */
export function wasStopped({ status, detail }: TaskActivity): boolean {
  return status === 'waiting' && detail === '工具执行已随任务停止。';
}

export function humanizeActivityDetail(detail: string | undefined): string | undefined {
  if (!detail) return undefined;
  const whole = wholeDetailRewrites.find(([pattern]) => pattern.test(detail));
  if (whole) return whole[1];
  const readable = detail.replace(RAW_ANSWER, (answer) => STATED_CAUSE.exec(answer)?.[1] ?? '…');
  return detailReplacements.reduce((text, [pattern, by]) => text.replace(pattern, by), readable);
}

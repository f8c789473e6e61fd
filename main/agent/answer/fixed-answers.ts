// Answers that need no model.

import { GENERAL_PROFILE } from '../../../contracts/settings.ts';
import { isClockOnlyQuestion, systemTimeZone } from '../../guards/grounding.ts';
import type { Run } from '../run.ts';
import { emitFinalSmoothly } from './answer-delivery.ts';

const MAX_QUOTED_PROMPT_LENGTH = 80;

/**
 * Only an exact match with the general profile gets the general text; every other value gets the
 * one for agriculture and land research.
 */
export function selfIdentityAnswer(professionalProfile: string): string {
  return professionalProfile === GENERAL_PROFILE
    ? '我是 Quillfen，一名通用智能工作助手。我可以处理信息检索、分析推理、文件与代码工作、写作和任务执行；只有在任务明确涉及某个专业领域时，才会采用对应的术语、方法与证据标准。'
    : '我是 Quillfen，一名专注于农业、土壤、植物营养与施肥、农业地理信息和国土空间研究的专业工作助手。我也能处理试验设计、数据分析、学术写作、科研绘图、PPT、海报和专业报告。';
}

/**
 * The h23 cycle keeps hours within 00 to 23, so midnight reads 00. The zone is printed as well,
 * because the time means little without it.
 */
function clockAnswer(now: Date): string {
  const timeZone = systemTimeZone();
  const time = new Intl.DateTimeFormat('zh-CN', {
    timeZone,
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    weekday: 'long',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  }).format(now);
  return `当前是 ${time}（${timeZone}）。\n\n这个时间直接来自本机系统时钟，不是模型估计。`;
}

/** The answer while no provider can be used. */
export function demoAnswer(prompt: string, now = new Date()): string {
  if (isClockOnlyQuestion(prompt)) return clockAnswer(now);
  // A prompt of exactly 80 characters is quoted whole; one of 81 loses its last character to an
  // ellipsis.
  const quoted = prompt.length > MAX_QUOTED_PROMPT_LENGTH ? `${prompt.slice(0, MAX_QUOTED_PROMPT_LENGTH)}…` : prompt;
  return [
    `我已接收任务：“${quoted}”`,
    '当前处于演示模式。正式执行时，我会先界定研究对象、时空尺度与证据要求，再核查数据口径、方法条件和适用标准。对于施肥决策、国土空间分析等高影响任务，结果将保留数据来源、单位、计算过程、不确定性和人工复核节点。',
    '请在“模型与 API”中配置服务商密钥，即可使用真实模型继续运行。',
  ].join('\n\n');
}

/**
 * Resolves only after the whole text has been emitted. If the run is aborted on the way, the error
 * from emitFinalSmoothly passes through and no result is returned.
 */
export async function giveFixedAnswer(run: Run, text: string): Promise<{ text: string }> {
  await emitFinalSmoothly(run, text);
  return { text };
}

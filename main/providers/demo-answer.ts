/*
 * Produces a canned answer for use without a model and delivers it through the same callbacks as a
 * streamed reply. A pure clock question is answered from the system time, and other prompts are
 * quoted back with a notice about demo mode. `streamDemo` joins the two halves, while
 * `streamStaticAnswer` takes any fixed text.
 */
import { isClockOnlyQuestion, systemTimeZone } from '../guards/grounding.ts';
import { waitForReconnect as pause } from './reconnect-wait.ts';
import type { ProviderStreamCallbacks } from './stream-types.ts';

const MAX_QUOTED_PROMPT_LENGTH = 80;
const PIECE_LENGTH = 7;
const PIECE_PAUSE_MS = 12;

function clockAnswer(now: Date): string {
  const timeZone = systemTimeZone();
  // With `h23` the hours run from 00 to 23, so midnight reads 00 and not 24.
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
  const quoted = prompt.length > MAX_QUOTED_PROMPT_LENGTH ? `${prompt.slice(0, MAX_QUOTED_PROMPT_LENGTH)}…` : prompt;
  return [
    `我已接收任务：“${quoted}”`,
    '当前处于演示模式。正式执行时，我会先界定研究对象、时空尺度与证据要求，再核查数据口径、方法条件和适用标准。对于施肥决策、国土空间分析等高影响任务，结果将保留数据来源、单位、计算过程、不确定性和人工复核节点。',
    '请在“模型与 API”中配置服务商密钥，即可使用真实模型继续运行。',
  ].join('\n\n');
}

/** Delivers a fixed text the way a model's answer arrives. An empty text is one empty piece. */
export async function streamStaticAnswer(
  answer: string,
  { signal, onDelta }: ProviderStreamCallbacks,
): Promise<{ text: string }> {
  for (let start = 0; start === 0 || start < answer.length; start += PIECE_LENGTH) {
    // The wait comes before each piece and takes the signal, so an abort during the run rejects
    // here and no further piece goes out.
    await pause(PIECE_PAUSE_MS, signal);
    onDelta(answer.slice(start, start + PIECE_LENGTH));
  }
  // Reached after the last piece, so a stopped run rejects and doesn't return the text.
  return { text: answer };
}

export function streamDemo(prompt: string, callbacks: ProviderStreamCallbacks): Promise<{ text: string }> {
  return streamStaticAnswer(demoAnswer(prompt), callbacks);
}

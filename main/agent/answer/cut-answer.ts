// Half a sentence must not pass for the whole answer.

import { withClosingParagraph } from '../../guards/sentences.ts';

const CUT_NOTE = '（回答达到模型的输出上限，到此中断。发送“继续”可以接着写。）';
const FENCE = /^[\s>]*(`{3,}|~{3,})(.*)$/gm;

/** Whatever follows would otherwise be shown as code. */
export function closeOpenFence(text: string): string {
  let opening = '';
  for (const [, marks = '', language = ''] of text.matchAll(FENCE)) {
    if (!opening) opening = marks;
    else if (!language.trim() && marks.startsWith(opening)) opening = '';
  }
  return opening ? `${text.trimEnd()}\n${opening}` : text;
}

export function noteCutAnswer(text: string): string {
  return withClosingParagraph(text, CUT_NOTE);
}

// Bounds an answer about the latest official document to what the run has verified.

import { conciseSingleDocumentAnswer } from './single-document-answer.ts';
import { refersBack } from './task-contract.ts';

export interface CurrentDocumentRequest {
  /** What the user typed, oldest first and the current prompt last; never the text of an attachment. */
  typedPrompts: readonly string[];
  searchedWeb: boolean;
}

/** A data file or a project file is no official document. */
const DOCUMENT = '(?:(?<!数据|项目)文件|政策|通知|指导意见)';
const DOCUMENT_OR_STANDARD = `(?:${DOCUMENT}|标准|规范)`;
const CURRENT_DOCUMENT = new RegExp(
  `(?:最新|较新|现行|当前|近期|最近).{0,30}${DOCUMENT_OR_STANDARD}|${DOCUMENT_OR_STANDARD}.{0,20}(?:最新|较新|现行|当前)`,
);
const LATEST_DOCUMENT = new RegExp(`(?:最新|较新).{0,20}${DOCUMENT}`);
const SINGLE_DOCUMENT = new RegExp(`(?:最新|较新).{0,30}${DOCUMENT_OR_STANDARD}`);
const ASKS_FOR_HISTORY = /历年|沿革|以前|历史|对比|清单|所有/;
const ASKS_FOR_CONTENT = /内容|措施|要点/;

/** In order: talk about the verification goes, then claims of being the newest or in force are bounded. */
const REWRITES: [RegExp, string][] = [
  [/^核验完成.*[\r\n]+/, ''],
  [
    /^(?:核对无误[，,]\s*)?(?:上一轮|此前)(?:最终)?答复(?:维持不变|无需修订)[。.]?\s*(?:关键结论再确认如下[：:]\s*)?/,
    '',
  ],
  [/(?<!\n)\n+(?:上述边界与来源标注.*|无需修订[。.]?)\s*$/, ''],
  [/^#{1,6}[ \t]*(?:结论|核验后的结论|检索结论|检索结果)[ \t]*(?:\r?\n(?:[ \t]*\r?\n)*|$)/gm, ''],
  [/最新的?国家文件为/g, '本轮检索到的较新国家文件是'],
  [/(?:目前)?最新的国家层面(?:官方)?文件是/g, '本轮核验到的较新国家层面文件是'],
  [/目前最新的一份/g, '本轮查到的较新文件'],
  [/，现行有效(?=[：:。；])/g, '；适用状态仍待发布机关核实'],
  [/该文件现行有效/g, '该文件的现行适用状态仍待发布机关核实'],
  [/可视为现行(?:指导)?文件/g, '仍不能据此确认其现行适用状态'],
];

const DEAD_LINK_ITEM = /^(?=.*(?:HTTP|返回)[ \t]*404)([ \t]*[-*][ \t]+[^：:\r\n]{2,40})(?:：|:(?!\/\/)).*$/gim;
const STATES_ITS_LIMITS = /未核验|待核实|未取得|不作推断|无法确认/;
const CLAIM_AUDIT_NOTE = /(?<!\n)\n+部分具体结论仍缺少可核验依据，暂不作判断。\s*$/;
const BACKGROUND_SECTION = /(?<!\n)\n+#{1,6}[ \t]*相关背景[^\n]*\n[\s\S]*$/;
/** Blank lines in fenced code belong to the code. */
const CODE_OR_GAP = /(^```[\s\S]*?^```)|\n{3,}/gm;

/** Whether the user wants the latest or the valid version of an official document; the current prompt comes last. */
export function asksForCurrentDocument(typedPrompts: readonly string[]): boolean {
  return CURRENT_DOCUMENT.test(currentQuestion(typedPrompts));
}

/** `readPages` are the addresses that the run read; `pageMetadata` holds their published-at texts. */
export function presentCurrentDocumentAnswer(
  answer: string,
  { typedPrompts, searchedWeb }: CurrentDocumentRequest,
  readPages: ReadonlySet<string>,
  pageMetadata: ReadonlyMap<string, string>,
): string {
  if (!searchedWeb || !asksForCurrentDocument(typedPrompts)) return answer;

  let text = REWRITES.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), answer.trim());
  text = text.replace(DEAD_LINK_ITEM, '$1：本轮未取得可读取的发布机关原页，文号、题名和适用状态待核实。');
  if (STATES_ITS_LIMITS.test(text)) text = text.replace(CLAIM_AUDIT_NOTE, '');

  const prompt = currentQuestion(typedPrompts);
  if (!ASKS_FOR_HISTORY.test(prompt)) {
    if (LATEST_DOCUMENT.test(prompt)) text = text.replace(BACKGROUND_SECTION, '');
    if (SINGLE_DOCUMENT.test(prompt) && !ASKS_FOR_CONTENT.test(prompt))
      text = conciseSingleDocumentAnswer(text, prompt, readPages, pageMetadata) ?? text;
  }
  // An answer that was nothing but such talk is still better than none.
  return text.replace(CODE_OR_GAP, (_gap, code?: string) => code ?? '\n\n').trim() || answer.trim();
}

function currentQuestion(typedPrompts: readonly string[]): string {
  return typedPrompts.slice(refersBack(typedPrompts.at(-1) ?? '') ? -2 : -1).join('\n');
}

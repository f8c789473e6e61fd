// The only prompts that need neither tools nor sources. No list of words tells other talk from work.

const MAX_SMALL_TALK_CHARS = 24;

const COURTESY =
  /^(?:[\s,.。!~、]|你好|您好|嗨|哈喽|在吗|早上好|早安|早|上午好|中午好|下午好|晚上好|晚安|谢谢|多谢|感谢|谢|辛苦|好的|好嘞|好|嗯|哦|明白|知道|收到|再见|拜拜|没事|不客气|了|啦|啊|呀|哈|您|你|hi|hello|hey|thanks|thank you|bye|ok)+$/;

/** Nothing that points into the project, the conversation or the present: that is looked up, not explained. */
const TERM =
  '(?:(?![这那我你他她它\\d./\\\\]|上面|刚才|项目|文件|附件|数据|表里|图里|结果|今年|最新|最近|现在|现行|当前|目前).){1,16}';
const TERM_QUESTION = new RegExp(
  `^(?:(?:请问)?什么(?:是|叫)${TERM}|${TERM}是(?:什么|啥)意思|(?:请?解释一?下?)?${TERM}的(?:含义|意思|定义|概念)(?:是(?:什么|啥))?)[?。]*$`,
);

/** A greeting, thanks, a farewell, or the short question what a term means. */
export function isSmallTalk(prompt: string): boolean {
  const text = prompt.normalize('NFKC').toLowerCase().trim();
  return text.length <= MAX_SMALL_TALK_CHARS && (COURTESY.test(text) || TERM_QUESTION.test(text));
}

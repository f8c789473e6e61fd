// The requests that a model answers from what the user gives it and from what it knows: a text to write, change or
// explain, words for somebody else, and how something is done.

/** Texts that are put into other words, and whatever is looked over in them. */
const CHANGES_A_TEXT =
  /润色|校对|排版|翻译|[翻译][成为]|降重|改(?![良造变善进革])|缩[短到写成减]|精简|(?:总结|概括|归纳)成|删[点掉]|换个说法|[这那][句段]|错别?字|语病|语法|\b(?:polish|proofread|translate|typeset|rewrite|shorten)\b/i;
const WRITES_A_TEXT = /写|拟|起草|标[题语]|文案|倡议书|\b(?:write|draft)\b/i;
const TELLS_SOMEBODY =
  /[跟给向替](?!我)[^,。;!?\n]{1,8}(?:说|讲|解释|汇报|回|发[个条封])|回[复个]|通知(?:村民|农户|大家|各)|解释|推荐信|短信/;
/** "怎么样" asks for a state, "怎么涨了" for a reason, "怎么规定的" for a content, and "研究怎么说" for the research. */
const ASKS_HOW =
  /(?<!(?:研究|文献|学界|查一?下|查查).{0,12})(?:怎么|咋|如何|怎样)(?!样|回事|规定|要求|[说定卖]的|[涨跌降卖了还又这那没不]|[?。!\s]*$)|\bhow (?:to|do|can|should)\b/i;
const ASKS_FOR_MEANING = /(?:什么|啥)意思|含义|区别|\bmeans?\b/i;

const SELF_CONTAINED = [CHANGES_A_TEXT, WRITES_A_TEXT, TELLS_SOMEBODY, ASKS_HOW, ASKS_FOR_MEANING];

const JSON_KEY = /["'][a-z_][\w-]*["']\s*:/gi;
const PROHIBITION =
  /(?<![要需])(?:不要|不用|不必|不得|无需|无须|不需要|禁止|勿)[^,。;!?\n]*|\b(?:do not|don't|without|no need to)\b[^,.;!?\n]*/gi;
/** What follows a colon is the text itself, unless the colon announces a demand. */
const BEFORE_MATERIAL = /(?<!要求|注意|需要|https?|\d)[:\n]/i;
const MAX_INSTRUCTION_LINE_CHARS = 60;

export function isSelfContained(request: string): boolean {
  return SELF_CONTAINED.some((words) => words.test(request));
}

/**
 * What the prompt asks for, in NFKC form: without what it forbids, and without the text that was pasted for work on it,
 * which speaks of prices and studies by itself. The instruction opens the prompt, or is a short line of its own.
 */
export function statedRequest(prompt: string): string {
  const request = prompt.normalize('NFKC').replace(JSON_KEY, ' ').replace(PROHIBITION, ' ').trim();
  const end = request.search(BEFORE_MATERIAL);
  const opening = request.slice(0, end);
  if (end < 0 || !isSelfContained(opening)) return request;
  const lines = request.slice(end).split('\n').slice(1);
  return [opening, ...lines.filter((line) => line.length <= MAX_INSTRUCTION_LINE_CHARS)].join('\n');
}

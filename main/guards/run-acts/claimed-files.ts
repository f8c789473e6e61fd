// The files that an answer says were saved or made.

import { fileExtension, knownFileExtensions } from '../../../contracts/file-types.ts';
import { distinct } from '../../../contracts/values.ts';
import { splitSentences } from '../sentences.ts';
import { comparablePath } from '../tool-records.ts';

const MAKING =
  '(?:保存|存[入进到为成好放]|写[入进到成好]|生成|导出|输出|创建|新建|建[好立]|画好|做好|制作|转换|另存|备份|整理[进成到])';
/** "存在" also means that something exists, and "写在 X 里的要求" is only read there. */
const PLACING = '(?:[写放]在|存在(?!于)(?=[^，,。；;]*[里中内]))(?![^，,。；;]*[里中内]的)';
/** Said to be done: no plan and no offer. */
const MADE = new RegExp(
  [
    `(?:已经?|刚刚?|都)[^，,。；;]{0,24}${MAKING}`,
    `已经?[^，,。；;]{0,24}${PLACING}`,
    `^(?:saved|written|created|generated|exported)\\b|\\b(?:have|has|was|were|been|is|are|I|I've)\\s+(?:now\\s+|just\\s+|already\\s+)?(?:saved|written|wrote|created|generated|exported)\\b`,
  ].join('|'),
  'i',
);
/** What a script does is told in the same words. */
const MADE_OR_DESCRIBED = new RegExp(
  [
    `${MAKING}[^，,。；;]{0,4}(?:了|完毕|完成)|[写存放]在了`,
    // The subject of a later clause is still that of the first.
    '(?:保存|存|写|导出|输出)[为成到入进在](?<=[已了][^。；;]{0,80}[，,](?:并|且|然后|再|又)?[^，,]{2,3})',
  ].join('|'),
);
const DESCRIBES_CODE = /脚本|代码|程序|函数|命令|[一二三四五六七八九十\d这那]行|它/;
const OUTPUT = '(结果|输出|日志)[^，,。；;]{0,2}';
const OUTPUT_OF_WORK = new RegExp(`[，,]${OUTPUT}(?:[写存]到|${PLACING})`);
const OUTPUT_AFTER_WORK = new RegExp(`[。！](?=${OUTPUT}${PLACING}(?!了))`, 'g');
const HAS_RUN = /(?<!等[^，,。；;]{0,8})(?:运行|执行|跑)[完好](?!以?后|之后|再|时|就)/;
const RUNS_ON = /(?:已经?|正|还)[^，,。；;]{0,10}(?:运行|执行|跑|启动)(?!以?[前后]|之[前后]|时)/;
const NOT_MADE =
  /没有?|未|无法|不能|失败|如果|若|要是|可以|需要|建议|会(?!议)|将|请|你(?:再|可)|上次|之前|原来|\b(?:not|could|can|will|would|if|should|please)\b|n['’]t\b/i;
/** What stands before the name of a file that was only read. */
const AS_SOURCE =
  /(?:来自|根据|依据?|基于|按照?|参照|参考|从|由|用|读取?|打开|修改|删除?|\b(?:from|using|based on|read))\s*[“"'`《*(（[]*$/i;

const DELIMITED = /[`“《]([^`“”《》\n]{1,200})[`”》]/g;
/**
 * Without a delimiter only plain names can be told from the words around them. Of "已存成锌含量_mgkg.tif" that is the end:
 * `isFileNamed` says which file it stands for.
 */
const PLAIN = /(?<![\w./\\:%@~-])[\w.-]+(?:\/[\w.-]+)*\.\w{1,8}(?![\w/:-])/g;
const ADDRESS = /\b[a-z][a-z\d+.-]*:\/\/[^\s)）>]*|\bwww\.\S+/gi;
const OUTSIDE_PROJECT = /^(?:[/~\\]|[a-z]:)|(?:^|[/\\])\.\.(?:[/\\]|$)|[*<>{}|$?]/i;

/** Longer ones are data. */
const MAX_SENTENCE_LENGTH = 2_000;

interface NamedFile {
  path: string;
  start: number;
  end: number;
}

export function filesSaidToBeMade(answer: string): string[] {
  const made: string[] = [];
  /** "已生成：" above a list with one file a line. */
  let leadsList = false;
  for (const text of statementsOf(answer)) {
    const sentence = text.length > MAX_SENTENCE_LENGTH ? '' : text.replace(ADDRESS, ' ');
    const files = namedFiles(sentence);
    const isListed: boolean = leadsList && files.length > 0 && /^[\s`“*[]*$/.test(sentence.slice(0, files[0]?.start));
    const endsOpen = /[：:]\**$/.test(sentence);
    const madeFrom = files.length > 0 || endsOpen ? whereMade(sentence) : -1;
    if (isListed) made.push(...files.map(({ path }) => path));
    else if (madeFrom >= 0)
      made.push(...files.filter((file) => isMade(sentence, file, madeFrom)).map(({ path }) => path));
    leadsList = isListed || (madeFrom >= 0 && endsOpen);
  }
  return distinct(made);
}

/** Whether `path`, as an answer gives it, is `file`. It may lack the folders, and the part before its first Latin letter. */
export function isFileNamed(answer: string, path: string, file: string): boolean {
  const [whole, end] = [comparablePath(file), comparablePath(path)];
  const nameStart = whole.lastIndexOf('/', Math.max(0, whole.length - end.length - 1)) + 1;
  return whole.endsWith(end) && comparablePath(answer).includes(whole.slice(nameStart));
}

/** Where a sentence says that something was made; -1 when it doesn't. */
function whereMade(sentence: string): number {
  const made = sentence.search(MADE);
  if (made >= 0) return made;
  const told = sentence.search(MADE_OR_DESCRIBED);
  return told >= 0 && !DESCRIBES_CODE.test(sentence.slice(0, told)) ? told : whereOutputWasPut(sentence);
}

/** Whether "结果写在 X 里" is a fact depends on the work before it. */
function whereOutputWasPut(sentence: string): number {
  const put = OUTPUT_OF_WORK.exec(sentence);
  if (!put) return -1;
  const { index, 1: output } = put;
  const work = sentence.slice(0, index);
  if (HAS_RUN.test(work)) return index;
  // What still runs has a log, but may have no result yet.
  if (RUNS_ON.test(work)) return output === '结果' ? -1 : index;
  return /[已了]/.test(work) && !DESCRIBES_CODE.test(work) ? index : -1;
}

/** "跑完了。结果写在 X 里。" is one statement: the first sentence tells whether the second is a fact. */
function statementsOf(answer: string): string[] {
  return splitSentences(answer.replaceAll(OUTPUT_AFTER_WORK, '，')).map(({ text }) => text);
}

function isMade(sentence: string, { start, end }: NamedFile, madeFrom: number): boolean {
  const [restOfClause = ''] = sentence.slice(end).split(/[，,。；;]/, 1);
  const isObject = start >= madeFrom || /^[`”》)）\]*\s]*(?:已经?|都)/.test(restOfClause);
  return isObject && !AS_SOURCE.test(sentence.slice(0, start)) && !NOT_MADE.test(sentence.slice(0, end) + restOfClause);
}

function namedFiles(sentence: string): NamedFile[] {
  const delimited = [...sentence.matchAll(DELIMITED)].map(({ 1: path = '', index }) => ({ path, start: index + 1 }));
  const rest = sentence.replace(DELIMITED, (text) => ' '.repeat(text.length));
  const plain = [...rest.matchAll(PLAIN)].map(({ 0: path, index }) => ({ path, start: index }));
  return [...delimited, ...plain]
    .map(({ path, start }) => ({ path: path.trim(), start, end: start + path.length }))
    .filter(({ path }) => knownFileExtensions.has(fileExtension(path)) && !OUTSIDE_PROJECT.test(path))
    .toSorted((a, b) => a.start - b.start);
}

import type { UserInputQuestion } from '../../../../contracts/task.ts';
import { type JsonObject, trimmedText } from '../../../../contracts/values.ts';
import { shownCount } from '../../activity-card.ts';
import { listValue, objectValue, stringArgument, textValue } from '../../arguments.ts';
import { defineTool, requireService } from '../../define-tool.ts';
import { flag, list, objectSchema, text } from '../../schema.ts';
import type { UserInputDraft } from '../../services.ts';

const MAX_TITLE_CHARS = 120;
const MAX_QUESTIONS = 3;
const MAX_HEADER_CHARS = 12;
const MAX_QUESTION_CHARS = 1_000;
const MIN_OPTIONS = 2;
const MAX_OPTIONS = 3;
const MAX_LABEL_CHARS = 80;
const MAX_OPTION_DESCRIPTION_CHARS = 300;
const QUESTION_ID = /^[A-Za-z]\w{0,63}$/;

function readOptions(value: unknown, position: number): UserInputQuestion['options'] {
  const options: UserInputQuestion['options'] = [];
  const badText = `第 ${position} 个问题的选项标签或说明为空/过长。`;
  for (const entry of listValue(value, MIN_OPTIONS, MAX_OPTIONS, `第 ${position} 个问题必须提供 2–3 个选项。`)) {
    const option = objectValue(entry, `第 ${position} 个问题的第 ${options.length + 1} 个选项无效。`);
    const label = textValue(option.label, MAX_LABEL_CHARS, badText);
    const description = textValue(option.description, MAX_OPTION_DESCRIPTION_CHARS, badText);
    if (options.some((earlier) => earlier.label.toLowerCase() === label.toLowerCase())) {
      throw new Error(`第 ${position} 个问题包含重复选项。`);
    }
    options.push({ label, description });
  }
  return options;
}

function readQuestion(value: unknown, earlier: UserInputQuestion[]): UserInputQuestion {
  const position = earlier.length + 1;
  const entry = objectValue(value, `第 ${position} 个问题不是有效对象。`);
  const id = trimmedText(entry.id);
  if (!QUESTION_ID.test(id)) throw new Error(`第 ${position} 个问题 id 必须是稳定的 snake_case 标识。`);
  if (earlier.some((other) => other.id === id)) throw new Error('同一问题卡中的问题 id 不能重复。');
  return {
    id,
    header: textValue(entry.header, MAX_HEADER_CHARS, `第 ${position} 个问题 header 应为 1–12 个字符。`),
    question: textValue(entry.question, MAX_QUESTION_CHARS, `第 ${position} 个问题正文应为 1–1000 个字符。`),
    options: readOptions(entry.options, position),
    allowCustom: entry.allowCustom !== false,
  };
}

function readCard(args: JsonObject): UserInputDraft {
  const title = stringArgument(args, 'title');
  if (title.length > MAX_TITLE_CHARS) throw new Error('问题卡标题不能超过 120 个字符。');
  const questions: UserInputQuestion[] = [];
  for (const entry of listValue(args.questions, 1, MAX_QUESTIONS, '结构化提问必须包含 1–3 个问题。')) {
    questions.push(readQuestion(entry, questions));
  }
  return { title, questions };
}

const optionSchema = objectSchema(
  { label: text('1–5 个词的选项名称'), description: text('用一句话说明该选项的影响或取舍') },
  ['label', 'description'],
);

const questionSchema = objectSchema(
  {
    id: text('稳定的 snake_case 标识，用作回答的键'),
    header: text('不超过 12 个字符的短标签', { maxLength: MAX_HEADER_CHARS }),
    question: text('一个具体、可作出选择的问题'),
    options: list(optionSchema, '彼此互斥的选项，第一项为推荐选项', { minItems: MIN_OPTIONS, maxItems: MAX_OPTIONS }),
    allowCustom: flag('是否允许用户自由输入，默认 true，通常应保持不变'),
  },
  ['id', 'header', 'question', 'options'],
);

export const requestUserInput = defineTool({
  name: 'request_user_input',
  description:
    '仅限计划模式：完成力所能及的只读调查后，若某个关键选择会实质改变方案，暂停当前模型轮次，向用户提出 1–3 个结构化问题。每个问题提供 2–3 个互斥选项，推荐项放在第一位，并允许自由输入。不要询问能从项目文件、上下文或只读工具查明的事实，也不要用它代替普通确认或审批。',
  parameters: objectSchema(
    {
      title: text('问题卡标题，说明这些选择会影响什么'),
      questions: list(questionSchema, '要向用户提出的问题', { minItems: 1, maxItems: MAX_QUESTIONS }),
    },
    ['title', 'questions'],
  ),
  card: (args) => ({
    label: '等待用户补充关键选择',
    kind: 'read',
    detail: `结构化问题：${shownCount(args.questions)} 项`,
  }),
  prepare: (args, { services }) => ({
    ask: requireService(services.requestUserInput, '当前运行环境未启用结构化提问通道，或当前不在计划模式。'),
    card: readCard(args),
  }),
  async run({ ask, card }, { signal }) {
    const { answers, dismissed } = await ask(card, signal);
    return {
      output: JSON.stringify({ answers, dismissed }),
      label: dismissed ? '用户暂未回答关键问题' : '已收到用户的结构化回答',
      detail: dismissed
        ? '问题卡已跳过；应基于现有证据说明假设与影响。'
        : `已收到 ${Object.keys(answers).length}/${card.questions.length} 项回答，正在恢复同一模型轮次。`,
      kind: 'read',
    };
  },
});

// The user's objective and hard constraints, quoted from their own messages so that no summary can lose them.

import type { TaskGoal, TaskMessage } from '../../contracts/task.ts';
import { distinct } from '../../contracts/values.ts';

export type ConstraintKind = 'prohibition' | 'preservation' | 'platform' | 'target' | 'requirement';

export interface ProtectedConstraint {
  kind: ConstraintKind;
  /**
   * A clause in the user's own words, with whitespace collapsed and commas at its edges trimmed.
   * Later checks look for exactly this string in a summary.
   */
  quote: string;
  messageId: string;
  createdAt: string;
}

export interface TaskExecutionContract {
  objective: string;
  objectiveSource: 'persistent-goal' | 'context-resolved-request' | 'current-request';
  /** Oldest first. */
  protectedConstraints: ProtectedConstraint[];
  /**
   * Amounts and words of scope such as 30篇 or 全部, taken from the protected quotes alone.
   */
  explicitTargets: string[];
  /**
   * The current request, then the one before it; empty when the current one does not refer back.
   */
  contextReferences: string[];
}

interface ContractTask {
  goal?: Pick<TaskGoal, 'objective'>;
  messages: readonly TaskMessage[];
}

const MAX_OBJECTIVE_LENGTH = 8_000;
const MAX_CONSTRAINTS = 24;
const MAX_TARGETS = 20;
const MIN_CLAUSE_LENGTH = 3;
/**
 * A longer clause is left out whole, never shortened, since a cut quote could change its meaning.
 */
const MAX_CLAUSE_LENGTH = 320;
const MAX_SUMMARY_LENGTH = 32_000;

/**
 * Lazy matching ends each block at its nearest closing tag, so user text between two blocks
 * survives.
 */
const INJECTED_BLOCK =
  /<(task-attachment-inventory|run-mode-instructions)>.*?<\/\1>|<compacted-task-context.*?<\/compacted-task-context>/gis;
/**
 * This decides whether a clause is kept, not what kind it is: a word such as 必须 has no entry in
 * CONSTRAINT_KINDS and ends as a requirement.
 */
const CONSTRAINT_WORD =
  /必须|务必|一定要|不得|不能|不要|禁止|只能|只允许|不允许|不可|不影响|保留|兼容|一致|原来|特有功能|验收|直到|业界第一|最先进|macos|windows|(?:mac|win)\b|平台原生|系统原生|按照?.{0,24}(?:设计|执行|处理|方式)/i;
/** "能不能" and "要不要" ask, and forbid nothing. */
const EITHER_OR = /(\p{Script=Han})不\1/gu;
const REFERRING_WORD = /这个|那个|上述|前面|刚才|继续|再找|今年的|这些|它们|同样|也是|此外/;
const EXPLICIT_TARGET =
  /\d+(?:\.\d+)?\s*(?:[篇条项份个次%％天]|小时)|百分之[一二三四五六七八九十百]+|全部|所有|业界第一|最先进/;
/**
 * The global twin serves match, which returns all hits. The pattern above stays without the flag
 * because test on a global pattern would resume from the last match and skip clauses.
 */
const EVERY_EXPLICIT_TARGET = new RegExp(EXPLICIT_TARGET, 'g');

/** The first that matches decides. */
const CONSTRAINT_KINDS: [ConstraintKind, RegExp][] = [
  ['prohibition', /不得|不能|不要|禁止|不允许|不可/],
  ['preservation', /不影响|保留|兼容|原来|特有功能/],
  ['platform', /macos|windows|(?:mac|win)\b|平台|系统原生/i],
  ['target', EXPLICIT_TARGET],
];

/** Whether a request leans on the one before it. */
export function refersBack(request: string): boolean {
  return REFERRING_WORD.test(request);
}

export function deriveTaskExecutionContract(
  task: ContractTask,
  currentPrompt = '',
  throughMessageId?: string,
): TaskExecutionContract {
  const messages = userMessages(task, throughMessageId);
  // The last user message is expected to be the current request already, because prior is the
  // second last one even when currentPrompt supplies the text.
  const current = cleanUserText(currentPrompt) || cleanUserText(messages.at(-1)?.content ?? '');
  const prior = cleanUserText(messages.at(-2)?.content ?? '');
  // A goal of blanks trims to an empty string and counts as no goal.
  const { objective, objectiveSource } = resolveObjective(task.goal?.objective.trim(), current, prior);
  // Collected from the newest back so that the limit drops the oldest, then turned round for the
  // reader.
  const protectedConstraints = newestConstraints(messages).reverse();
  const targets = protectedConstraints.flatMap(({ quote }) => quote.match(EVERY_EXPLICIT_TARGET) ?? []);
  return {
    objective: objective.slice(0, MAX_OBJECTIVE_LENGTH),
    objectiveSource,
    protectedConstraints,
    explicitTargets: distinct(targets).slice(0, MAX_TARGETS),
    contextReferences: refersBack(current) ? [current, prior].filter(Boolean) : [],
  };
}

export function taskExecutionContractInstruction(contract: TaskExecutionContract): string {
  const { protectedConstraints, explicitTargets, contextReferences } = contract;
  // A missing target or reference list adds no line, while the empty entry between them stays as a
  // blank line.
  return [
    '<task-execution-contract>',
    `真实目标（${contract.objectiveSource}）：${contract.objective}`,
    '不可静默丢失的用户原始约束：',
    protectedConstraints.map(({ kind, quote }, index) => `${index + 1}. [${kind}] ${quote}`).join('\n') ||
      '（未检测到需要逐字保护的显式硬约束；仍须遵守当前用户请求。）',
    ...(explicitTargets.length > 0 ? [`显式数量/完成目标：${explicitTargets.join('、')}`] : []),
    '',
    ...(contextReferences.length > 0 ? ['跨轮次指代线索：', ...contextReferences.map((text) => `- ${text}`)] : []),
    '</task-execution-contract>',
    '这是宿主从原始用户消息和持久目标生成的确定性约束账本，不是完成证明。执行前逐项检查，执行后必须用工具结果、文件回读、测试或原始证据验收。约束冲突时以后出现的用户原始约束优先；不得自行把目标缩小为当前容易完成的子集。',
  ].join('\n');
}

/** At the length limit the model's summary gives way, never the user's constraints. */
export function ensureContractSurvivesCompaction(summary: string, contract: TaskExecutionContract): string {
  // Only a quote that stands word for word in the text counts as kept; a paraphrase gets the
  // original appended.
  const withMissing = (text: string) =>
    text + constraintBlock(contract.protectedConstraints.filter(({ quote }) => !text.includes(quote)));
  const whole = withMissing(summary.trim());
  if (whole.length <= MAX_SUMMARY_LENGTH) return whole;
  // Room is reserved for the block of all constraints, since the cut may remove quotes the summary
  // contained. A derived contract has at most 24 quotes of 320 characters, 7,680 in all plus short
  // labels, so room stays well above zero.
  const room = MAX_SUMMARY_LENGTH - constraintBlock(contract.protectedConstraints).length;
  return withMissing(summary.trim().slice(0, room).trimEnd());
}

function constraintBlock(constraints: ProtectedConstraint[]): string {
  // Returns nothing, not even the heading, so a summary that holds every quote is left as it is.
  if (constraints.length === 0) return '';
  return [
    '\n\n## 不可丢失的用户原始约束（确定性保留）',
    ...constraints.map(({ kind, quote }) => `- [${kind}] ${quote}`),
    '',
    '这些是原始用户话语，不代表已经完成；后续原始消息如明确覆盖，以较新要求为准。',
  ].join('\n');
}

function resolveObjective(
  goal: string | undefined,
  current: string,
  prior: string,
): Pick<TaskExecutionContract, 'objective' | 'objectiveSource'> {
  if (goal) return { objective: goal, objectiveSource: 'persistent-goal' };
  // After 找30篇文献, a bare 继续 would say nothing as an objective, so both are joined with an arrow.
  if (prior && refersBack(current))
    return { objective: `${prior}\n→ ${current}`, objectiveSource: 'context-resolved-request' };
  // Here prior is used only when the current text is empty after cleaning.
  return { objective: current || prior || '完成当前用户请求', objectiveSource: 'current-request' };
}

/** Newest first; of two equal clauses the newer one stays. */
function newestConstraints(messages: TaskMessage[]): ProtectedConstraint[] {
  // A Map keeps insertion order, so its values come out newest first.
  const byFingerprint = new Map<string, ProtectedConstraint>();
  for (const { id, content, createdAt } of messages.toReversed()) {
    for (const quote of clauses(content).reverse()) {
      // 能不能增产 becomes 能增产 for the tests and the kind, so the 不能 inside it is not read as a
      // prohibition. The quote keeps its wording.
      const statement = quote.replace(EITHER_OR, '$1');
      if (!CONSTRAINT_WORD.test(statement) && !EXPLICIT_TARGET.test(statement)) continue;
      // Ignores width, case, spaces, punctuation and symbols: 必须用 Word。 and 必须用ｗｏｒｄ！ both give
      // 必须用word.
      const fingerprint = quote
        .normalize('NFKC')
        .toLowerCase()
        .replace(/[\s\p{P}\p{S}]/gu, '');
      if (!fingerprint || byFingerprint.has(fingerprint)) continue;
      byFingerprint.set(fingerprint, { kind: constraintKind(statement), quote, messageId: id, createdAt });
      // Everything not yet visited is older, so stopping here loses only older clauses.
      if (byFingerprint.size === MAX_CONSTRAINTS) return [...byFingerprint.values()];
    }
  }
  return [...byFingerprint.values()];
}

function constraintKind(clause: string): ConstraintKind {
  return CONSTRAINT_KINDS.find(([, words]) => words.test(clause))?.[0] ?? 'requirement';
}

/**
 * A block leaves a space so that the words around it do not merge. Line breaks collapse as well,
 * so clauses can split only at sentence marks and semicolons.
 */
function cleanUserText(text: string): string {
  return text.replace(INJECTED_BLOCK, ' ').replace(/\s+/g, ' ').trim();
}

function clauses(text: string): string[] {
  // The lookbehind splits after the mark and leaves it on its clause; commas inside a clause do
  // not split it.
  return cleanUserText(text)
    .split(/(?<=[。！？!?；;])/)
    .map((piece) => piece.trim().replace(/^[,，、;；]+|(?<![,，、;；])[,，、;；]+$/g, ''))
    .filter((clause) => clause.length >= MIN_CLAUSE_LENGTH && clause.length <= MAX_CLAUSE_LENGTH);
}

function userMessages({ messages }: ContractTask, throughMessageId: string | undefined): TaskMessage[] {
  // An absent or unknown id gives -1, and then all messages count.
  const last = messages.findIndex((message) => message.id === throughMessageId);
  return (last < 0 ? messages : messages.slice(0, last + 1)).filter(
    ({ role, content, status }) => role === 'user' && content.trim() && status !== 'queued' && status !== 'streaming',
  );
}

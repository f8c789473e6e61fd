/*
 * Turns the loosely typed arguments of a tool call into a settled AnalysisRequest, or throws an
 * error that says what to correct. Control enters at readAnalysisRequest, which checks the
 * language and the texts, then the shape of each list, and only then settles what the lists
 * contain. Bad texts, paths and lists are refused, while an unusable seed or timeout is quietly
 * replaced. Whether the inputs exist is not asked here; locateInputs finds that out from the
 * finished request.
 */
import { ANALYSIS_LANGUAGES, type AnalysisLanguage } from '../../../contracts/analysis.ts';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { clamp, distinct, isOneOf, isRecord, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { normalizedRelative } from '../../workspace/workspace.ts';

/**
 * The refusals below spell out 20, 16 and 30 in their text, and 500 for the notes, so a changed
 * limit needs its message changed too.
 */
export const ANALYSIS_LIMITS = {
  MAX_SCRIPT_CHARS: 200_000,
  MAX_INPUT_FILES: 20,
  MAX_OUTPUT_FILES: 16,
  MAX_ASSUMPTIONS: 30,
  MAX_SEED: 2_147_483_647,
  DEFAULT_SEED: 20_260_811,
  MIN_TIMEOUT_SECONDS: 5,
  DEFAULT_TIMEOUT_SECONDS: 300,
  MAX_TIMEOUT_SECONDS: 1_800,
};
const MAX_NOTE_CHARS = 500;

export const OUTPUTS_PREFIX = 'outputs/';

type Attachment = Pick<AttachmentRecord, 'name' | 'path'>;

/** A tool call's arguments, with what the user attached to the task, which is never the model's to say. */
export type AnalysisRunInput = JsonObject & { attachments?: readonly Attachment[] };

/** Members that it doesn't name are carried into the manifest as they came. */
export interface AnalysisOutputDeclaration {
  /** Begins with "outputs/". */
  path: string;
  description: string;
  /**
   * True unless the call gave exactly false; a missing value or the text "false" counts as
   * required.
   */
  required: boolean;
}

export interface AnalysisRequest {
  language: AnalysisLanguage;
  analysisName: string;
  purpose: string;
  script: string;
  inputPaths: string[];
  attachments: readonly Attachment[];
  outputDeclarations: AnalysisOutputDeclaration[];
  assumptions: string[];
  seed: number;
  timeoutSeconds: number;
}

type GivenOutput = JsonObject & { path: string; description: string };

/**
 * Both input and output paths pass through here. After normalizing, no empty, "." or ".." segment
 * is let through, so a path can't climb out of the folder that it is later joined to.
 */
export function checkedRelative(candidate: string): string {
  const path = normalizedRelative(candidate.trim());
  if (path === '' || path === '.' || path.startsWith('/')) throw new Error('分析文件路径必须是项目空间内的相对路径。');
  if (path.split('/').some((segment) => ['', '.', '..'].includes(segment)))
    throw new Error(`分析文件路径无效：${candidate}`);
  return path;
}

/**
 * "fig.png" and "Outputs/fig.png" both become "outputs/fig.png". The check runs before the prefix
 * is cut, so a bare "outputs/" is refused for its empty last segment.
 */
export function normalizedOutput(candidate: string): string {
  return OUTPUTS_PREFIX + checkedRelative(candidate).replace(/^outputs\//i, '');
}

function boundedText(value: unknown, maxLength: number, subject: string): string {
  const text = trimmedText(value);
  if (!text || text.length > maxLength) throw new Error(`${subject}不能为空且不能超过 ${maxLength} 个字符。`);
  return text;
}

/**
 * A missing or null list counts as empty. One unfitting item refuses the whole list, and a lone
 * string is not wrapped into one.
 */
function optionalList<Item>(value: unknown, isItem: (item: unknown) => item is Item, refusal: string): Item[] {
  const items: unknown = value ?? [];
  if (!Array.isArray(items) || !items.every(isItem)) throw new Error(refusal);
  return items;
}

const isText = (value: unknown) => typeof value === 'string';
/**
 * Number.isInteger returns a plain boolean, so the type must be stated here for the callers to get
 * a number.
 */
const isInteger = (value: unknown): value is number => Number.isInteger(value);
const isOutput = (value: unknown): value is GivenOutput =>
  isRecord(value) && isText(value.path) && isText(value.description);

function settleInputPaths(given: string[]): string[] {
  // Duplicates are dropped after normalizing and before counting, so the same file named twice
  // takes one of the 20 places.
  const paths = distinct(given.map(checkedRelative));
  if (paths.length > ANALYSIS_LIMITS.MAX_INPUT_FILES) throw new Error('单次分析最多读取 20 个输入文件。');
  return paths;
}

function settleOutputs(given: GivenOutput[]): AnalysisOutputDeclaration[] {
  // The spread comes first so that the settled values replace the given ones, while other members
  // stay as they came.
  const outputs = given.map((output) => ({
    ...output,
    path: normalizedOutput(output.path),
    description: output.description.trim(),
    required: output.required !== false,
  }));
  if (outputs.length > ANALYSIS_LIMITS.MAX_OUTPUT_FILES) throw new Error('单次分析最多声明 16 个输出文件。');
  // Compared without case, since "outputs/A.csv" and "outputs/a.csv" are one file on a usual
  // Windows or macOS disk. Unlike inputs, repeated outputs are refused, as each has its own
  // description.
  if (distinct(outputs.map(({ path }) => path.toLowerCase())).length < outputs.length) {
    throw new Error('声明的分析输出文件存在重复路径。');
  }
  if (outputs.some(({ description }) => !description || description.length > MAX_NOTE_CHARS)) {
    throw new Error('每个分析输出都必须提供不超过 500 字的用途说明。');
  }
  return outputs;
}

function settleAssumptions(given: string[]): string[] {
  // Blank entries go before the count and so never use up the limit.
  const assumptions = given.map((assumption) => assumption.trim()).filter(Boolean);
  if (
    assumptions.length > ANALYSIS_LIMITS.MAX_ASSUMPTIONS ||
    assumptions.some(({ length }) => length > MAX_NOTE_CHARS)
  ) {
    throw new Error('分析假设最多 30 条，每条不超过 500 字。');
  }
  return assumptions;
}

function settleSeed(seed: unknown): number {
  // A seed out of range isn't clamped: -1, 1.5 and "42" all give the default. The run records the
  // seed that was used, so a rerun gets the same one.
  return isInteger(seed) && seed >= 0 && seed <= ANALYSIS_LIMITS.MAX_SEED ? seed : ANALYSIS_LIMITS.DEFAULT_SEED;
}

function settleTimeout(seconds: unknown): number {
  const { MIN_TIMEOUT_SECONDS, DEFAULT_TIMEOUT_SECONDS, MAX_TIMEOUT_SECONDS } = ANALYSIS_LIMITS;
  // An integer is moved to the nearest limit, so 2 gives 5 and 7200 gives 1800; 12.5 or "60" is no
  // integer and gives 300.
  return isInteger(seconds) ? clamp(seconds, MIN_TIMEOUT_SECONDS, MAX_TIMEOUT_SECONDS) : DEFAULT_TIMEOUT_SECONDS;
}

export function readAnalysisRequest(input: AnalysisRunInput): AnalysisRequest {
  const { language } = input;
  if (!isOneOf(ANALYSIS_LANGUAGES, language)) throw new Error('统计分析语言必须是 python 或 r。');
  const analysisName = boundedText(input.analysisName, 120, '分析名称');
  const purpose = boundedText(input.purpose, 1000, '分析目的');
  const script = boundedText(input.script, ANALYSIS_LIMITS.MAX_SCRIPT_CHARS, '统计脚本');
  // All three shapes are checked before any content, so a wrong type in assumptions is reported
  // ahead of an invalid input path.
  const inputPaths = optionalList(input.inputPaths, isText, 'inputPaths 必须是项目相对路径字符串数组。');
  const outputFiles = optionalList(input.outputFiles, isOutput, 'outputFiles 必须包含 path 与 description 字符串。');
  const assumptions = optionalList(input.assumptions, isText, 'assumptions 必须是字符串数组。');
  return {
    language,
    analysisName,
    purpose,
    script,
    inputPaths: settleInputPaths(inputPaths),
    attachments: input.attachments ?? [],
    outputDeclarations: settleOutputs(outputFiles),
    assumptions: settleAssumptions(assumptions),
    seed: settleSeed(input.seed),
    timeoutSeconds: settleTimeout(input.timeoutSeconds),
  };
}

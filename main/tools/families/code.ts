// The task's code environment: its terminal and the git changes of its repository.

import { resolve } from 'node:path';
import { nothingDoneError } from '../../../contracts/errors.ts';
import { GIT_REVIEW_SCOPES, GIT_SCOPE_LABELS, type GitSelection } from '../../../contracts/git.ts';
import { type CommandResult, MAX_COMMAND_CHARS } from '../../../contracts/terminal.ts';
import type { ToolResult } from '../../../contracts/tools.ts';
import { asList, type JsonObject, oneOf } from '../../../contracts/values.ts';
import { CommandCutShortError, LOCAL_CONFINEMENT, omissionLine } from '../../environments/execution-backend.ts';
import { shownText } from '../activity-card.ts';
import { choiceValue, integerArgument, stringArgument, textValue, truncated } from '../arguments.ts';
import { defineTool, requireService } from '../define-tool.ts';
import { artifactDraft } from '../artifacts.ts';
import { binaryChange } from '../change-drafts.ts';
import { choice, integer, list, objectSchema, text } from '../schema.ts';
import { observedWrite, workspaceRelativePath } from '../tracked-write.ts';
import { errorLine, keptEnds } from './failure-output.ts';

/**
 * Counted in UTF-16 units, as string length is. It bounds terminal snapshots, diffs and the
 * standard output of a successful command.
 */
const MAX_OUTPUT_CHARS = 120_000;
const MAX_ERROR_OUTPUT_CHARS = 40_000;
const MAX_PURPOSE_CHARS = 500;
/**
 * Bounds only the command text on the activity card. The approval draft and the shell get the full
 * command, up to MAX_COMMAND_CHARS.
 */
const MAX_KEPT_COMMAND_CHARS = 1_000;
/**
 * The schema and the check in prepare both read this range, so the model is told the same limits
 * that are enforced.
 */
const TIMEOUT_SECONDS = { minimum: 5, maximum: 120 };
const DEFAULT_TIMEOUT_SECONDS = 60;
/** As the description of `run_workspace_command` advises. */
const ENDS_IN_EXIT_CODE = /\becho\b[^;|&\n]*\$\?["']?\s*$/;
/**
 * The schema states this limit, and prepare drops entries beyond it without an error.
 */
const MAX_FILES = 20;
const NO_COMMAND_SERVICE = '当前运行环境未启用经批准的终端执行服务。';

const readTerminalSession = defineTool({
  name: 'read_terminal_session',
  description:
    '读取当前任务集成终端的真实状态、工作目录与最近输出，用于核对用户或先前工具运行过的命令、长日志和开发服务器。不会启动终端，也不会发送任何输入；输出可能按安全上限截断。',
  parameters: objectSchema({}),
  card: () => ({ label: '读取当前任务终端', kind: 'read', detail: '正在读取终端状态、工作目录与最近真实输出。' }),
  async run(_args, { services }) {
    const snapshot = await requireService(services.readTerminal, '当前运行环境未启用任务终端读取服务。')();
    const { status, shell, pid, cwd, workspacePath, activeCommand, exitCode, updatedAt, output, recovered } = snapshot;
    // The text may have been cut before it arrived or be cut below; the model is told in either
    // case.
    const isCut = snapshot.truncated || output.length > MAX_OUTPUT_CHARS;
    // The fields are picked by name, so a new field in the snapshot reaches the model only when it
    // is added here.
    const state = { status, shell, pid, cwd, workspacePath, activeCommand, exitCode, updatedAt };
    // The tail is kept because the latest output matters most. The detail counts the text before
    // this cut: for 150,000 characters it says 150,000, while the model gets the last 120,000.
    return {
      output: JSON.stringify({ ...state, output: output.slice(-MAX_OUTPUT_CHARS), truncated: isCut, recovered }),
      label: '已读取当前任务终端',
      detail: `终端状态：${status}；最近输出 ${output.length} 字符${isCut ? '（已按上限截断）' : ''}。`,
      kind: 'read',
    };
  },
});

/**
 * The scope is a parameter because the callers differ: inspection falls back to 'unstaged', while
 * reading a diff requires one. An empty baseRef or commit becomes undefined, so that it counts as
 * not given.
 */
function readSelection(args: JsonObject, scope: string): GitSelection {
  return {
    scope: choiceValue(GIT_REVIEW_SCOPES, scope, 'Git 审查范围无效。'),
    baseRef: stringArgument(args, 'baseRef', false) || undefined,
    commit: stringArgument(args, 'commit', false) || undefined,
  };
}

const commitSchema = text('commit 范围要审查的提交哈希或有效引用');

const inspectGitChanges = defineTool({
  name: 'inspect_git_changes',
  description:
    '只读检查任务所在 Git 仓库的真实变更，支持未暂存、已暂存、分支比较和单次提交四种范围。返回整个仓库（不只是 Quillfen 写入的文件）的文件状态、增删行数、分支同步情况，以及最近的提交及其日期。任何代码审查之前都必须先调用本工具；文件清单本身不是缺陷。',
  parameters: objectSchema({
    scope: choice(GIT_REVIEW_SCOPES, '审查范围，默认 unstaged'),
    baseRef: text('branch 范围的基础分支；从它与当前分支的合并基点开始比较'),
    commit: commitSchema,
  }),
  // The card works on unchecked arguments, so an unknown scope falls back to a valid label here,
  // whereas run refuses it.
  card: ({ scope }) => ({
    label: '检查 Git 审查范围',
    kind: 'read',
    detail: `范围：${GIT_SCOPE_LABELS[oneOf(GIT_REVIEW_SCOPES, scope, 'unstaged')]}`,
  }),
  async run(args, { services }) {
    const inspect = requireService(services.inspectGitReview, '当前运行环境未启用 Git 审查服务。');
    // An unusable scope, such as a branch comparison that cannot be made, comes back as
    // snapshot.error. It becomes a failed result instead of an exception, and the model still gets
    // the whole snapshot.
    const snapshot = await inspect(readSelection(args, stringArgument(args, 'scope', false) || 'unstaged'));
    const { scope, files, additions, deletions, error } = snapshot;
    return {
      output: JSON.stringify(snapshot),
      label: error ? 'Git 审查范围不可用' : '已检查 Git 审查范围',
      detail: error || `${GIT_SCOPE_LABELS[scope]}：${files.length} 个文件，+${additions} / -${deletions}。`,
      kind: 'read',
      failed: Boolean(error),
    };
  },
});

const readGitDiff = defineTool({
  name: 'read_git_diff',
  description:
    '读取 inspect_git_changes 清单中一个文件的真实 Git 差异；使用相同的范围，逐个文件读取。审查时优先报告会造成错误、数据损坏、安全问题或不可信科研结果的具体缺陷，并引用路径与差异行。不会修改工作区。',
  parameters: objectSchema(
    {
      scope: choice(GIT_REVIEW_SCOPES, '必须与调用 inspect_git_changes 时的范围一致'),
      path: text('inspect_git_changes 返回的仓库相对路径'),
      baseRef: text('branch 范围的基础分支'),
      commit: commitSchema,
    },
    ['scope', 'path'],
  ),
  card: (args) => ({ label: '读取真实 Git 差异', kind: 'read', detail: `文件：${shownText(args.path)}` }),
  async run(args, { services }) {
    const readDiff = requireService(services.readGitDiff, '当前运行环境未启用 Git 差异读取服务。');
    const selection = readSelection(args, stringArgument(args, 'scope'));
    // Checked, but not trimmed: a blank may be part of a file's name.
    stringArgument(args, 'path');
    // The raw argument is passed on, since ' 产量.csv' and '产量.csv' are different files. The check
    // above only rejects a missing or blank path.
    const result = await readDiff({ ...selection, path: String(args.path) });
    const diff = truncated(result.diff, MAX_OUTPUT_CHARS);
    // The later keys override those of the spread result, so the shortened diff replaces the full
    // one, and a cut made by the service is still reported.
    return {
      output: JSON.stringify({ ...result, diff: diff.text, truncated: result.truncated || diff.truncated }),
      label: '已读取真实 Git 差异',
      detail: `${result.path} · ${result.status}${result.binary ? ' · 二进制' : ''}`,
      kind: 'read',
    };
  },
});

/** A program prints its headings first, and its result or its error last. */
function withoutMiddle(text: string, maximum: number): string {
  // For 200,000 characters and a maximum of 120,000 this keeps the first and the last 60,000 and
  // reports 80,000 as omitted. The omission line comes on top of the maximum, and the maximum must
  // be even for the halves to add up to it.
  if (text.length <= maximum) return text;
  return text.slice(0, maximum / 2) + omissionLine(text.length - maximum) + text.slice(-maximum / 2);
}

/**
 * Each stream has its own limit, so a long standard output takes no room from the errors. The one
 * flag covers both.
 */
function keptOutput({ stdout, stderr }: CommandResult) {
  return {
    stdout: withoutMiddle(stdout, MAX_OUTPUT_CHARS),
    stderr: withoutMiddle(stderr, MAX_ERROR_OUTPUT_CHARS),
    truncated: stdout.length > MAX_OUTPUT_CHARS || stderr.length > MAX_ERROR_OUTPUT_CHARS,
  };
}

interface RanCommand {
  command: string;
  /** The project folder, in which it started. */
  root: string;
}

/** A command that is known to be over has an outcome. Only an uncertain one may end the run. */
function outcomeOfCutShort(error: unknown, ran: RanCommand): ToolResult {
  // Any other error leaves open whether the command is over, so it is passed on rather than turned
  // into a result.
  if (!(error instanceof CommandCutShortError)) throw error;
  const { result, message } = error;
  // The reason goes last, after what the command itself printed. The filter avoids a leading
  // newline when stderr is empty.
  const stderr = [result.stderr, message].filter(Boolean).join('\n');
  return { ...commandToolResult({ ...result, stderr }, ran), failureReason: message };
}

/** The exit code that a command has printed at its end with `echo "退出码 $?"`, which always exits with 0 itself. */
function printedExitCode({ code, stdout }: CommandResult, command: string): number | undefined {
  // Three things must hold: the command itself ended with 0, its text ends in an echo of $?, and
  // its output ends in digits. With 'Rscript a.R; echo "退出码 $?"' and an output ending in "退出码 1",
  // the result is 1. Otherwise undefined lets the caller use the real code.
  const printed = code === 0 && ENDS_IN_EXIT_CODE.test(command) ? /\d+$/.exec(stdout.trimEnd()) : undefined;
  return printed ? Number(printed[0]) : undefined;
}

function commandToolResult(result: CommandResult, { command, root }: RanCommand): ToolResult {
  // The local defaults come first, so a backend that names itself or its isolation overrides them.
  const { code, stdout, stderr, backend, isolation } = { ...LOCAL_CONFINEMENT, ...result };
  const place = backend === LOCAL_CONFINEMENT.backend ? '' : `后端 ${backend}；`;
  const size = `${place}标准输出 ${stdout.length} 字符，错误输出 ${stderr.length} 字符`;
  // resolve normalizes the root before the comparison. JSON.stringify omits an undefined cwd, so
  // the model hears of a folder only when the command ended outside the project folder.
  const cwd = result.cwd === resolve(root) ? undefined : result.cwd;
  // The choice follows the real code, not the printed one. A command that ends by echoing its exit
  // code therefore keeps the long form of its output even when the program in it failed.
  const kept = code === 0 ? keptOutput(result) : keptEnds(result);
  // ?? rather than || matters here, because a printed 0 is a valid code.
  const shownCode = printedExitCode(result, command) ?? code;
  // The label and detail follow the shown code, but failed follows the real one. With code 0 and a
  // printed 1 the user reads exit code 1 and the error line, while the plan does not count the
  // step as failed. If no error line is found, the sizes are shown.
  return {
    output: JSON.stringify({ code, ...kept, cwd, backend, isolation }),
    label: shownCode === 0 ? '完成终端命令' : '终端命令已结束',
    detail: `终端退出码：${shownCode ?? '未知'}；${(shownCode !== 0 && errorLine(result)) || `${size}。`}`,
    kind: 'compute',
    failed: code !== 0,
  };
}

/**
 * The work is split at the approval: prepare checks the arguments and asks the user, and run
 * receives only what was approved. A refusal in prepare can thus truthfully say that nothing was
 * done.
 */
const runWorkspaceCommand = defineTool({
  name: 'run_workspace_command',
  description:
    '在当前任务的持久终端会话中运行一条真实命令，返回退出码与输出。每条命令都从项目文件夹开始，cd 只在该条命令内有效；环境变量会保留到下一条，输出会显示在用户的终端中。每次调用都会暂停并等待用户明确批准。适合运行分析脚本、环境检查、测试，以及 GIS 或科研命令行工具。只为查看报错而运行时，在命令末尾加上 ; echo "退出码 $?"，否则非零退出码会使执行计划失效。',
  parameters: objectSchema(
    {
      command: text('完整的本机终端命令；保持简短、便于审阅，并使用工作区内明确的相对路径'),
      timeoutSeconds: integer('超时秒数，默认 60', TIMEOUT_SECONDS),
      purpose: text('用一句话说明为什么需要这条命令，以及预期读取或生成什么'),
      files: list(
        text(),
        '命令要新建或修改的项目文件的相对路径。写明后，用户可以撤销这些修改，并在答复后直接打开文件',
        { maxItems: MAX_FILES },
      ),
    },
    ['command', 'purpose'],
  ),
  card: (args) => ({
    label: '等待批准终端命令',
    kind: 'compute',
    detail: shownText(args.purpose, '命令用途待核验'),
    command: shownText(args.command, '', MAX_KEPT_COMMAND_CHARS),
  }),
  // All checks stand before requestApproval, so the user is not asked about a command that would
  // be refused anyway.
  async prepare(args, { services, signal, root }) {
    const requestApproval = requireService(services.requestApproval, NO_COMMAND_SERVICE);
    const runCommand = requireService(services.runCommand, NO_COMMAND_SERVICE);
    const given = { command: stringArgument(args, 'command'), purpose: stringArgument(args, 'purpose') };
    const command = textValue(given.command, MAX_COMMAND_CHARS, '单条终端命令不能超过 4000 个字符。');
    const purpose = textValue(given.purpose, MAX_PURPOSE_CHARS, '命令用途说明不能超过 500 个字符。');
    const { minimum, maximum } = TIMEOUT_SECONDS;
    // The default applies only when no timeout is given; 200 is an error and is not reduced to
    // 120.
    const timeoutSeconds = integerArgument(args, 'timeoutSeconds', minimum, maximum) ?? DEFAULT_TIMEOUT_SECONDS;
    // Paths are made relative to the root, so './总结.docx' becomes '总结.docx', the form in which the
    // draft, the changes and the artifacts name it.
    const paths = asList(args.files)
      .slice(0, MAX_FILES)
      .map((path) => workspaceRelativePath(root, String(path)));
    // The draft carries the values that will be used, including the folder and the timeout.
    // Spreading false adds nothing, so files is absent when no path was named.
    const draft = {
      title: '允许运行模型提出的终端命令？',
      description: purpose,
      toolName: 'run_workspace_command',
      arguments: { command, workingFolder: root, timeoutSeconds, purpose, ...(paths.length > 0 && { files: paths }) },
    };
    if (!(await requestApproval(draft, signal))) throw nothingDoneError('用户未授权运行这条终端命令。');
    return { runCommand, command, timeoutMs: timeoutSeconds * 1_000, paths };
  },
  async run({ runCommand, command, timeoutMs, paths }, { services, signal, root }) {
    const ran = { command, root };
    // The command runs inside observedWrite, so that its effect on the named files can be
    // observed. Both handlers return a result, so a command that was cut short still reports its
    // changes. As the second argument of then, the error handler does not catch what
    // commandToolResult throws.
    const { result, changes } = await observedWrite(paths, services, () =>
      runCommand(command, timeoutMs, signal).then(
        (ended) => commandToolResult(ended, ran),
        (error: unknown) => outcomeOfCutShort(error, ran),
      ),
    );
    // Deleted files are left out of both lists below, so each remaining entry has content that can
    // be opened.
    const written = changes.filter(({ operation }) => operation !== 'deleted');
    // Artifacts are offered only after success, but changes are kept after a failure too, so that
    // a half-done edit can be undone. The observed change is spread last and wins over the values
    // from binaryChange.
    return {
      ...result,
      ...(!result.failed && { artifacts: written.map(({ path }) => artifactDraft(path)) }),
      changes: written.map((change) => ({
        ...binaryChange(change.path, change.operation === 'modified', change.afterBytes),
        ...change,
      })),
    };
  },
});

export const codeTools = [readTerminalSession, inspectGitChanges, readGitDiff, runWorkspaceCommand];

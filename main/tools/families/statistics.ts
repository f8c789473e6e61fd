/*
 * Lets the model inspect the local Python and R and run a statistical script once the user has
 * agreed. `prepare` reads the arguments, checks inputs and packages, and asks for approval last,
 * so a request that must fail does not reach the user. `run` then executes the very analysis that
 * was approved. The result puts a failure before the logs, and lists the files of the run as
 * changes whether it passed or not. Errors raised before the interpreter starts are turned into
 * refusals that state nothing was done.
 */
import {
  ANALYSIS_LANGUAGE_NAMES,
  ANALYSIS_LANGUAGES,
  type AnalysisLanguage,
  type AnalysisPackage,
  type AnalysisRuntimeInfo,
} from '../../../contracts/analysis.ts';
import { errorMessage, isAbortError, isNothingDone, nothingDoneError } from '../../../contracts/errors.ts';
import { fileExtension } from '../../../contracts/file-types.ts';
import type { ApprovalDraft, FileChangeDraft, ToolResult } from '../../../contracts/tools.ts';
import { asList, type JsonObject } from '../../../contracts/values.ts';
import {
  ANALYSIS_LIMITS,
  type AnalysisRunFile,
  type AnalysisRunInput,
  type AnalysisRunResult,
  checkAnalysisInput,
} from '../../outputs/analysis-runtime.ts';
import { shownText } from '../activity-card.ts';
import { choiceValue, stringArgument } from '../arguments.ts';
import { artifactDraft } from '../artifacts.ts';
import { defineTool, requireService, withoutEffect } from '../define-tool.ts';
import type { AgentToolServices } from '../services.ts';
import { choice, flag, integer, list, objectSchema, text } from '../schema.ts';
import { trackedChange, trackingMap } from '../tracked-write.ts';
import { keptEnds } from './failure-output.ts';

/** For the failure and the ends of both streams together. */
const MAX_FAILURE_CHARS = 2_500;
/**
 * Keeps some of the streams even when the failure text alone uses up the whole allowance.
 */
const MIN_STREAM_CHARS = 500;
/**
 * Extensions are compared with their leading dot. A file whose extension is not listed is recorded
 * as binary, so `report.md` is text and `a.png` is not.
 */
const TEXT_EXTENSIONS = '.py .r .rmd .ipynb .json .txt .md .ps1 .sh .csv .tsv .svg .html'.split(' ');

/** What ends a script at once when it is missing. Indented lines may be guarded. */
const IMPORTS = {
  python: /^(?:from\s+(\w+)|import\s+([^#;\n]+))/gm,
  r: /^library\(\s*["']?([\w.]+)/gm,
};

/**
 * Restates the four members that `readAnalysis` has checked; the other members keep the runner's
 * own types.
 */
type Analysis = AnalysisRunInput & {
  language: AnalysisLanguage;
  analysisName: string;
  purpose: string;
  script: string;
};

/**
 * An interpreter that was found but gave no version still reads as available.
 */
const runtimeState = ({ available, version }: AnalysisRuntimeInfo) => (available ? version || '可用' : '不可用');

const inspectAnalysisRuntime = defineTool({
  name: 'inspect_analysis_runtime',
  description:
    '检查本机的 Python 与 R 版本，以及农业科研常用统计包是否已安装。只读取环境，不安装任何内容，也不运行用户脚本。开始统计分析之前应先调用，避免假定并不存在的包。',
  parameters: objectSchema({}),
  card: () => ({ label: '检查 Python / R 统计环境', kind: 'verify', detail: '正在核对运行时版本与常用统计包。' }),
  async run(_, { services }) {
    const snapshot = await requireService(
      services.inspectAnalysisRuntime,
      '当前运行环境未启用 Python/R 统计环境检查服务。',
    )();
    return {
      output: JSON.stringify(snapshot),
      label: '完成 Python / R 环境检查',
      detail: `Python ${runtimeState(snapshot.python)}；R ${runtimeState(snapshot.r)}。`,
      kind: 'verify',
    };
  },
});

/**
 * The arguments are spread first so that the checked values replace the raw ones. This matters
 * most for `attachments`: a list the model sends under that name is overwritten by the attachments
 * the host has authorised. Paths, outputs, seed and timeout pass through as given, to be looked at
 * by `checkAnalysisInput`.
 */
function readAnalysis(args: JsonObject, attachments: AnalysisRunInput['attachments'] = []): Analysis {
  const language = choiceValue(ANALYSIS_LANGUAGES, args.language, 'language 必须是 python 或 r。');
  const analysisName = stringArgument(args, 'analysisName');
  const purpose = stringArgument(args, 'purpose');
  const script = stringArgument(args, 'script');
  // The message spells the number out, so it has to change together with `MAX_SCRIPT_CHARS`.
  if (script.length > ANALYSIS_LIMITS.MAX_SCRIPT_CHARS) throw nothingDoneError('统计脚本不能超过 200000 个字符。');
  return { ...args, attachments, language, analysisName, purpose, script };
}

/**
 * Finds the packages imported at the start of a line. `import numpy as np, pandas as pd` is split
 * at the comma, and each part is cut at its first non-word character, giving `numpy` and `pandas`;
 * `import scipy.stats` gives `scipy`. For `from x import y` and for `library(x)` the first group
 * already holds the name.
 */
function importedPackages({ language, script }: Analysis): Set<string> {
  // `matchAll` needs the `g` flag and works on a copy of the pattern, so the shared patterns carry
  // no position over from one script to the next.
  const statements = [...script.matchAll(IMPORTS[language])];
  return new Set(
    statements.flatMap(
      ([, one, list = '']) => one ?? list.split(',').map((name) => name.trim().split(/\W/, 1)[0] ?? ''),
    ),
  );
}

/** Nobody should approve a script that can only fail. Where the interpreter wasn't found, the run itself tells why. */
async function refuseMissingPackages(
  analysis: Analysis,
  inspect: AgentToolServices['inspectAnalysisLanguage'],
): Promise<void> {
  const { language } = analysis;
  const imported = importedPackages(analysis);
  // Without imports there is nothing to compare, so the interpreter is not inspected. A host
  // without the inspection service skips the check, and the run itself shows what is missing.
  if (imported.size === 0 || !inspect) return;
  const { available: isFound, packages } = await inspect(language);
  if (!isFound) return;
  // A package counts as missing when the inspection lists it as unavailable. An imported name that
  // is not on the list, such as `csv`, passes, because nothing is known against it.
  const missing = packages.filter(({ name, available }) => !available && imported.has(name));
  if (missing.length === 0) return;
  const named = (some: AnalysisPackage[]) => some.map(({ name }) => name).join('、') || '无';
  throw nothingDoneError(
    `本机的 ${ANALYSIS_LANGUAGE_NAMES[language]} 没有安装 ${named(missing)}，脚本尚未运行。已安装的统计包：${named(packages.filter(({ available }) => available))}。请改用已安装的包，图改用科研绘图工具生成。`,
  );
}

/**
 * Builds what the user sees before agreeing, with the full script and with defaults in place of an
 * absent seed or timeout. The runner receives the analysis and not this draft, so both must use
 * the same defaults for the user to approve what really runs.
 */
function approvalDraft(analysis: Analysis): ApprovalDraft {
  const { language, analysisName, purpose, script } = analysis;
  return {
    title: `允许运行 ${ANALYSIS_LANGUAGE_NAMES[language]} 统计分析？`,
    description: `${purpose}\n\nQuillfen 将在临时目录执行代码，并只把已声明成果与完整运行记录提交到 analysis-runs。经批准的代码仍可能访问本机与网络，并非操作系统级沙箱。`,
    toolName: 'run_statistical_analysis',
    arguments: {
      language,
      analysisName,
      purpose,
      inputPaths: asList(analysis.inputPaths),
      outputFiles: asList(analysis.outputFiles),
      assumptions: asList(analysis.assumptions),
      seed: analysis.seed ?? ANALYSIS_LIMITS.DEFAULT_SEED,
      timeoutSeconds: analysis.timeoutSeconds ?? ANALYSIS_LIMITS.DEFAULT_TIMEOUT_SECONDS,
      script,
    },
  };
}

/**
 * The last two members are starting values, which `trackedChange` can replace with what the run's
 * tracking knows of the file. The summary shows 12 digits of the hash; `afterSha256` holds it
 * whole.
 */
function bundleChange({ path, bytes, sha256 }: AnalysisRunFile): FileChangeDraft {
  return {
    path,
    operation: 'added',
    kind: TEXT_EXTENSIONS.includes(fileExtension(path)) ? 'text' : 'binary',
    summary: `新增统计运行文件（${bytes} B，SHA-256 ${sha256.slice(0, 12)}…）`,
    afterSha256: sha256,
    reversible: false,
    reviewStatus: 'unavailable',
  };
}

function runOutput(run: AnalysisRunResult): string {
  const { language, version, command } = run.runtime;
  const passed = run.status === 'completed';
  // An absent failure becomes an empty string, which keeps the length below valid and makes the
  // `replace` on stderr remove nothing. Where there is a failure, its first occurrence is taken
  // out of stderr so that it is not told twice.
  const { failure = '', stdoutPreview: stdout, stderrPreview: stderr } = run;
  // A failure of 400 characters leaves 2,100 for the streams. One of 2,300 would leave 200, which
  // is raised to 500.
  const streamRoom = Math.max(MIN_STREAM_CHARS, MAX_FAILURE_CHARS - failure.length);
  // What went wrong comes first: of a failed run the model gets only the beginning.
  return JSON.stringify({
    ok: passed,
    status: run.status,
    failure: run.failure,
    exitCode: run.exitCode,
    validationErrors: run.validationErrors,
    ...(passed ? { stdout, stderr } : keptEnds({ stdout, stderr: stderr.replace(failure, '') }, streamRoom)),
    bundlePath: run.bundlePath,
    runtime: { language, version, command },
    seed: run.seed,
    durationMs: run.durationMs,
    outputs: run.outputFiles,
    warnings: run.warnings,
    notice: '科研结论必须在复核模型诊断、效应量、置信区间、试验设计和产物后形成。',
  });
}

/**
 * `completed` is the one status that passes. Other runs are marked as failed, and a timeout also
 * gives its `failureReason`. The detail falls back to the bare status when the run names no
 * failure.
 */
function runResult(run: AnalysisRunResult): ToolResult {
  const { status, bundlePath, files, outputFiles } = run;
  const passed = status === 'completed';
  // Indexes the run's tracking, so that each file's change below can be matched with its own
  // record.
  const tracking = trackingMap(run.tracking);
  return {
    output: runOutput(run),
    label: passed ? '完成可复现统计分析' : '统计分析未通过验证',
    detail: passed ? `已保存 ${outputFiles.length} 个声明成果及完整复现记录。` : (run.failure ?? `运行状态：${status}`),
    kind: 'compute',
    failed: !passed,
    ...(status === 'timed_out' && { failureReason: run.failure }),
    // The files of any other run are there for the model's repair, and no result of the task.
    ...(passed && {
      artifacts: [
        artifactDraft(`${bundlePath}/report.md`, 'markdown', `${run.analysisName} · 运行报告`),
        ...outputFiles.map(({ path }) => artifactDraft(path)),
      ],
    }),
    changes: files.map((file) => trackedChange(tracking, bundleChange(file))),
    artifactRoot: bundlePath,
  };
}

/**
 * One declared output. `required` may be left out, since the path and the description are the
 * members the model must give.
 */
const outputFile = objectSchema(
  {
    path: text('outputs/ 之下的路径，如 tables/anova.csv 或 figures/model-diagnostics.png；子目录须由脚本自行创建'),
    description: text('该产物包含什么，以及如何核验'),
    required: flag('缺少该产物是否使运行失败，默认 true'),
  },
  ['path', 'description'],
);

/** Before the interpreter starts, all that can go wrong is told by the host: arguments, inputs, a missing program. */
function refuseUnstarted(error: unknown): never {
  // An error that says nothing was done is rebuilt from its message as a refusal by the host. An
  // abort keeps its identity so that callers can still tell it from a refusal, and an error from a
  // run already under way is passed on as it is.
  throw isNothingDone(error) && !isAbortError(error) ? nothingDoneError(errorMessage(error)) : error;
}

const runStatisticalAnalysis = defineTool({
  name: 'run_statistical_analysis',
  description: [
    '经用户明确批准后运行通用的 Python 或 R 统计脚本。输入文件会复制到临时目录，脚本按 INPUT_DIR 与 OUTPUT_DIR 约定读取暂存输入、写出声明产物；应用会保存脚本、输入 SHA-256、随机种子、环境、日志、验证报告、Notebook 或 R Markdown 以及复跑脚本，并回读整个运行包核对写后哈希。',
    'inputPaths 填写项目内的相对路径；当前任务的附件直接填写文件名，即使它位于项目之外。两者都会复制到 INPUT_DIR 之下的同名路径。',
    '脚本应为每项结果打印一行：用中文写出效应，再写 p 值、是否显著和方向，例如：施氮使产量提高 1.25 t/ha, p = 0.003, significant: true, direction: "increase"（下降写 "decrease"）。答复审计依据这些行核对结论；答复中的数字按惯例取舍，很小的 p 值写作 p < 0.001。',
    'matplotlib 的中文标签须设置字体：rcParams["font.sans-serif"] = ["Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", "Noto Sans CJK JP"]；用于海报的图请保存为 PNG：matplotlib 和 ggplot2 的 ggsave("x.svg")（svglite）写出的 SVG 无法通过安全校验。',
    '执行计划的结果断言可使用运行包内的相对路径 outputs/<文件名>。工具返回 bundlePath 与产物的完整项目路径后，必须回读真实输出核对数据，或用合适的工具核验图件；不得把运行成功当作已经复核的科研结论。不得编造数据、显著性或结论，必须声明输入、输出、假设和目的。',
  ].join('\n'),
  parameters: objectSchema(
    {
      language: choice(ANALYSIS_LANGUAGES),
      analysisName: text('可读且具体的分析名称'),
      purpose: text('分析目的、统计问题和预期的判断边界'),
      script: text(
        '完整、可运行的脚本。Python 已注入 Path 对象 INPUT_DIR 与 OUTPUT_DIR：用 INPUT_DIR / "输入的项目相对路径" 读取声明的输入，把声明产物写到 OUTPUT_DIR 之下；不得重新定义这两个名称，也不得读取同名环境变量。R 已注入同名的目录字符串，请配合 file.path 使用。绝不能硬编码结果或 p 值',
      ),
      inputPaths: list(text(), '真实输入文件在项目空间内的相对路径，或任务附件的文件名', {
        maxItems: ANALYSIS_LIMITS.MAX_INPUT_FILES,
      }),
      outputFiles: list(outputFile, '脚本可能提交的全部产物；未声明的文件会使验证失败，且不会提交', {
        maxItems: ANALYSIS_LIMITS.MAX_OUTPUT_FILES,
      }),
      assumptions: list(text(), '关于统计模型、试验设计、独立性、分布、缺失值、单位和多重比较的明确假设', {
        maxItems: ANALYSIS_LIMITS.MAX_ASSUMPTIONS,
      }),
      seed: integer('可复现的随机种子，默认 20260811', { minimum: 0, maximum: ANALYSIS_LIMITS.MAX_SEED }),
      timeoutSeconds: integer('最长运行时间，默认 300 秒', {
        minimum: ANALYSIS_LIMITS.MIN_TIMEOUT_SECONDS,
        maximum: ANALYSIS_LIMITS.MAX_TIMEOUT_SECONDS,
      }),
    },
    ['language', 'analysisName', 'purpose', 'script'],
  ),
  card: (args) => ({ label: '等待批准统计分析', kind: 'compute', detail: shownText(args.purpose, '分析目的待核验') }),
  // The order matters: services, arguments, inputs, packages, and the question last. Moving the
  // question up would let the user approve a script that is refused a moment later.
  async prepare(args, { root, services, signal }) {
    const missing = '当前运行环境未启用经批准的统计执行服务。';
    const requestApproval = requireService(services.requestApproval, missing);
    const execute = requireService(services.runStatisticalAnalysis, missing);
    const analysis = readAnalysis(args, services.authorizedAttachments);
    // Looks at the inputs before any interpreter is involved. A path such as `../a.csv`, or a name
    // that neither the project nor the attachments have, ends the call here.
    await withoutEffect(() => checkAnalysisInput(root, analysis)).catch(refuseUnstarted);
    await refuseMissingPackages(analysis, services.inspectAnalysisLanguage);
    // A no ends the call with the same kind of error as a faulty argument, so the refusal is known
    // to have left nothing behind.
    if (!(await requestApproval(approvalDraft(analysis), signal)))
      throw nothingDoneError('用户未授权运行这段统计代码。');
    // Hands on the service already looked up and the analysis already approved, so `run` neither
    // reads the arguments again nor can differ from what the user saw.
    return { execute, analysis };
  },
  // The runner can still find before its start that it cannot begin, for example for want of the
  // program. The same handler then gives the same form of refusal as in `prepare`.
  run: async ({ execute, analysis }, { signal }) => runResult(await execute(analysis, signal).catch(refuseUnstarted)),
});

/**
 * Inspection comes first, as its description asks the model to call it before a run.
 */
export const statisticsTools = [inspectAnalysisRuntime, runStatisticalAnalysis];

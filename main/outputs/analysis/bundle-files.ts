/*
 * Turns a finished run into the files of its bundle, held in memory with their bytes, sizes and
 * hashes. Control enters at bundleFiles, which has each text built from the same FinishedRun, then
 * encodes and hashes the texts and appends the run's own outputs. The builders share no state, so
 * their order matters only for the order of the result. The manifest is itself one of the texts to
 * be hashed, so it records the hashes of inputs and outputs but not those of its sibling texts.
 */
import { release } from 'node:os';
import { ANALYSIS_LANGUAGE_NAMES } from '../../../contracts/analysis.ts';
import { MANIFEST_NAME, MANIFEST_VERSION } from './bundle-layout.ts';
import { jsonText, notebookDocument, rMarkdownDocument } from './companion-documents.ts';
import { SCRIPT_NAMES } from './executed-script.ts';
import type { AnalysisRunFile, BundleFile, FinishedRun, HashedFile } from './records.ts';
import { rerunScript, rerunShellScript } from './rerun-scripts.ts';
import { hashedFile } from './staging.ts';

const COMPANIONS = {
  python: { name: 'analysis.ipynb', write: notebookDocument },
  r: { name: 'analysis.Rmd', write: rMarkdownDocument },
};

/**
 * Leaves `content` behind. Passing a BundleFile straight to the manifest would make JSON.stringify
 * write out its whole Buffer.
 */
export function fileRecord({ path, bytes, sha256, kind }: BundleFile): AnalysisRunFile {
  return { path, bytes, sha256, kind };
}

function manifestText(run: FinishedRun): string {
  // readSummary in the listing reads these members back and skips a bundle whose schemaVersion or
  // id doesn't fit, so renaming one here must be matched there. An undefined failure leaves no key
  // at all, while a null exit code is kept as null.
  return jsonText({
    schemaVersion: MANIFEST_VERSION,
    id: run.id,
    analysisName: run.analysisName,
    purpose: run.purpose,
    language: run.language,
    status: run.status,
    failure: run.failure,
    startedAt: run.startedAt,
    completedAt: run.completedAt,
    durationMs: run.durationMs,
    seed: run.seed,
    timeoutSeconds: run.timeoutSeconds,
    exitCode: run.captured.code,
    timedOut: run.captured.timedOut,
    aborted: run.captured.aborted,
    runtime: run.runtime,
    inputs: run.inputs,
    outputs: run.outputs.map(fileRecord),
    outputDeclarations: run.outputDeclarations,
    assumptions: run.assumptions,
    validationErrors: run.validationErrors,
    warnings: run.warnings,
    execution: {
      cwd: 'temporary staging directory',
      script: SCRIPT_NAMES[run.language],
      inputDirectory: 'temporary copy of declared inputs',
      outputDirectory: 'temporary declared-output directory',
    },
    limitations: [
      'Quillfen 对项目文件采用暂存与声明产物提交，但经用户批准的统计代码并非操作系统级沙箱。',
      '运行清单只证明本次执行环境、输入和产物，不替代统计假设检验与科研解释复核。',
    ],
  });
}

function environmentText({ inspectedAt, runtime, command }: FinishedRun): string {
  // The "package." prefix keeps a package called "version" or "platform" from replacing the fact
  // of that name, as the spread comes last. A package without a version is written as "missing".
  const facts = {
    inspected_at: inspectedAt,
    platform: process.platform,
    arch: process.arch,
    os_release: release(),
    language: runtime.language,
    command,
    prefix_arguments: runtime.prefixArguments.join(' '),
    version: runtime.version ?? '',
    ...Object.fromEntries(runtime.packages.map(({ name, version }) => [`package.${name}`, version ?? 'missing'])),
  };
  return Object.entries(facts)
    .map(([key, value]) => `${key}=${value}\n`)
    .join('');
}

/**
 * Counted in UTF-16 units after trailing blanks are cut: 20,000 are shown whole, 20,001 lose the
 * last one and add the pointer to stdout.txt.
 */
const MAX_REPORTED_OUTPUT = 20_000;

/** Indented, since a program may print any fence. */
const codeBlock = (text: string) => text.replace(/^/gm, '    ');

function reportText(run: FinishedRun): string {
  // An empty list still gives one bullet, holding `none`. The sentence that validation passed is
  // therefore printed exactly when validationErrors is empty, whatever the status.
  const list = (items: string[], none = '') =>
    (items.length > 0 ? items : [none]).map((item) => `- ${item}`).join('\n');
  const amount = (files: HashedFile[]) =>
    `${files.length} 个文件（${files.reduce((sum, { bytes }) => sum + bytes, 0)} B）`;
  // A failure that is also a validation error is left to the validation section, so that the
  // report doesn't give it twice.
  const cause = run.validationErrors.includes(run.failure ?? '') ? undefined : run.failure;
  const printed = run.captured.stdout.trimEnd();
  const blocks = [
    `# ${run.analysisName} — 统计运行报告`,
    list([
      `状态：${run.status}`,
      `语言：${ANALYSIS_LANGUAGE_NAMES[run.language]}`,
      `用途：${run.purpose}`,
      `随机种子：${run.seed}`,
      `运行时：${run.runtime.version ?? '未知'}`,
      `退出码：${run.captured.code ?? '未知'}`,
      `用时：${run.durationMs} ms`,
      `输入：${amount(run.inputs)}`,
      `已提交输出：${amount(run.outputs)}`,
    ]),
    ...(cause ? ['## 失败原因', codeBlock(cause)] : []),
    ...(printed ? ['## 程序输出', codeBlock(printed.slice(0, MAX_REPORTED_OUTPUT))] : []),
    ...(printed.length > MAX_REPORTED_OUTPUT ? ['其余输出见同一目录的 stdout.txt。'] : []),
    '## 验证',
    list(
      run.validationErrors.map((error) => `失败：${error}`),
      '声明产物、文件类型、路径与体积校验通过。',
    ),
    '## 假设',
    list(run.assumptions, '未显式提供分析假设。'),
    '## 复核边界',
    '本报告不自动生成科研结论。请结合产物、模型诊断、效应量、置信区间、试验设计和领域知识复核。',
  ];
  // The blank line between blocks is needed: Markdown would read an indented line directly below a
  // paragraph as more of that paragraph, not as code.
  return `${blocks.join('\n\n')}\n`;
}

export async function bundleFiles(run: FinishedRun): Promise<BundleFile[]> {
  const companion = COMPANIONS[run.language];
  const texts: [path: string, kind: BundleFile['kind'], text: string][] = [
    [SCRIPT_NAMES[run.language], 'script', run.executedScript],
    [companion.name, 'notebook', companion.write(run)],
    [MANIFEST_NAME, 'manifest', manifestText(run)],
    ['stdout.txt', 'log', run.captured.stdout],
    ['stderr.txt', 'log', run.captured.stderr],
    ['environment.txt', 'report', environmentText(run)],
    ['report.md', 'report', reportText(run)],
    ['rerun.ps1', 'rerun', rerunScript(run)],
    ['rerun.sh', 'rerun', rerunShellScript(run)],
  ];
  // The hash is taken from the very buffer that is kept as content, so the record and the bytes
  // can't differ. The size counts UTF-8 bytes, not characters.
  const records = texts.map(async ([path, kind, text]) => {
    const content = Buffer.from(text);
    return { ...(await hashedFile(path, content)), kind, content };
  });
  // Promise.all keeps the order of `texts`, whichever hash is ready first, and one failed hash
  // fails the whole bundle. The outputs already carry their content and hashes.
  return [...(await Promise.all(records)), ...run.outputs];
}

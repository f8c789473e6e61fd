/*
 * Runs one Python or R script for a statistical analysis and saves what came of it as a bundle
 * below the workspace root. `runStatisticalAnalysis` creates a staging folder and passes it
 * through `stageRun`, `execute` and `examine`; `commit` then writes the bundle and shapes the
 * result for the caller. Each step takes the record that an earlier one returned and adds to it,
 * from a staged run to a finished one. The staging folder is removed at the end, on success and
 * failure alike.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AnalysisLanguage } from '../../../contracts/analysis.ts';
import { errorMessage, markNothingDone } from '../../../contracts/errors.ts';
import { resolveWorkspaceMutationTarget } from '../../workspace/workspace.ts';
import { commitBundle } from './bundle-commit.ts';
import { bundleFiles, fileRecord } from './bundle-files.ts';
import { RUNS_FOLDER, runIdentifier, slug } from './bundle-layout.ts';
import { pythonScript, rScript, SCRIPT_NAMES } from './executed-script.ts';
import { locateInputs } from './input-files.ts';
import { type CapturedProcess, captureProcess } from './process-capture.ts';
import type { AnalysisRunResult, ChangeServices, FinishedRun, StagedRun } from './records.ts';
import { type AnalysisRunInput, readAnalysisRequest } from './run-input.ts';
import { type InterpreterSettings, inspectLanguage } from './runtime-discovery.ts';
import { collectOutputs, createStaging, removeStaging, type Staging, stageInputs } from './staging.ts';

/**
 * Counted from the end of stderr, whereas the previews below are cut from the start of their text.
 */
const MAX_FAILURE_CHARS = 2_000;
const [STDOUT_PREVIEW_CHARS, STDERR_PREVIEW_CHARS] = [20_000, 10_000];
const NO_OUTPUTS_WARNING = '本次分析未声明成果文件，仅保存脚本、日志与运行清单。';

interface Launch {
  script: (userScript: string, seed: number) => string;
  options: string[];
  variables: (seed: string) => Record<string, string>;
}

/**
 * The key type demands an entry for each `AnalysisLanguage`, so a new language does not compile
 * until it is added here. `--vanilla` keeps R from loading user profiles or a saved workspace,
 * which could change a result.
 */
const LAUNCHES: Record<AnalysisLanguage, Launch> = {
  python: {
    script: pythonScript,
    options: [],
    // UTF-8, since "m²" can't be printed in GBK; unbuffered, so that a run which is killed leaves its log.
    variables: (seed) => ({
      PYTHONHASHSEED: seed,
      MPLBACKEND: 'Agg',
      PYTHONIOENCODING: 'utf-8',
      PYTHONUNBUFFERED: '1',
    }),
  },
  r: { script: rScript, options: ['--vanilla'], variables: () => ({}) },
};

const elapsedSince = (time: string) => Date.now() - Date.parse(time);

/**
 * The note comes on top of `maximum`: a stdout of 20,001 characters gives 20,000 and then the
 * note.
 */
function preview(text: string, maximum: number): string {
  return text.length <= maximum ? text : `${text.slice(0, maximum)}\n[预览已截断]`;
}

/**
 * The caller marks any rejection from here as nothing done, so a step that runs the user's script
 * must not be moved into this function.
 */
async function stageRun(
  root: string,
  input: AnalysisRunInput,
  settings: InterpreterSettings,
  staging: Staging,
): Promise<StagedRun> {
  // Taken before the request is read and the runtime inspected, so the run's `durationMs` includes
  // both.
  const startedAt = new Date().toISOString();
  const request = readAnalysisRequest(input);
  const runtime = await inspectLanguage(request.language, settings);
  // Testing `command` as well narrows it to a string for the record returned below.
  if (!runtime.available || !runtime.command) throw new Error(runtime.error);
  const inspectedAt = new Date().toISOString();
  const id = runIdentifier();
  const bundlePath = `${RUNS_FOLDER}/${slug(request.analysisName)}/${id}`;
  // A script must not run when its bundle has nowhere to go.
  await resolveWorkspaceMutationTarget(root, bundlePath);
  const inputs = await stageInputs(root, await locateInputs(root, request), staging);
  const executedScript = LAUNCHES[request.language].script(request.script, request.seed);
  // `execute` builds the same path from the folder and `SCRIPT_NAMES`, so both places must agree.
  await writeFile(join(staging.folder, SCRIPT_NAMES[request.language]), executedScript);
  return {
    ...request,
    id,
    bundlePath,
    startedAt,
    inspectedAt,
    runtime,
    command: runtime.command,
    inputs,
    executedScript,
  };
}

/** An interpreter that can't be started is an outcome like any other. */
function execute(run: StagedRun, staging: Staging, signal?: AbortSignal): Promise<CapturedProcess> {
  const { language } = run;
  const { options, variables } = LAUNCHES[language];
  // The script path stands last, because an interpreter hands whatever follows it to the script as
  // arguments. For R the order is prefix, `--vanilla`, path.
  const args = [...run.runtime.prefixArguments, ...options, join(staging.folder, SCRIPT_NAMES[language])];
  const seed = String(run.seed);
  const env = {
    QUILLFEN_INPUT_DIR: staging.inputs,
    QUILLFEN_OUTPUT_DIR: staging.outputs,
    QUILLFEN_RANDOM_SEED: seed,
    ...variables(seed),
  };
  const timeoutMs = run.timeoutSeconds * 1000;
  // A rejection becomes a capture with `code` null and the error as stderr, so `verdict` reports
  // `failed` with that message unless the signal was aborted.
  return captureProcess(run.command, args, { cwd: staging.folder, env, language, timeoutMs, signal }).catch(
    (error: unknown) => ({
      code: null,
      stdout: '',
      stderr: errorMessage(error),
      timedOut: false,
      aborted: signal?.aborted ?? false,
      durationMs: elapsedSince(run.startedAt),
    }),
  );
}

/**
 * The order of the checks decides the status. Cancellation wins over a timeout, and both come
 * before the exit code, since a process that was stopped would otherwise count as a plain failure.
 */
function verdict(
  run: StagedRun,
  captured: CapturedProcess,
  validationErrors: string[],
): Pick<FinishedRun, 'status' | 'failure'> {
  if (captured.aborted) return { status: 'cancelled', failure: '统计运行已随任务停止。' };
  if (captured.timedOut)
    return { status: 'timed_out', failure: `统计运行超过 ${run.timeoutSeconds} 秒，已终止进程树。` };
  if (captured.code === 0 && validationErrors.length === 0) return { status: 'completed' };
  // The error stands at the end, behind any number of warnings. What is missing after a crash is only its consequence.
  const lastWords = captured.code === 0 ? '' : captured.stderr.trim().slice(-MAX_FAILURE_CHARS);
  // `||` also skips empty texts. Exit code 0 with a validation error shows that error; exit code 3
  // with a blank stderr and no validation error shows the code itself.
  const failure = lastWords || validationErrors[0] || `统计运行退出码：${captured.code ?? '未知'}`;
  return { status: 'failed', failure };
}

async function examine(run: StagedRun, captured: CapturedProcess, staging: Staging): Promise<FinishedRun> {
  // Runs whatever the outcome was, so a cancelled or crashed run also has its outputs looked at.
  const { outputs, validationErrors } = await collectOutputs(staging, run.outputDeclarations);
  // One clock reading serves both fields, so `durationMs` equals `completedAt` minus `startedAt`.
  const completedAt = new Date();
  return {
    ...run,
    ...verdict(run, captured, validationErrors),
    captured,
    outputs,
    validationErrors,
    warnings: run.outputDeclarations.length === 0 ? [NO_OUTPUTS_WARNING] : [],
    completedAt: completedAt.toISOString(),
    durationMs: completedAt.getTime() - Date.parse(run.startedAt),
  };
}

async function commit(root: string, run: FinishedRun, services: ChangeServices): Promise<AnalysisRunResult> {
  // File paths are relative to the bundle until here. The prefix makes them relative to the
  // workspace, for the commit and the returned records alike.
  const bundle = (await bundleFiles(run)).map((file) => ({ ...file, path: `${run.bundlePath}/${file.path}` }));
  const tracking = await commitBundle(root, bundle, services);
  const files = bundle.map(fileRecord);
  return {
    id: run.id,
    status: run.status,
    language: run.language,
    analysisName: run.analysisName,
    purpose: run.purpose,
    bundlePath: run.bundlePath,
    startedAt: run.startedAt,
    completedAt: run.completedAt,
    durationMs: run.durationMs,
    seed: run.seed,
    exitCode: run.captured.code,
    runtime: run.runtime,
    files,
    outputFiles: files.filter(({ kind }) => kind === 'output'),
    validationErrors: run.validationErrors,
    warnings: run.warnings,
    tracking,
    failure: run.failure,
    stdoutPreview: preview(run.captured.stdout, STDOUT_PREVIEW_CHARS),
    stderrPreview: preview(run.captured.stderr, STDERR_PREVIEW_CHARS),
  };
}

/**
 * Whatever goes wrong in the script is a result, and its bundle is written all the same. A failure before the
 * interpreter starts is marked `nothingDone`; a later one never is, since the script has run.
 */
export async function runStatisticalAnalysis(
  root: string,
  input: AnalysisRunInput,
  services: ChangeServices = {},
  settings: InterpreterSettings = {},
  signal?: AbortSignal,
): Promise<AnalysisRunResult> {
  // Attached only to the two steps before the interpreter starts; errors from later steps pass
  // through unmarked.
  const refuse = (error: unknown) => Promise.reject(markNothingDone(error));
  const staging = await createStaging().catch(refuse);
  try {
    const run = await stageRun(root, input, settings, staging).catch(refuse);
    const captured = await execute(run, staging, signal);
    // The `await` is needed: with a bare `return`, `finally` would remove the staging folder while
    // the commit is still under way.
    return await commit(root, await examine(run, captured, staging), services);
  } finally {
    await removeStaging(staging);
  }
}

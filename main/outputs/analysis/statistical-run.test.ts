/*
 * Runs whole analyses in throwaway projects and judges them by the returned result, the bundle on
 * disk and the listing of runs. `project` builds a workspace with one CSV and returns functions
 * bound to it, so the tests share no project files. Its `rerun` deletes a bundle's outputs and
 * lets the bundle's own scripts make them again. Environment variables are shared by the whole
 * process, so they are changed through `setVariable`, which restores them when the test ends.
 * Request reading, folder names, rerun scripts and the listing are also checked without an
 * interpreter.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { isNothingDone } from '../../../contracts/errors.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { toolWorkspace } from '../../tools/testing.ts';
import { type AnalysisRunInput, listAnalysisRuns, runStatisticalAnalysis } from '../analysis-runtime.ts';
import { hasProgram, runProgram, TRIAL_CSV } from '../testing.ts';
import { slug } from './bundle-layout.ts';
import { rerunScript, rerunShellScript } from './rerun-scripts.ts';
import { readAnalysisRequest } from './run-input.ts';

/** Debian's own, which sees the packaged numpy. */
const PYTHON = '/usr/bin/python3';
/**
 * The colon and blank in the name must not reach the folder, which becomes 产量-分析. With `pass` and
 * no declared outputs this is the smallest run that can succeed.
 */
const BASE = { language: 'python', analysisName: '产量: 分析', purpose: '比较处理', script: 'pass' };
/**
 * A description is compulsory, so every declaration gets a short one.
 */
const declared = (...paths: string[]) => paths.map((path) => ({ path, description: '表' }));

function project() {
  const { root, services } = toolWorkspace({ '数据/试验.csv': TRIAL_CSV });
  // The test's fields come last and so win over those of `BASE`.
  const run = (input: AnalysisRunInput, signal?: AbortSignal) =>
    runStatisticalAnalysis(root, { ...BASE, ...input }, services, { pythonPath: PYTHON }, signal);
  const read = (...path: string[]) => readFileSync(join(root, ...path), 'utf8');
  /** Runs one of the bundle's scripts in an empty environment, after its outputs are gone. */
  async function rerun(bundlePath: string, command = 'sh', ...args: string[]): Promise<void> {
    const bundle = join(root, bundlePath);
    // There is no `force`, so this throws if the run left no outputs. Whatever is read afterwards
    // was written by the rerun.
    rmSync(join(bundle, 'outputs'), { recursive: true });
    // Arguments replace `rerun.sh` altogether. Only PATH is passed on, so a script that leaned on
    // the locale or another variable of this process would show it here.
    await runProgram(command, args.length > 0 ? args : ['rerun.sh'], { cwd: bundle, env: { PATH: process.env.PATH } });
  }
  return { root, services, run, read, rerun };
}

function setVariable(name: string, value: string): void {
  vi.stubEnv(name, value);
  // Takes back all stubbed variables, not just this one, and does so even if the test fails.
  onTestFinished(() => void vi.unstubAllEnvs());
}

describe('the input', () => {
  test('is normalised', () => {
    // Two spellings of one file, which must come out as a single path.
    const inputPaths = ['data/a.csv', '.\\data\\a.csv'];
    // The outputs prefix is recognised in any letter case and rewritten in lower case. Only the
    // first one is the prefix: `outputs/outputs/b` keeps its inner folder.
    const outputFiles = [{ path: 'OUTPUTS/t/a.csv', description: ' 表 ', unit: 't' }, ...declared('outputs/outputs/b')];
    // A seed that is not whole gives way to the fixed 20260811, and 4000 seconds are cut to 1800;
    // neither is refused.
    expect(readAnalysisRequest({ ...BASE, inputPaths, outputFiles, seed: 3.5, timeoutSeconds: 4000 })).toMatchObject({
      inputPaths: ['data/a.csv'],
      outputDeclarations: [
        { path: 'outputs/t/a.csv', description: '表', unit: 't', required: true },
        { path: 'outputs/outputs/b' },
      ],
      seed: 20260811,
      timeoutSeconds: 1800,
    });
  });

  // Row two has two faults and shows that the assumptions are checked before the paths. In row
  // five `a.csv` gains the prefix and then differs from `outputs/A.csv` in letter case only, which
  // counts as the same file.
  test.each([
    [{ analysisName: '名'.repeat(121) }, '分析名称不能为空且不能超过 120 个字符。'],
    [{ inputPaths: ['../notes.txt'], assumptions: [1] }, 'assumptions 必须是字符串数组。'],
    [{ inputPaths: ['../notes.txt'] }, '分析文件路径无效：../notes.txt'],
    [{ inputPaths: ['/etc/hosts'] }, '分析文件路径必须是项目空间内的相对路径。'],
    [{ outputFiles: declared('a.csv', 'outputs/A.csv') }, '声明的分析输出文件存在重复路径。'],
    [{ outputFiles: [{ path: 'a', description: ' ' }] }, '每个分析输出都必须提供不超过 500 字的用途说明。'],
  ])('%j is refused before anything is done', async (input, message) => {
    // `nothingDone` tells the caller that the project is untouched.
    await expect(project().run(input)).rejects.toMatchObject({ message, nothingDone: true });
  });
});

describe.skipIf(!hasProgram(PYTHON, '-c', 'import numpy'))('a Python run', () => {
  test('is seeded, committed as one change, listed, and gives the same table again', async () => {
    const { root, run, read, rerun } = project();
    // If the run kept this setting, the script's Chinese output would not arrive as UTF-8 and the
    // preview below would differ.
    setVariable('PYTHONIOENCODING', 'gbk');
    // Python accepts a `__future__` import only ahead of other statements, so whatever the run
    // adds must go after this one, which spans two lines and shares the second with another
    // import. `random`, `os`, `INPUT_DIR` and `OUTPUT_DIR` are used without being defined here, so
    // the run has to supply them.
    const script = `"""产量"""\n# 注释\nfrom __future__ import (annotations,\n  division); import numpy
rows = (INPUT_DIR / "数据/试验.csv").read_text("utf-8").splitlines()
(OUTPUT_DIR / "Table.CSV").write_text(f"{len(rows)},{random.random()},{numpy.random.rand()},{hash('a')}")
print("面积 m²", os.getcwd())`;
    // The script writes `Table.CSV`, which must match this declaration despite its case.
    // `extra.png` is never written, and being optional it causes no error.
    const outputFiles = [...declared('table.csv'), { path: 'extra.png', description: '图', required: false }];
    const result = await run({ script, inputPaths: ['数据/试验.csv'], outputFiles, seed: 7 });
    const { bundlePath, files, tracking, stdoutPreview } = result;

    expect(result).toMatchObject({
      status: 'completed',
      exitCode: 0,
      failure: undefined,
      validationErrors: [],
      warnings: [],
    });
    expect(bundlePath).toMatch(/^analysis-runs\/产量-分析\/\d{8}T\d{6}Z-[\da-f]{8}$/);
    // The order matters too. The file keeps the case the script gave it, and the inputs are not
    // copied into the bundle.
    expect(files.map(({ path }) => path.slice(bundlePath.length + 1)).join(' ')).toBe(
      'analysis.py analysis.ipynb manifest.json stdout.txt stderr.txt environment.txt report.md rerun.ps1 rerun.sh outputs/Table.CSV',
    );
    // One tracked change for each file, in the same order and with the same content hash.
    expect(tracking.map(({ afterSha256 }) => afterSha256)).toEqual(files.map(({ sha256 }) => sha256));
    expect(stdoutPreview).toMatch(/^面积 m² .*quillfen-analysis-/);
    // The script printed its working folder; cutting off the label leaves that path, and the
    // staging folder must be gone by now.
    expect(existsSync(stdoutPreview.trim().slice('面积 m² '.length))).toBe(false);
    // Four leading blanks make the output a Markdown code block, so nothing in it is read as
    // markup.
    expect(read(bundlePath, 'report.md')).toContain(`## 程序输出\n\n    ${stdoutPreview.trim()}\n`);

    const inputs = [{ path: '数据/试验.csv', bytes: Buffer.byteLength(TRIAL_CSV) }];
    // Arrays must match in length, so this also proves that there is exactly one input and one
    // output.
    expect(JSON.parse(read(bundlePath, 'manifest.json'))).toMatchObject({
      seed: 7,
      inputs,
      outputs: [{ path: 'outputs/Table.CSV' }],
    });
    const notebook = JSON.parse(read(bundlePath, 'analysis.ipynb'));
    expect(notebook.cells[4].source.join('')).toBe(read(bundlePath, 'analysis.py'));
    expect(read(bundlePath, 'environment.txt')).toMatch(/^package\.numpy=\d/m);
    expect(await listAnalysisRuns(root)).toMatchObject([
      { id: result.id, bundlePath, status: 'completed', outputs: 1 },
    ]);

    // The table holds a value from `random`, one from numpy and the hash of a text. Python varies
    // text hashes from process to process unless the hash seed is fixed, so equal tables mean that
    // all three were seeded again.
    const table = read(bundlePath, 'outputs/Table.CSV');
    await rerun(bundlePath);
    expect(read(bundlePath, 'outputs/Table.CSV')).toBe(table);
  });

  // Columns are script, reported failure and number of outputs kept. A stray file does not cost
  // the declared one its place. `65 << 20` is 65 MiB, just over the limit of 64. In row five the
  // output is missing too, but the script's own message comes first. The last row writes 50,001
  // characters, of which the final 2,000 are kept: 1,999 times w and the 错.
  test.each([
    ['for name in "a.csv", "extra.png": (OUTPUT_DIR / name).touch()', '脚本生成了未声明输出：extra.png', 1],
    ['pass', '缺少必需输出：outputs/a.csv', 0],
    ['(OUTPUT_DIR / "a.csv").symlink_to("/etc/hosts")', '输出包含符号链接，已拒绝提交：a.csv', 0],
    ['open(OUTPUT_DIR / "a.csv", "w").truncate(65 << 20)', '输出超过 64 MB：outputs/a.csv', 0],
    ['print("F = 37.7"); raise SystemExit("缺少列")', '缺少列', 0],
    ['(OUTPUT_DIR / "a.csv").touch(); os._exit(3)', '统计运行退出码：3', 1],
    ['(OUTPUT_DIR / "a.csv").touch(); raise SystemExit("w" * 50000 + "错")', `${'w'.repeat(1999)}错`, 1],
  ])('fails with its bundle: %s', async (script, failure, outputs) => {
    const { root, run, read } = project();
    const result = await run({ script, outputFiles: declared('a.csv') });
    expect(result).toMatchObject({ status: 'failed', failure });
    expect(read(result.bundlePath, 'report.md')).toContain(failure);
    // The preview is cut as well, to about 10,000 characters.
    expect(result.stderrPreview.length).toBeLessThan(10_010);
    expect(await listAnalysisRuns(root)).toMatchObject([{ status: 'failed', failure, outputs }]);
  });

  test('that is stopped keeps its log, and one that is too slow is ended', async () => {
    const { root, run } = project();
    // Lies in the project and not in the staging folder, whose path the test does not know.
    const marker = join(root, 'started');
    // The text is printed before the marker appears, so it must be in the log of the stopped run.
    // That holds only if Python does not keep it in a buffer, which a kill would discard.
    // `JSON.stringify` serves to quote the path for Python.
    const script = `import time; print("开始"); Path(${JSON.stringify(marker)}).touch(); time.sleep(60)`;
    const stop = new AbortController();
    // The two runs share one project at the same time. The second asks for 2 seconds and gets the
    // minimum of 5, as its message shows.
    const runs = Promise.all([
      run({ script }, stop.signal),
      run({ script: 'import time; time.sleep(60)', timeoutSeconds: 2 }),
    ]);
    // Stopping any earlier could hit the run before the script had printed anything.
    await vi.waitFor(() => expect(existsSync(marker)).toBe(true), 25_000);
    stop.abort();
    expect(await runs).toMatchObject([
      {
        status: 'cancelled',
        failure: '统计运行已随任务停止。',
        exitCode: null,
        warnings: [expect.stringContaining('未声明成果文件')],
        stdoutPreview: '开始\n',
      },
      { status: 'timed_out', failure: '统计运行超过 5 秒，已终止进程树。' },
    ]);
  });

  test('leaves a notebook that runs where it lies', async () => {
    const { run, read, rerun } = project();
    const script = '(OUTPUT_DIR / "a.csv").write_bytes((INPUT_DIR / "数据/试验.csv").read_bytes())';
    const { bundlePath } = await run({ script, inputPaths: ['数据/试验.csv'], outputFiles: declared('a.csv') });
    // Started directly, without `rerun.sh`. The bundle holds no inputs, so the script has to find
    // the project's file from where it lies itself.
    await rerun(bundlePath, PYTHON, 'analysis.py');
    expect(read(bundlePath, 'outputs/a.csv')).toBe(TRIAL_CSV);
  });

  test('with a missing input has done nothing and leaves no staging folder', async () => {
    const { run } = project();
    const temporary = temporaryFolder();
    // `tmpdir()` reads this variable on POSIX systems, so the staging folder is made inside the
    // empty folder and would be seen if it stayed.
    setVariable('TMPDIR', temporary);
    await expect(run({ inputPaths: ['数据/试验.csv', '缺失.csv'] })).rejects.toMatchObject({ nothingDone: true });
    expect(readdirSync(temporary)).toEqual([]);
  });

  test('whose commit fails is taken back, but does not count as never run', async () => {
    const { root, services } = project();
    // Only the last step fails: the script has run and its results are being committed.
    const failing = { ...services, finalizeChangeSet: () => Promise.reject(new Error('磁盘已满')) };
    const error: unknown = await runStatisticalAnalysis(root, BASE, failing, { pythonPath: PYTHON }).catch(
      (thrown: unknown) => thrown,
    );
    // The error passes through unchanged but is not marked as nothing done, because the script did
    // run.
    expect([String(error), isNothingDone(error)]).toEqual(['Error: 磁盘已满', false]);
    // The one file left is the CSV of the project; empty folders are not counted.
    expect(readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())).toHaveLength(
      1,
    );
  });

  test('that breaks off while its results are written is not listed', async () => {
    const { root, services } = project();
    const blocked = async (paths: string[]) => {
      const capture = await services.beginChangeSet(paths);
      // A folder now stands where the last file of the change should be written, so that write
      // must fail partway through the bundle.
      mkdirSync(join(root, paths.at(-1) ?? ''), { recursive: true });
      return capture;
    };
    await expect(
      runStatisticalAnalysis(root, BASE, { beginChangeSet: blocked }, { pythonPath: PYTHON }),
    ).rejects.toThrow('普通文件');
    // The bundle was begun but never finished, and the listing must not show it.
    expect(await listAnalysisRuns(root)).toEqual([]);
  });
});

test.skipIf(!hasProgram('Rscript', '--version'))(
  'R reads a Chinese script without a locale, in the run and in the rerun',
  async () => {
    const { run, read, rerun } = project();
    // In the C locale R would not take the Chinese names in the script as UTF-8, so the run has to
    // set a locale of its own.
    setVariable('LC_ALL', 'C');
    // Column names, paths and variables are all Chinese, and `runif` adds a random number that
    // only the same seed repeats.
    const script = `数据 <- read.csv(file.path(INPUT_DIR, "数据/试验.csv"))
write.csv(data.frame(均值 = mean(数据$产量), 抽样 = runif(1)), file.path(OUTPUT_DIR, "均值.csv"))`;
    const { status, bundlePath } = await run({
      language: 'r',
      script,
      inputPaths: ['数据/试验.csv'],
      outputFiles: declared('均值.csv'),
    });
    expect(status).toBe('completed');
    // The closing fence follows the script directly, so the saved script must end in a newline.
    expect(read(bundlePath, 'analysis.Rmd')).toContain(`\`\`\`{r}\n${read(bundlePath, 'analysis.R')}\`\`\`\n`);
    const table = read(bundlePath, 'outputs/均值.csv');
    // `rerun.sh` gets nothing but PATH and has to arrange the locale itself.
    await rerun(bundlePath);
    expect(read(bundlePath, 'outputs/均值.csv')).toBe(table);
    // Here the script runs without `rerun.sh`, so the locale is given on the command line.
    await rerun(bundlePath, 'env', 'LC_ALL=C.UTF-8', 'Rscript', 'analysis.R');
    expect(read(bundlePath, 'outputs/均值.csv')).toBe(table);
  },
  90_000,
);

// A run of separators and blanks becomes a single hyphen, with none left at the end. A name of
// dots and blanks alone falls back to `analysis`, and a long one is cut to 60 characters.
test.each([
  ['  土壤/氮肥: 试验?  ', '土壤-氮肥-试验'],
  ['氮肥：对照', '氮肥-对照'],
  ['. .. ', 'analysis'],
  ['名'.repeat(80), '名'.repeat(60)],
])('the runs of %j lie in %j', (name, folder) => {
  expect(slug(name)).toBe(folder);
});

test('rerun scripts quote the interpreter', () => {
  const rerun = {
    language: 'python' as const,
    command: "C:\\张's\\py.exe",
    runtime: { prefixArguments: ['-3'] },
    seed: 7,
  };
  // Windows PowerShell takes a script without a byte order mark to be in the system's code page,
  // which would garble the 张 in the path.
  expect(rerunScript(rerun)).toMatch(/^\ufeffparam/);
  // PowerShell writes a single quote inside single quotes twice.
  expect(rerunScript(rerun)).toContain(`\r\n& 'C:\\张''s\\py.exe' '-3' "$PSScriptRoot\\analysis.py"\r\n`);
  // A POSIX shell has no escape inside single quotes, so the text is closed, an escaped quote
  // added and the text opened again.
  expect(rerunShellScript(rerun)).toContain(`\nexec 'C:\\张'\\''s\\py.exe' '-3' "$SCRIPT_DIR/analysis.py"\n`);
});

test('the listing skips what is damaged or foreign and puts the latest first', async () => {
  // The given fields come last, so that one manifest can replace the schema version with 2.
  const manifest = (fields: object) => JSON.stringify({ schemaVersion: 1, ...fields });
  const root = temporaryFolder({
    'analysis-runs/甲/1/manifest.json': manifest({ id: 'old', startedAt: '2026-01', status: 'running' }),
    'analysis-runs/乙/2/manifest.json': manifest({
      id: 'new',
      startedAt: '2026-02',
      status: 'timed_out',
      language: 'r',
    }),
    'analysis-runs/乙/3/manifest.json': manifest({ id: 'later', schemaVersion: 2 }),
    'analysis-runs/乙/4/manifest.json': '{',
    'analysis-runs/乙/5/report.md': '',
  });
  // A link to a folder of runs: following it would list the run `old` twice.
  symlinkSync('甲', join(root, 'analysis-runs/link'));
  const outside = temporaryFolder({ 'manifest.json': manifest({ id: 'outside' }) });
  // The only manifest of this bundle is a link out of the project, so it must not be read.
  symlinkSync(join(outside, 'manifest.json'), join(root, 'analysis-runs/乙/5/manifest.json'));
  // `old` names no language and counts as Python, takes its name from its folder, and is shown as
  // failed because its manifest still says running.
  expect(await listAnalysisRuns(root)).toMatchObject([
    { id: 'new', language: 'r', status: 'timed_out', bundlePath: 'analysis-runs/乙/2' },
    { id: 'old', analysisName: '甲', language: 'python', status: 'failed', durationMs: 0, outputs: 0 },
  ]);
  // A limit of 0 is raised to 1.
  expect(await listAnalysisRuns(root, 0)).toHaveLength(1);
  // A project without an `analysis-runs` folder has an empty listing, not an error.
  expect(await listAnalysisRuns(temporaryFolder())).toEqual([]);
});

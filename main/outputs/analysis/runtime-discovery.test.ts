/*
 * Checks interpreter discovery, process capture and the cleaned locale, for the most part by
 * starting real child processes. Shell scripts in a temporary folder pose as Python, R, where.exe
 * and the Windows launcher. `machineWith` puts that folder first on the PATH of a host object, and
 * the discovery functions work on that host instead of the real process, so Windows behaviour can
 * be tried on a POSIX machine. Tests whose programs are not installed are skipped.
 */
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { hasProgram } from '../testing.ts';
import { automaticPythonCandidates } from './interpreter-search.ts';
import { captureProcess, cleanRuntimeEnvironment, MAX_CAPTURE_CHARS } from './process-capture.ts';
import { inspectAnalysisRuntime, inspectPython, inspectR } from './runtime-discovery.ts';

/**
 * Asks for `which` as well as `sh`, because the fake where.exe below calls it.
 */
const hasShell = hasProgram('sh', '-c', 'which sh');

/** A machine whose search path begins with the given shell scripts. */
function machineWith(programs: Record<string, string>, platform: NodeJS.Platform = 'linux') {
  const folder = temporaryFolder(
    Object.fromEntries(Object.entries(programs).map(([name, body]) => [name, `#!/bin/sh\n${body}`])),
  );
  // Discovery starts these files as programs, so they need the executable bit.
  for (const name of Object.keys(programs)) chmodSync(join(folder, name), 0o755);
  // The real PATH stays behind the folder, so scripts still find `which`, and a name that is not
  // faked falls through to the machine's own program. A test that needs a broken interpreter must
  // therefore fake it. The separator is a colon even for win32, since the scripts run under a
  // POSIX shell.
  return { folder, platform, env: { PATH: `${folder}:${process.env.PATH}` } };
}

/**
 * The banner stands for start-up output, which `readPythonProbe` must pass over to reach the JSON
 * on the last line.
 */
const python = (version: string, ...packages: string[]) =>
  `echo banner; echo '${JSON.stringify({ version, packages: Object.fromEntries(packages.map((name) => [name, '1.0'])) })}'`;

test.skipIf(!hasProgram('python3', '-V') || !hasProgram('Rscript', '--version'))(
  'the real interpreters answer their probes',
  async () => {
    // A path of blanks counts as unset, hence `custom: false`.
    const { python, r } = await inspectAnalysisRuntime({ pythonPath: '  ' });
    expect(python).toMatchObject({ available: true, custom: false, version: expect.stringMatching(/^3\.\d+/) });
    expect(r).toMatchObject({ available: true, version: expect.stringMatching(/^\d+\.\d+\.\d+$/) });
    // These are the lengths of the whole package lists: a package that is not installed is still
    // listed, as unavailable.
    expect([python.packages.length, r.packages.length]).toEqual([10, 7]);
  },
);

describe.skipIf(!hasShell)('discovery', () => {
  // Row one is a tie at one package each, so the first Python stays. In row two the second wins by
  // two packages to one. In rows three and four both fail, and the error of the last one tried is
  // reported.
  test.each([
    [python('3.9.1', 'numpy'), python('3.12.0', 'scipy'), { version: '3.9.1' }],
    [python('3.9.1', 'numpy'), python('3.12.0', 'numpy', 'scipy'), { version: '3.12.0' }],
    ['exit 1', python('2.7.18'), { available: false, command: undefined, error: '不支持的 Python 版本：2.7.18' }],
    ['exit 1', 'exit 3', { error: 'Python 探测退出码 3' }],
  ])('chooses among two Pythons (%#)', async (python3, python, runtime) => {
    expect(await inspectPython('', machineWith({ python3, python }))).toMatchObject(runtime);
  });

  test('on Windows asks where.exe and starts the launcher with -3', async () => {
    // The fake where.exe answers with CRLF lines: an empty one, the real path, then a second hit.
    // The expected command is the path without its carriage return.
    const programs = {
      'where.exe': 'printf "\\r\\n%s\\r\\nother\\r\\n" "$(which "$1")"',
      'py.exe': `[ "$1" = -3 ] && ${python('3.12.4')}`,
    };
    const host = machineWith(programs, 'win32');
    expect(await inspectPython('', host)).toMatchObject({
      command: join(host.folder, 'py.exe'),
      prefixArguments: ['-3'],
    });
  });

  test('on Windows finds an interpreter whose folder where.exe names in GBK', async () => {
    // The two octal bytes are not valid UTF-8, and the folder they name is not the one expected:
    // the command must still come out in the PATH folder. Rscript.exe prints nothing, which is
    // enough to be available, only without a version.
    const host = machineWith({ 'where.exe': 'printf "/\\325\\305/%s" "$1"', 'Rscript.exe': 'exit 0' }, 'win32');
    expect(await inspectR('', host)).toMatchObject({ available: true, command: join(host.folder, 'Rscript.exe') });
  });

  test('takes a path of the settings as the only candidate', async () => {
    // `broken` shows that stderr is trimmed and becomes the error. `old` reports readr with an
    // empty version, which counts as not installed.
    const host = machineWith({
      broken: 'echo " 缺少 libR " >&2; exit 1',
      old: 'printf "VERSION\\t3.6.3\\nPACKAGE\\tlme4\\t1.1\\nPACKAGE\\treadr\\t\\n"',
    });
    expect(await inspectPython(host.folder)).toMatchObject({ custom: true, error: `找不到 Python：${host.folder}` });
    expect(await inspectR('broken', host)).toMatchObject({
      available: false,
      command: join(host.folder, 'broken'),
      error: '缺少 libR',
    });
    const { packages } = await inspectR('old', host);
    expect(packages.filter(({ available }) => available)).toEqual([{ name: 'lme4', available: true, version: '1.1' }]);
  });
});

test('on macOS the framework versions are tried newest first', async () => {
  // 3.12 must come before 3.9, which a plain text sort would reverse, and 2.7 must be dropped.
  const folder = temporaryFolder({ '3.9/x': '', '3.12/x': '', '2.7/x': '' });
  const commands = (await automaticPythonCandidates('darwin', folder)).map(({ command }) =>
    command.replace(folder, ''),
  );
  expect(commands.slice(2)).toEqual([
    '/Current/bin/python3',
    '/3.12/bin/python3',
    '/3.9/bin/python3',
    'python3',
    'python',
  ]);
});

// Columns are language, platform, environment before and after. On Linux LC_ALL overrides LANG, so
// `C` there is replaced although LANG is UTF-8 already.
test.each([
  ['r', 'win32', { LANG: 'c.utf-8', LC_ALL: 'zh_CN' }, { LC_ALL: 'zh_CN' }],
  ['python', 'win32', { LANG: 'C.UTF-8' }, { LANG: 'C.UTF-8' }],
  ['r', 'linux', { LANG: 'zh_CN.UTF-8', LC_ALL: 'C' }, { LANG: 'zh_CN.UTF-8', LC_ALL: 'C.UTF-8' }],
  ['r', 'linux', { LANG: 'zh_CN.utf8' }, { LANG: 'zh_CN.utf8' }],
  ['r', 'darwin', {}, { LC_ALL: 'en_US.UTF-8' }],
] as const)('the locale of %s on %s (%#)', (language, platform, env, cleaned) => {
  expect(cleanRuntimeEnvironment(language, {}, { platform, env })).toEqual(cleaned);
});

describe('a captured process', () => {
  test('is cut at the limit, between whole characters', async () => {
    // 1.1 million characters of three bytes each, so a cut by bytes could fall inside one.
    const { stdout, stderr } = await captureProcess(process.execPath, ['-e', 'console.log("氮".repeat(1.1e6))'], {
      timeoutMs: 20_000,
    });
    // Compared outside the matcher, so that a failure does not print a million characters.
    expect(stdout === '氮'.repeat(MAX_CAPTURE_CHARS)).toBe(true);
    expect(stderr).toBe('\n[Quillfen：输出超过 1 MB，后续内容已截断。]\n');
  });

  test('is killed at once under a signal that has fired', async () => {
    // The script loops for ever, so only a kill can end it before the time limit.
    const options = { timeoutMs: 20_000, signal: AbortSignal.abort() };
    expect(await captureProcess(process.execPath, ['-e', 'for(;;);'], options)).toMatchObject({
      code: null,
      aborted: true,
      timedOut: false,
    });
  });

  test.skipIf(!hasProgram('setsid', 'true'))(
    'takes its workers with it, and does not wait for one that escaped',
    async () => {
      const cwd = temporaryFolder();
      // The newline must be there already: a half-written "41" gives NaN, which fails the check,
      // and `waitFor` tries again.
      const pidOf = (name: string) => Number(/\d+(?=\n)/.exec(readFileSync(join(cwd, name), 'utf8'))?.[0]);
      const stop = new AbortController();
      // `setsid` moves the second sleeper into a session of its own, out of reach of a kill of the
      // process group, while it still holds the inherited output pipes. `exec` keeps the process
      // number that was written.
      const script = `sleep 60 & echo $! > worker; setsid sh -c 'echo $$ > escaped; exec sleep 60' & wait`;
      const capture = captureProcess('sh', ['-c', script], { cwd, timeoutMs: 60_000, signal: stop.signal });
      // The worker's number is written before `setsid` starts, so waiting for `escaped` covers
      // both files.
      await vi.waitFor(() => expect(pidOf('escaped')).toBeGreaterThan(0), 15_000);
      stop.abort();
      expect(await capture).toMatchObject({ aborted: true });
      // Ends the sleeper that got away. The call throws if there is no such process, so it also
      // proves the escape.
      process.kill(pidOf('escaped'), 'SIGKILL');
      const workerState = await captureProcess('cat', [`/proc/${pidOf('worker')}/stat`], { timeoutMs: 5_000 });
      // Either the process is gone and `cat` prints nothing, or it is a zombie (state Z) that
      // nobody has reaped yet.
      expect(workerState.stdout).toMatch(/^$|\) Z /);
    },
  );
});

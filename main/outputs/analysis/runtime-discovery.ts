// Discovery only reads and never fails: what went wrong is the `error` of the language concerned. Nothing is cached, so
// a package that was installed a moment ago shows at the next call.

import {
  ANALYSIS_LANGUAGE_NAMES,
  type AnalysisLanguage,
  type AnalysisPackage,
  type AnalysisRuntimeInfo,
  type AnalysisRuntimeSnapshot,
} from '../../../contracts/analysis.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import { asRecord, asText, type JsonObject } from '../../../contracts/values.ts';
import { automaticPythonCandidates, type RuntimeCandidate, where } from './interpreter-search.ts';
import { captureProcess, type Host } from './process-capture.ts';

/** A path that is set replaces the search for that language. */
export interface InterpreterSettings {
  /**
   * Blank counts as unset. Otherwise it is the only candidate, and nothing else is tried if it
   * fails.
   */
  pythonPath?: string;
  /**
   * Resolved through `where`, so a bare command name works as well as a full path.
   */
  rscriptPath?: string;
}

/**
 * The order here is the order in the result. How many of these an interpreter has also decides
 * which Python is chosen.
 */
const PYTHON_PACKAGES = [
  'numpy',
  'pandas',
  'scipy',
  'statsmodels',
  'matplotlib',
  'openpyxl',
  'rasterio',
  'nbformat',
  'nbclient',
  'jupyter',
];
/**
 * The names are pasted between single quotes into the R probe, so none may contain one.
 */
const R_PACKAGES = ['readr', 'dplyr', 'ggplot2', 'lme4', 'emmeans', 'terra', 'sf'];

/** Also runs on a Python too old for `importlib.metadata`, so that its version can be named. */
const PYTHON_PROBE = `import json, sys
def version_of(name):
    try:
        from importlib.metadata import version
        return version(name)
    except Exception:
        return None
packages = dict((name, version_of(name)) for name in ${JSON.stringify(PYTHON_PACKAGES)})
print(json.dumps({"version": sys.version.split()[0], "packages": packages}, ensure_ascii=False))`;

/** One line without double quotes or backslashes, which Rscript's own start-up would mangle. */
const R_PROBE = [
  'say <- function(...) writeLines(paste(..., sep = intToUtf8(9)))',
  "say('VERSION', paste(R.version$major, R.version$minor, sep = '.'))",
  "version_of <- function(name) if (requireNamespace(name, quietly = TRUE)) as.character(packageVersion(name)) else ''",
  `for (name in c('${R_PACKAGES.join("', '")}')) say('PACKAGE', name, version_of(name))`,
].join('; ');

/**
 * `args` follow the candidate's own prefix arguments, as in `py.exe -3 -c …`. The R probe loads
 * the namespace of every package, where the Python probe only reads metadata, and it has 30
 * seconds against 8. A `read` that throws makes the interpreter unavailable.
 */
const PROBES = {
  python: { packages: PYTHON_PACKAGES, args: ['-c', PYTHON_PROBE], timeoutMs: 8_000, read: readPythonProbe },
  r: { packages: R_PACKAGES, args: ['--vanilla', '-e', R_PROBE], timeoutMs: 30_000, read: readRProbe },
};

interface ProbeAnswer {
  /**
   * Stays unset when Rscript ends well but prints no VERSION line.
   */
  version?: string;
  /**
   * Package name to version; a missing, null or empty version means not installed.
   */
  packageVersions: JsonObject;
}

/** Start-up scripts may print before the probe does. */
function readPythonProbe(lines: string[]): ProbeAnswer {
  // Only the last line counts. Without any output it is an empty text, at which `JSON.parse`
  // throws, so the candidate fails.
  const answer = asRecord(JSON.parse(lines.at(-1) ?? ''));
  const version = asText(answer.version);
  // Accepts "3" and "3.12.0" but neither "2.7.18" nor "30.1".
  if (!/^3(?:\.|$)/.test(version)) throw new Error(`不支持的 Python 版本：${version || '未知'}`);
  return { version, packageVersions: asRecord(answer.packages) };
}

function readRProbe(lines: string[]): ProbeAnswer {
  const answer: ProbeAnswer = { packageVersions: {} };
  // Lines with any other first field, such as start-up output, are passed over.
  for (const [kind, second, third] of lines.map((line) => line.split('\t'))) {
    if (kind === 'VERSION') answer.version = second;
    // A package that is missing ends in an empty third field. If it is the last line, trimming the
    // output has removed even the tab, and `third` is undefined; both cases are skipped.
    if (kind === 'PACKAGE' && second && third) answer.packageVersions[second] = third;
  }
  return answer;
}

/**
 * Goes by the fixed list and not by the answer, so both languages return a full list even when the
 * probe failed, and unknown names are ignored.
 */
function packagesOf(language: AnalysisLanguage, versions: JsonObject = {}): AnalysisPackage[] {
  return PROBES[language].packages.map((name) => {
    const version = asText(versions[name]);
    return version ? { name, available: true, version } : { name, available: false };
  });
}

/**
 * `command` is given only where a program was found but its probe failed.
 */
function unavailable(
  language: AnalysisLanguage,
  custom: boolean,
  error: string,
  command?: string,
): AnalysisRuntimeInfo {
  return { language, available: false, command, prefixArguments: [], custom, packages: packagesOf(language), error };
}

/** The candidate's command has been resolved. */
async function probe(
  language: AnalysisLanguage,
  candidate: RuntimeCandidate,
  host: Host,
): Promise<AnalysisRuntimeInfo> {
  const { command, prefixArguments, custom } = candidate;
  const { args, timeoutMs, read } = PROBES[language];
  const { code, stdout, stderr } = await captureProcess(command, [...prefixArguments, ...args], {
    timeoutMs,
    language,
    host,
  });
  // What the interpreter wrote to stderr explains more than its exit code, which serves only when
  // stderr is blank.
  if (code !== 0) throw new Error(stderr.trim() || `${ANALYSIS_LANGUAGE_NAMES[language]} 探测退出码 ${code}`);
  // Trimming first removes the final newline; otherwise the last line would be empty and the
  // Python answer lost.
  const { version, packageVersions } = read(stdout.trim().split(/\r?\n/));
  return {
    language,
    available: true,
    command,
    prefixArguments,
    version,
    custom,
    packages: packagesOf(language, packageVersions),
  };
}

const score = ({ packages }: AnalysisRuntimeInfo) => packages.filter(({ available }) => available).length;

/** The interpreter with the most statistics packages; of equals, the first. */
export async function inspectPython(customPath = '', host: Host = process): Promise<AnalysisRuntimeInfo> {
  const custom = customPath.trim() !== '';
  const candidates = custom
    ? [{ command: customPath.trim(), prefixArguments: [], custom }]
    : await automaticPythonCandidates(host.platform);
  // Several names can resolve to one program, which needs one probe only. The prefix arguments
  // belong to the key, because a launcher starts different interpreters depending on them.
  const probed = new Set<string>();
  let best: AnalysisRuntimeInfo | undefined;
  let failure = '';
  for (const candidate of candidates) {
    try {
      // Inside the `try`, so that a candidate that cannot be found only leads on to the next.
      const command = await where(candidate.command, host);
      if (!command) throw new Error(`找不到 Python：${candidate.command}`);
      const identity = JSON.stringify([command, candidate.prefixArguments]);
      if (probed.has(identity)) continue;
      // Noted before the probe, so that one that fails is not started again under another name.
      probed.add(identity);
      const runtime = await probe('python', { ...candidate, command }, host);
      // Strictly greater: with 4, 6 and 6 packages the second candidate is kept.
      if (!best || score(runtime) > score(best)) best = runtime;
    } catch (error) {
      // Each failure replaces the one before, and the last is shown only if no candidate worked.
      failure = errorMessage(error);
    }
  }
  // No command is passed on, since the failure may come from any of several candidates.
  return best ?? unavailable('python', custom, failure);
}

export async function inspectR(customPath = '', host: Host = process): Promise<AnalysisRuntimeInfo> {
  const custom = customPath.trim() !== '';
  const candidate = customPath.trim() || (host.platform === 'win32' ? 'Rscript.exe' : 'Rscript');
  const command = await where(candidate, host);
  if (!command) return unavailable('r', custom, `找不到 Rscript：${candidate}`);
  // The command is known by now and goes into the failed result too, so the user can see which
  // Rscript did not answer.
  return probe('r', { command, prefixArguments: [], custom }, host).catch((error: unknown) =>
    unavailable('r', custom, errorMessage(error), command),
  );
}

export function inspectLanguage(
  language: AnalysisLanguage,
  settings: InterpreterSettings,
): Promise<AnalysisRuntimeInfo> {
  return language === 'python' ? inspectPython(settings.pythonPath) : inspectR(settings.rscriptPath);
}

export async function inspectAnalysisRuntime(settings: InterpreterSettings = {}): Promise<AnalysisRuntimeSnapshot> {
  // Neither language waits for the other, whereas the Python candidates are probed one after
  // another.
  const [python, r] = await Promise.all([inspectLanguage('python', settings), inspectLanguage('r', settings)]);
  return { inspectedAt: new Date().toISOString(), python, r };
}

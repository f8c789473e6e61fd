/*
 * Gathers both language runtimes and one task's runs, and reports the runtimes as unavailable when
 * there is no desktop bridge.
 */
import type { AnalysisLanguage, AnalysisRunSummary, AnalysisRuntimeInfo } from '../../../contracts/analysis.ts';

export interface AnalysisState {
  runtimes: AnalysisRuntimeInfo[];
  runs: AnalysisRunSummary[];
}

function withoutDesktop(language: AnalysisLanguage): AnalysisRuntimeInfo {
  return {
    language,
    available: false,
    prefixArguments: [],
    custom: false,
    packages: [],
    error: '请在桌面版检查本机环境。',
  };
}

export async function checkAnalysis(taskId: string): Promise<AnalysisState> {
  const bridge = window.quillfen;
  if (!bridge) return { runtimes: [withoutDesktop('python'), withoutDesktop('r')], runs: [] };
  // Both requests start together, and a rejection of either rejects the whole check, so callers
  // get no half-filled state.
  const [{ python, r }, runs] = await Promise.all([bridge.inspectAnalysisRuntime(), bridge.listAnalysisRuns(taskId)]);
  return { runtimes: [python, r], runs };
}

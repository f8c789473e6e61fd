// The interpreters of statistical analyses, and the runs that a project holds.

export const ANALYSIS_LANGUAGES = ['python', 'r'] as const;
export type AnalysisLanguage = (typeof ANALYSIS_LANGUAGES)[number];

export const ANALYSIS_LANGUAGE_NAMES: Record<AnalysisLanguage, string> = { python: 'Python', r: 'R' };

export const ANALYSIS_RUN_STATUSES = ['completed', 'failed', 'cancelled', 'timed_out'] as const;
export type AnalysisRunStatus = (typeof ANALYSIS_RUN_STATUSES)[number];

export interface AnalysisPackage {
  name: string;
  available: boolean;
  version?: string;
}

export interface AnalysisRuntimeInfo {
  language: AnalysisLanguage;
  available: boolean;
  /** Absolute. An R that was found but failed its probe still has one. */
  command?: string;
  /** They go before every other argument, as "-3" does for the Python launcher of Windows. */
  prefixArguments: string[];
  version?: string;
  /** The settings gave a path, whether or not it works. */
  custom: boolean;
  packages: AnalysisPackage[];
  error?: string;
}

export interface AnalysisRuntimeSnapshot {
  inspectedAt: string;
  python: AnalysisRuntimeInfo;
  r: AnalysisRuntimeInfo;
}

export interface AnalysisRunSummary {
  id: string;
  analysisName: string;
  language: AnalysisLanguage;
  status: AnalysisRunStatus;
  /** The run's folder, relative to the project's. */
  bundlePath: string;
  startedAt: string;
  durationMs: number;
  purpose: string;
  outputs: number;
  failure?: string;
}

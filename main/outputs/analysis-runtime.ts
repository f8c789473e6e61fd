// Python and R: finding them, running an approved script in a staging folder, and the bundles that runs leave behind.

export { listAnalysisRuns } from './analysis/bundle-listing.ts';
export type { AnalysisRunFile, AnalysisRunResult, ChangeServices } from './analysis/records.ts';
export { SCRIPT_NAMES } from './analysis/executed-script.ts';
export { checkAnalysisInput } from './analysis/input-files.ts';
export { ANALYSIS_LIMITS, type AnalysisRunInput } from './analysis/run-input.ts';
export { type InterpreterSettings, inspectAnalysisRuntime, inspectLanguage } from './analysis/runtime-discovery.ts';
export { runStatisticalAnalysis } from './analysis/statistical-run.ts';

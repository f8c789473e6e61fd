import type { AnalysisLanguage, AnalysisRunStatus, AnalysisRuntimeInfo } from '../../../contracts/analysis.ts';
import type { ChangeCapture, TrackedChange } from '../../workspace/change-control.ts';
import type { CapturedProcess } from './process-capture.ts';
import type { AnalysisRequest } from './run-input.ts';

export interface HashedFile {
  path: string;
  bytes: number;
  sha256: string;
}

export interface AnalysisRunFile extends HashedFile {
  kind: 'script' | 'notebook' | 'manifest' | 'log' | 'report' | 'rerun' | 'output';
}

/** A file on its way into the bundle. Its path is relative to the bundle's folder. */
export interface BundleFile extends AnalysisRunFile {
  content: Buffer;
}

/** Without them a bundle is written untracked. */
export interface ChangeServices {
  beginChangeSet?: (paths: string[]) => Promise<ChangeCapture>;
  finalizeChangeSet?: (capture: ChangeCapture) => Promise<TrackedChange[]>;
  rollbackChangeSet?: (capture: ChangeCapture) => Promise<void>;
  abortChangeSet?: (capture: ChangeCapture) => Promise<void>;
}

/** All that is settled before the interpreter starts. */
export interface StagedRun extends AnalysisRequest {
  id: string;
  bundlePath: string;
  startedAt: string;
  inspectedAt: string;
  runtime: AnalysisRuntimeInfo;
  command: string;
  inputs: HashedFile[];
  /** The user's script behind its preamble. */
  executedScript: string;
}

export interface FinishedRun extends StagedRun {
  captured: CapturedProcess;
  status: AnalysisRunStatus;
  failure?: string;
  completedAt: string;
  durationMs: number;
  outputs: BundleFile[];
  validationErrors: string[];
  warnings: string[];
}

export interface AnalysisRunResult {
  id: string;
  status: AnalysisRunStatus;
  language: AnalysisLanguage;
  analysisName: string;
  purpose: string;
  bundlePath: string;
  startedAt: string;
  completedAt: string;
  durationMs: number;
  seed: number;
  exitCode: number | null;
  runtime: AnalysisRuntimeInfo;
  /** With paths relative to the workspace. */
  files: AnalysisRunFile[];
  outputFiles: AnalysisRunFile[];
  validationErrors: string[];
  warnings: string[];
  tracking: TrackedChange[];
  failure?: string;
  stdoutPreview: string;
  stderrPreview: string;
}

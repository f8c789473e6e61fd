/*
 * Answers two requests about analysis: the state of its runtime, judged from the public settings,
 * and the runs found for a task's workspace.
 */
import { inspectAnalysisRuntime, listAnalysisRuns } from '../../outputs/analysis-runtime.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function analysisRequests({ store }: Shell) {
  return {
    inspectAnalysisRuntime: () => inspectAnalysisRuntime(store.publicSettings()),
    listAnalysisRuns: (_, taskId) => listAnalysisRuns(optionalTaskWorkspace(store, taskId)),
  } satisfies SomeRequests;
}

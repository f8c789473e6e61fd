/*
 * Binds the analysis and OCR functions to one turn, so that its tools need to pass only their
 * input and signal. The workspace root, the change services and the interpreter paths are fixed
 * when the members are built.
 */
import {
  type ChangeServices,
  inspectAnalysisRuntime,
  inspectLanguage,
  runStatisticalAnalysis,
} from '../../outputs/analysis-runtime.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { Shell } from '../shell.ts';

/** Statistics and OCR in a turn's workspace. The turn keeps the interpreters that were set when it began. */
export function analysisMembers(
  { store, documentOcr }: Shell,
  root: string,
  changeSets: ChangeServices,
): AgentToolServices {
  const { pythonPath, rscriptPath } = store.publicSettings();
  // The two paths are copied out once. Reading the settings inside each member would let a change
  // halfway through a turn give its inspection and its analysis different interpreters.
  const interpreters = { pythonPath, rscriptPath };
  return {
    inspectAnalysisRuntime: () => inspectAnalysisRuntime(interpreters),
    inspectAnalysisLanguage: (language) => inspectLanguage(language, interpreters),
    runStatisticalAnalysis: (input, signal) => runStatisticalAnalysis(root, input, changeSets, interpreters, signal),
    inspectOcrRuntime: () => documentOcr.inspect(),
    ocrDocument: (request, signal) => documentOcr.recognize(root, request, signal),
  };
}

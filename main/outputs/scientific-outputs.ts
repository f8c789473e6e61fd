// Charts and posters as editable SVG. Each is drawn whole and written last.

import { workerCaller } from '../base/worker-call.ts';
import { writeWorkspaceBuffer } from '../workspace/workspace.ts';
import type { OutputInput } from './fields.ts';
import { drawFigure } from './svg/figure.ts';
import type { PosterFunctions } from './svg/poster.worker.ts';
import posterWorker from './svg/poster.worker.ts?entry';

const callWorker = workerCaller<PosterFunctions>(posterWorker);

/** Drawn here, in short batches: starting a thread takes longer than the largest chart. */
export async function createScientificFigure(root: string, input: OutputInput) {
  const { file, ...counts } = await drawFigure(input);
  return { ...(await writeWorkspaceBuffer(root, input.path, file)), content: file.toString(), ...counts };
}

export function createAcademicPoster(root: string, input: OutputInput) {
  return callWorker('poster', { root, input });
}

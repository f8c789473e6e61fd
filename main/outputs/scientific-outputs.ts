// Charts and posters as editable SVG. Each is drawn whole in a worker and written last.

import { workerCaller } from '../base/worker-call.ts';
import type { OutputInput } from './fields.ts';
import type { SvgFunctions } from './svg/svg.worker.ts';
import svgWorker from './svg/svg.worker.ts?entry';

const callWorker = workerCaller<SvgFunctions>(svgWorker);

export function createScientificFigure(root: string, input: OutputInput) {
  return callWorker('figure', { root, input });
}

export function createAcademicPoster(root: string, input: OutputInput) {
  return callWorker('poster', { root, input });
}

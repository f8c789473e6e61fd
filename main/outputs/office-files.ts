// Editable office files. Each is built whole in a worker and written last, so a refusal leaves the workspace as it was.

import { workerCaller } from '../base/worker-call.ts';
import type { OutputInput } from './fields.ts';
import type { OfficeFunctions } from './office/office.worker.ts';
import officeWorker from './office/office.worker.ts?entry';

export type { OutputInput };

const callWorker = workerCaller<OfficeFunctions>(officeWorker);

export function createProfessionalDocument(root: string, input: OutputInput) {
  return callWorker('document', { root, input });
}

export function createDataWorkbook(root: string, input: OutputInput) {
  return callWorker('workbook', { root, input });
}

export function createAcademicPresentation(root: string, input: OutputInput) {
  return callWorker('presentation', { root, input });
}

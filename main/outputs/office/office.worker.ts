import { serveWorker } from '../../base/worker-call.ts';
import { writeWorkspaceBuffer } from '../../workspace/workspace.ts';
import type { OutputInput, OutputJob } from '../fields.ts';
import { buildPresentation } from './presentation.ts';
import { buildWorkbook } from './workbook.ts';

function writing<Built extends { file: Buffer }>(build: (input: OutputInput) => Promise<Built>) {
  return async ({ root, input }: OutputJob) => {
    const { file, ...counts } = await build(input);
    return { ...(await writeWorkspaceBuffer(root, input.path, file)), ...counts };
  };
}

const functions = {
  // Only Word files need the document library, which takes longer to load than a workbook takes to write.
  document: writing(async (input) => (await import('./word-document.ts')).buildDocument(input)),
  workbook: writing(buildWorkbook),
  presentation: writing(buildPresentation),
};

export type OfficeFunctions = typeof functions;

await serveWorker(functions);

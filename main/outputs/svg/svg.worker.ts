import { serveWorker } from '../../base/worker-call.ts';
import { writeWorkspaceText } from '../../workspace/files/file-access.ts';
import type { OutputJob } from '../fields.ts';
import { drawFigure } from './figure.ts';

async function write<Drawing extends { content: string }>({ root, input }: OutputJob, drawing: Drawing) {
  return { ...(await writeWorkspaceText(root, input.path, drawing.content)), ...drawing };
}

const functions = {
  figure: (job: OutputJob) => write(job, drawFigure(job.input)),
  // A poster reads its images through the workspace's previews, which a chart need not load.
  poster: async (job: OutputJob) => write(job, await (await import('./poster.ts')).drawPoster(job)),
};

export type SvgFunctions = typeof functions;

await serveWorker(functions);

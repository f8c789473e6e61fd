/*
 * Serves a worker call that draws a poster, writes it to the job's path and answers the write's
 * result, the SVG text and the poster's facts.
 */
import { serveWorker } from '../../base/worker-call.ts';
import { writeWorkspaceBuffer } from '../../workspace/workspace.ts';
import type { OutputJob } from '../fields.ts';
import { drawPoster } from './poster.ts';

const functions = {
  async poster(job: OutputJob) {
    const { file, ...facts } = await drawPoster(job);
    return { ...(await writeWorkspaceBuffer(job.root, job.input.path, file)), content: file.toString(), ...facts };
  },
};

export type PosterFunctions = typeof functions;

await serveWorker(functions);

import { serveWorker } from '../../base/worker-call.ts';
import { readDocumentFile } from './document-file.ts';

// The PDF library loads the canvas, which would list the system's fonts; this thread draws nothing.
process.env.DISABLE_SYSTEM_FONTS_LOAD = '1';

const functions = { readDocumentFile };
export type DocumentFunctions = typeof functions;

await serveWorker(functions);

import { serveWorker } from '../../base/worker-call.ts';
import { readDocumentFile } from './document-file.ts';

const functions = { readDocumentFile };
export type DocumentFunctions = typeof functions;

await serveWorker(functions);

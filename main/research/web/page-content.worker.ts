/*
 * Serves `pageContent` to callers that run it off their thread.
 */
import { serveWorker } from '../../base/worker-call.ts';
import { pageContent } from './page-content.ts';

const functions = { pageContent };
export type PageContentFunctions = typeof functions;

await serveWorker(functions);

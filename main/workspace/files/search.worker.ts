/*
 * Worker side of the search: it serves `walkWorkspace` and exports the type by which callers are
 * checked.
 */
import { serveWorker } from '../../base/worker-call.ts';
import { walkWorkspace } from './search-walk.ts';

const functions = { walkWorkspace };
export type SearchFunctions = typeof functions;

await serveWorker(functions);

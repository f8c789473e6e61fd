/*
 * Runs in a worker and answers a list of names with a map from each name to its romanised names.
 */
import { serveWorker } from '../../base/worker-call.ts';
import { romanizedPersonNames } from '../romanized-names.ts';

const functions = { romanize: (names: string[]) => new Map(names.map((name) => [name, romanizedPersonNames(name)])) };
export type NameFunctions = typeof functions;

await serveWorker(functions);

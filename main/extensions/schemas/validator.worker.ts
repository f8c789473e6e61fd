// Takes over the schemas and the values that would hold the main thread for too long.

import { serveWorker } from '../../base/worker-call.ts';
import { withinTimeLimit } from './time-limit.ts';
import { prepareCompiling, violationsOf } from './validator.ts';

const functions = {
  checkSchema(schema: unknown): void {
    prepareCompiling(schema)();
  },

  validate({ schema, value, limitMs }: { schema: unknown; value: unknown; limitMs?: number }) {
    const validator = prepareCompiling(schema)();
    const work = () => violationsOf(validator, value);
    return limitMs ? withinTimeLimit(limitMs, work) : work();
  },
};
export type ValidatorFunctions = typeof functions;

await serveWorker(functions);

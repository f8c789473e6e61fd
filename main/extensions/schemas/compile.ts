// Even within its bounds a schema can take seconds to compile or to apply. So each step gets one short try on the
// main thread, which is enough for ordinary tools, and is otherwise done again in a worker.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ValidateFunction } from 'ajv';
import { errorMessage } from '../../../contracts/errors.ts';
import { asRecord } from '../../../contracts/values.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { workerCaller } from '../../base/worker-call.ts';
import type { McpSchemaContract, SchemaViolation } from './audits.ts';
import { boundedSchema, type SchemaBounds } from './bounds.ts';
import { withinTimeLimit } from './time-limit.ts';
import { prepareCompiling, violationsOf } from './validator.ts';
import type { ValidatorFunctions } from './validator.worker.ts';
import workerFile from './validator.worker.ts?entry';

const MAX_DEFINITION_ERROR_CHARS = 1_000;
const SHORT_TRY_MS = 30;
const COSTLY_VALIDATION_LIMIT_MS = 250;
const WORKER_LIMITS = { timeout: { ms: 15_000, message: 'schema 过于复杂，未能在时限内完成编译' } };
/** Below these sizes the work is over at once, and watching its time would cost more than doing it. */
const SMALL_SCHEMA_BYTES = 1_000;
const SMALL_SCHEMA_TIMES_VALUE_BYTES = 2_000_000;

const callWorker = workerCaller<ValidatorFunctions>(workerFile, { resourceLimits: { maxOldGenerationSizeMb: 1_024 } });

interface CompiledSchema extends SchemaBounds {
  schema: unknown;
  /** Absent for a schema that only a worker may compile. */
  validator?: ValidateFunction;
}

/** Nothing when the work needs longer. A try has its turn of the event loop to itself, and so has what follows it. */
async function tryBriefly<T>(work: () => T): Promise<T | undefined> {
  await nextTurn();
  try {
    return withinTimeLimit(SHORT_TRY_MS, work);
  } catch (error) {
    // This error comes from another realm, so it is no `Error` here.
    if (asRecord(error).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT') return undefined;
    throw error;
  } finally {
    await nextTurn();
  }
}

async function compile(schema: unknown, bounds: SchemaBounds): Promise<CompiledSchema> {
  const work = prepareCompiling(schema);
  const validator = bounds.schemaBytes <= SMALL_SCHEMA_BYTES ? work() : await tryBriefly(work);
  if (!validator) await withinLimits(WORKER_LIMITS, (ended) => callWorker('checkSchema', schema, ended));
  return { ...bounds, schema, validator };
}

async function validateBriefly({ validator, isCostly, schemaBytes }: CompiledSchema, value: unknown) {
  if (!validator) return undefined;
  const work = () => violationsOf(validator, value);
  const isSmall = !isCostly && schemaBytes * (JSON.stringify(value)?.length ?? 0) <= SMALL_SCHEMA_TIMES_VALUE_BYTES;
  return isSmall ? work() : tryBriefly(work);
}

function validateInWorker({ schema, isCostly }: CompiledSchema, value: unknown): Promise<SchemaViolation[]> {
  const limitMs = isCostly ? COSTLY_VALIDATION_LIMIT_MS : undefined;
  return withinLimits(WORKER_LIMITS, (ended) => callWorker('validate', { schema, value, limitMs }, ended));
}

async function validate(compiled: CompiledSchema, value: unknown): Promise<SchemaViolation[]> {
  try {
    return (await validateBriefly(compiled, value)) ?? (await validateInWorker(compiled, value));
  } catch {
    // The time or the memory ran out, or references recursed without end.
    return [{ instancePath: '', keyword: 'limit', message: '未能在时限内完成校验' }];
  }
}

/** Never fails: a schema that can't be used gives a contract that fails every audit. */
export async function compileMcpSchemaContract(
  schema: unknown,
  advertised = schema !== undefined,
): Promise<McpSchemaContract> {
  if (!advertised) return { advertised, validDefinition: true, schemaBytes: 0 };
  const bounds = boundedSchema(schema);
  const { schemaBytes, finding } = bounds;
  if (finding) return { advertised, validDefinition: false, schemaBytes, definitionError: finding };
  try {
    const compiled = await compile(schema, bounds);
    return { advertised, validDefinition: true, schemaBytes, validate: (value) => validate(compiled, value) };
  } catch (error) {
    const definitionError = errorMessage(error).slice(0, MAX_DEFINITION_ERROR_CHARS);
    return { advertised, validDefinition: false, schemaBytes, definitionError };
  }
}

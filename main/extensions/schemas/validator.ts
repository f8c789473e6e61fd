// The validator library, set up the same way in main and in the worker.

import { Ajv, type AnySchema, type Options, type ValidateFunction } from 'ajv';
import { Ajv2019 } from 'ajv/dist/2019.js';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { asRecord, asText, isRecord } from '../../../contracts/values.ts';
import type { SchemaViolation } from './audits.ts';

const MAX_VIOLATIONS = 8;

const OPTIONS: Options = {
  strict: false,
  allErrors: true,
  validateFormats: false,
  allowUnionTypes: true,
  addUsedSchema: false,
  unicodeRegExp: true,
  logger: false,
  // Inlining makes the generated code grow with the product of references and definitions.
  inlineRefs: false,
  code: { optimize: false },
};

type Draft = typeof Ajv | typeof Ajv2019 | typeof Ajv2020;

/** Compiling a draft's meta-schema is the costly part, so one instance a draft checks all schemas against it. */
const checkers = new Map<Draft, InstanceType<Draft>>();

function draftOf(schema: unknown): Draft {
  const named = asText(asRecord(schema).$schema).toLowerCase();
  if (/draft-0[467]/.test(named)) return Ajv;
  return named.includes('2019-09') ? Ajv2019 : Ajv2020;
}

function checkerOf(Validator: Draft): InstanceType<Draft> {
  const known = checkers.get(Validator);
  if (known) return known;
  const checker = new Validator(OPTIONS);
  // The first check compiles the meta-schema.
  void checker.validateSchema({});
  checkers.set(Validator, checker);
  return checker;
}

/** The draft is chosen already, and with `$async` the validator would answer a promise, which counts as a yes. */
function compilable(schema: unknown): AnySchema {
  if (typeof schema === 'boolean') return schema;
  if (!isRecord(schema)) throw new Error('schema must be object or boolean');
  const { $schema: _draft, $async: _async, ...keywords } = schema;
  return keywords;
}

/** Sets up what all schemas share, so that the function that it gives may be interrupted at any point. */
export function prepareCompiling(declared: unknown): () => ValidateFunction {
  const Validator = draftOf(declared);
  const schema = compilable(declared);
  const checker = checkerOf(Validator);
  return () => {
    if (!checker.validateSchema(schema)) throw new Error(`schema is invalid: ${checker.errorsText()}`);
    return new Validator({ ...OPTIONS, validateSchema: false, meta: false }).compile(schema);
  };
}

export function violationsOf(validator: ValidateFunction, value: unknown): SchemaViolation[] {
  return validator(value) ? [] : (validator.errors ?? []).slice(0, MAX_VIOLATIONS);
}

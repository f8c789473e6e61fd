import { Ajv, type AnySchema, type Options, type ValidateFunction } from 'ajv';
import { Ajv2019 } from 'ajv/dist/2019.js';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { errorMessage } from '../../../contracts/errors.ts';
import { asRecord, asText, isRecord } from '../../../contracts/values.ts';
import type { McpSchemaContract, SchemaViolation } from './audits.ts';
import { boundedSchema } from './bounds.ts';
import { withinTimeLimit } from './time-limit.ts';

const MAX_DEFINITION_ERROR_CHARS = 1_000;
const VALIDATION_TIME_LIMIT_MS = 250;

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

/** The draft is chosen already, and with `$async` the validator would answer a promise, which counts as a yes. */
function compilable(schema: unknown): AnySchema {
  if (typeof schema === 'boolean') return schema;
  if (!isRecord(schema)) throw new Error('schema must be object or boolean');
  const { $schema: _draft, $async: _async, ...keywords } = schema;
  return keywords;
}

function compile(declared: unknown): ValidateFunction {
  const Validator = draftOf(declared);
  const schema = compilable(declared);
  const checker = checkers.get(Validator) ?? new Validator(OPTIONS);
  checkers.set(Validator, checker);
  if (!checker.validateSchema(schema)) throw new Error(`schema is invalid: ${checker.errorsText()}`);
  return new Validator({ ...OPTIONS, validateSchema: false, meta: false }).compile(schema);
}

function violationsOf(validate: ValidateFunction, value: unknown, isCostly: boolean): SchemaViolation[] {
  try {
    const passed = isCostly ? withinTimeLimit(VALIDATION_TIME_LIMIT_MS, () => validate(value)) : validate(value);
    return passed ? [] : (validate.errors ?? []);
  } catch {
    // The time ran out, or references recursed without end.
    return [{ instancePath: '', keyword: 'limit', message: `未能在 ${VALIDATION_TIME_LIMIT_MS} 毫秒内完成校验` }];
  }
}

/** Never throws: a schema that can't be used gives a contract that fails every audit. */
export function compileMcpSchemaContract(schema: unknown, advertised = schema !== undefined): McpSchemaContract {
  if (!advertised) return { advertised, validDefinition: true, schemaBytes: 0 };
  const { schemaBytes, finding, isCostly } = boundedSchema(schema);
  if (finding) return { advertised, validDefinition: false, schemaBytes, definitionError: finding };
  try {
    const validator = compile(schema);
    const validate = (value: unknown) => violationsOf(validator, value, isCostly);
    return { advertised, validDefinition: true, schemaBytes, validate };
  } catch (error) {
    const definitionError = errorMessage(error).slice(0, MAX_DEFINITION_ERROR_CHARS);
    return { advertised, validDefinition: false, schemaBytes, definitionError };
  }
}

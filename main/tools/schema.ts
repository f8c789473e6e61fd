// Builders of the tools' parameter schemas. Defaults belong into the description ("默认…"), formats into the tool.

import type { JsonObject } from '../../contracts/values.ts';

/**
 * The members carry their JSON Schema names, since they are spread into the schema as they are. A
 * minimum of 0 admits 0, an exclusiveMinimum of 0 doesn't.
 */
interface NumberBounds {
  minimum?: number;
  exclusiveMinimum?: number;
  maximum?: number;
}

/** Every object of the catalog is built here, so that none accepts members which it doesn't declare. */
export function objectSchema<Name extends string>(
  properties: Record<Name, JsonObject>,
  required: NoInfer<Name>[] = [],
): JsonObject {
  // Name is inferred from the properties alone, so requiring a name that isn't declared there
  // fails to compile.
  return { type: 'object', properties, required, additionalProperties: false };
}

function described(schema: JsonObject, description?: string): JsonObject {
  // Without a description, or with an empty one, the schema gets no such key.
  return description ? { ...schema, description } : schema;
}

export function text(description?: string, bounds: { maxLength?: number } = {}): JsonObject {
  return described({ type: 'string', ...bounds }, description);
}

export function choice(values: readonly string[], description?: string): JsonObject {
  // The copy keeps later changes to the caller's array out of the schema.
  return described({ type: 'string', enum: [...values] }, description);
}

export function integer(description?: string, bounds: NumberBounds = {}): JsonObject {
  return described({ type: 'integer', ...bounds }, description);
}

export function number(description?: string, bounds: NumberBounds = {}): JsonObject {
  return described({ type: 'number', ...bounds }, description);
}

export function flag(description?: string): JsonObject {
  return described({ type: 'boolean' }, description);
}

export function anyOfTypes(types: ('string' | 'number' | 'boolean' | 'null')[], description?: string): JsonObject {
  // An array of types accepts a value that fits one of them.
  return described({ type: types }, description);
}

export function list(
  items: JsonObject,
  description?: string,
  bounds: { minItems?: number; maxItems?: number } = {},
): JsonObject {
  // These bounds count the items; limits on an item's value belong into `items`.
  return described({ type: 'array', ...bounds, items }, description);
}

/**
 * The phrase opens each description, and negative amounts are ruled out.
 */
function nutrientProperties(phrase: string) {
  return {
    N: number(`${phrase}中的氮，以 N 计`, { minimum: 0 }),
    P2O5: number(`${phrase}中的磷，以 P2O5 计`, { minimum: 0 }),
    K2O: number(`${phrase}中的钾，以 K2O 计`, { minimum: 0 }),
  };
}

export function nutrientValuesSchema(phrase: string): JsonObject {
  // A nutrient that isn't there must be given as 0, not left out.
  return objectSchema(nutrientProperties(phrase), ['N', 'P2O5', 'K2O']);
}

export function partialNutrientValuesSchema(phrase: string): JsonObject {
  // Nothing is required here, so even an empty object fits.
  return objectSchema(nutrientProperties(phrase));
}

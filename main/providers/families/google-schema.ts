/*
 * Turns tool definitions into Google function declarations, all inside one tool entry. Each
 * parameter schema is first rewritten into the narrower dialect and then checked against it. If
 * the result fits, it is sent as `parameters`; if not, the untouched original goes as
 * `parametersJsonSchema`, and a schema that takes no arguments is left out.
 */
import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import { asList, asRecord, isRecord, type JsonObject } from '../../../contracts/values.ts';

const DIALECT_KEYWORDS = new Set(
  `type format title description nullable enum items properties required minItems maxItems minProperties maxProperties
   minLength maxLength minimum maximum pattern example default anyOf propertyOrdering`.split(/\s+/),
);

/**
 * The dialect has no type lists. `['string', 'null']` becomes type `string` with `nullable`,
 * `['string', 'integer']` becomes an `anyOf` of two schemas, and `['null']` alone leaves only
 * `nullable`.
 */
function typeListEntries(list: unknown[]): [string, unknown][] {
  const types = list.filter((type) => typeof type === 'string' && type !== 'null');
  const entries: [string, unknown][] = [];
  if (types.length === 1) entries.push(['type', types[0]]);
  if (types.length > 1) entries.push(['anyOf', types.map((type) => ({ type }))]);
  if (list.includes('null')) entries.push(['nullable', true]);
  return entries;
}

/** A JSON Schema in the dialect of the `parameters` field. */
function googleSchema(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(googleSchema);
  if (!isRecord(schema)) return schema;
  const entries = Object.entries(schema).flatMap(([key, value]): [string, unknown][] => {
    if (key === 'additionalProperties') return [];
    return key === 'type' && Array.isArray(value) ? typeListEntries(value) : [[key, googleSchema(value)]];
  });
  return Object.fromEntries(entries);
}

/**
 * Expects a schema already rewritten by `googleSchema`. One misfit at any depth fails the whole:
 * an enum of `[1, 2]` inside a property is enough, since enum values must be strings.
 */
function fitsDialect(schema: unknown): boolean {
  if (!isRecord(schema)) return false;
  // Takes the values of `properties`, not the map itself, so a property that happens to be called
  // `oneOf` isn't mistaken for a keyword.
  const nested = [...Object.values(asRecord(schema.properties)), ...asList(schema.anyOf), schema.items];
  return (
    Object.keys(schema).every((key) => DIALECT_KEYWORDS.has(key)) &&
    asList(schema.enum).every((value) => typeof value === 'string') &&
    nested.every((inner) => inner === undefined || fitsDialect(inner))
  );
}

const COMBINING_KEYWORDS = ['anyOf', 'oneOf', 'allOf', '$ref'];

/**
 * A combining keyword at the top counts as taking arguments, because the properties may stand in
 * its branches or behind the reference.
 */
function takesArguments(schema: JsonObject): boolean {
  return Object.keys(asRecord(schema.properties)).length > 0 || COMBINING_KEYWORDS.some((word) => word in schema);
}

/**
 * One keyword outside the dialect would fail the whole request, so such a schema goes as plain JSON Schema. Many
 * deployments refuse an object schema without properties, too.
 */
function parameterField(schema: JsonObject): JsonObject {
  if (!takesArguments(schema)) return {};
  const parameters = googleSchema(schema);
  return fitsDialect(parameters) ? { parameters } : { parametersJsonSchema: schema };
}

export function googleTools(tools: readonly AgentToolDefinition[]): JsonObject[] {
  return [
    {
      functionDeclarations: tools.map(({ name, description, parameters }) => ({
        name,
        description,
        ...parameterField(parameters),
      })),
    },
  ];
}

// Keeps oversized and pathological schemas away from the validator.

import { isRecord } from '../../../contracts/values.ts';

const MAX_SCHEMA_BYTES = 64 * 1024;
/**
 * The root is at depth 0, so depth 32 still passes and 33 is refused. Keywords, names and array
 * entries take a level each: in `{ properties: { a: { type: 'string' } } }` the text 'string' is
 * at depth 3.
 */
const MAX_SCHEMA_DEPTH = 32;
const MAX_SCHEMA_NODES = 4_096;
const MAX_PATTERN_CHARS = 512;
const MAX_REF_CHARS = 512;

/** What the names of an object's members are: keywords, names that the schema's author chose, or sample data. */
type Place = 'keywords' | 'names' | 'data';

const NAME_MAPS = [
  'properties',
  'patternProperties',
  '$defs',
  'definitions',
  'dependencies',
  'dependentSchemas',
  'dependentRequired',
];
const DATA_KEYWORDS = ['const', 'default', 'enum', 'examples'];
/** With one of these the time of a validation is not bounded by the size of the value. */
const COSTLY_KEYWORDS = ['pattern', 'patternProperties', '$ref', '$dynamicRef', '$recursiveRef', 'uniqueItems'];

/**
 * While `finding` is set, `compile.ts` gives up on the schema at once and never looks at
 * `isCostly`.
 */
export interface SchemaBounds {
  schemaBytes: number;
  finding?: string;
  isCostly: boolean;
}

/**
 * Steps from a member's own place to the place of what it holds. `properties` leads to names, and
 * a name leads back to keywords, so a property that happens to be called `pattern` is not judged
 * as the keyword. Data stays data all the way down. Array indexes are in neither list, so the
 * schemas in an `anyOf` are still read as keywords.
 */
function placeBelow(place: Place, member: string): Place {
  if (place !== 'keywords') return place === 'names' ? 'keywords' : 'data';
  if (NAME_MAPS.includes(member)) return 'names';
  return DATA_KEYWORDS.includes(member) ? 'data' : 'keywords';
}

function keywordFinding(keyword: string, value: unknown): string | undefined {
  if (keyword === '$ref' && !(typeof value === 'string' && value.length <= MAX_REF_CHARS && value.startsWith('#'))) {
    return 'schema 仅允许本地 JSON Pointer $ref，禁止远程引用';
  }
  if (keyword === 'pattern' && !(typeof value === 'string' && value.length <= MAX_PATTERN_CHARS)) {
    return `schema pattern 超过 ${MAX_PATTERN_CHARS} 字符上限`;
  }
  return undefined;
}

function walkSchema(schema: unknown): Omit<SchemaBounds, 'schemaBytes'> {
  let nodes = 0;
  let isCostly = false;

  // One count serves the whole walk and takes in primitives too, so a wide schema stops it as
  // surely as a deep one.
  function visit(value: unknown, depth: number, place: Place): string | undefined {
    if (++nodes > MAX_SCHEMA_NODES) return `schema 节点超过 ${MAX_SCHEMA_NODES} 上限`;
    if (depth > MAX_SCHEMA_DEPTH) return `schema 深度超过 ${MAX_SCHEMA_DEPTH} 上限`;
    if (typeof value !== 'object' || value === null) return undefined;
    const holdsKeywords = place === 'keywords' && isRecord(value);
    for (const [name, member] of Object.entries(value)) {
      if (holdsKeywords && COSTLY_KEYWORDS.includes(name)) isCostly = true;
      // A keyword is judged before its value is entered, and the first finding ends the walk at
      // every level.
      const finding =
        (holdsKeywords ? keywordFinding(name, member) : undefined) ?? visit(member, depth + 1, placeBelow(place, name));
      if (finding) return finding;
    }
    return undefined;
  }

  const finding = visit(schema, 0, 'keywords');
  return { finding, isCostly };
}

export function boundedSchema(schema: unknown): SchemaBounds {
  let schemaBytes: number;
  try {
    // A cycle throws here and is refused before the walk. `undefined` has no JSON text, so it
    // counts as 0 and is refused below.
    schemaBytes = JSON.stringify(schema)?.length ?? 0;
  } catch {
    return { schemaBytes: 0, finding: 'schema 不是可序列化 JSON', isCostly: false };
  }
  if (schemaBytes === 0 || schemaBytes > MAX_SCHEMA_BYTES) {
    return { schemaBytes, finding: `schema 超过 ${MAX_SCHEMA_BYTES} 字节上限`, isCostly: false };
  }
  return { schemaBytes, ...walkSchema(schema) };
}

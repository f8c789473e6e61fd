/*
 * Reads a hard constraint from untyped input and turns it into a test for single values.
 * readConstraint checks the entry and picks the range or the values rule; constraintAllows
 * prepares that rule's numbers once and returns a function to call for each value. Scale and
 * offset are not applied here: the returned test expects a value that already has them.
 */
import { asRecord, type JsonObject } from '../../../contracts/values.ts';
import {
  checkedNumber,
  finiteParameter,
  integerWithin,
  isAbsent,
  listWithin,
  nonBlankText,
} from '../frame/arguments.ts';
import { grouped } from '../frame/limits.ts';

const MAX_ALLOWED_VALUES = 10_000;

/** With the members under which the summary records it. */
type Rule =
  | { rule: 'range'; range: { minimum?: number; maximum?: number } }
  | { rule: 'values'; allowedValues: number[]; valueTolerance: number };

export type Constraint = ReturnType<typeof readConstraint>;

/**
 * One bound is enough. The other stays undefined in the record and becomes an infinity only when
 * it is compared.
 */
function readRange(fields: JsonObject, name: string): Rule {
  if (isAbsent(fields.minimum) && isAbsent(fields.maximum)) throw new Error(`${name}至少需要 minimum 或 maximum。`);
  const [minimum, maximum] = ['minimum', 'maximum'].map((bound) =>
    isAbsent(fields[bound]) ? undefined : checkedNumber(fields[bound], `${name}的 ${bound} 必须为有限数值。`),
  );
  // The infinities stand in for a missing bound, so only two given bounds can conflict; equal ones
  // allow a single value.
  if ((minimum ?? -Infinity) > (maximum ?? Infinity)) throw new Error(`${name}的 minimum 不能大于 maximum。`);
  return { rule: 'range', range: { minimum, maximum } };
}

function readValues(fields: JsonObject, name: string): Rule {
  // The same message serves a list of the wrong length and an entry that is not a number.
  const refusal = `${name}需要 1–${grouped(MAX_ALLOWED_VALUES)} 个有限 allowedValues。`;
  return {
    rule: 'values',
    allowedValues: listWithin(fields.allowedValues, 1, MAX_ALLOWED_VALUES, refusal).map((value) =>
      checkedNumber(value, refusal),
    ),
    valueTolerance: checkedNumber(
      fields.valueTolerance ?? 0,
      `${name}的 valueTolerance 不能为负。`,
      (tolerance) => tolerance >= 0,
    ),
  };
}

function readRule(fields: JsonObject, label: string): Rule {
  if (fields.rule === 'range') return readRange(fields, `范围约束“${label}”`);
  if (fields.rule === 'values') return readValues(fields, `类别约束“${label}”`);
  throw new Error(`硬约束“${label}”的 rule 必须是 range 或 values。`);
}

export function readConstraint(entry: unknown, index: number) {
  const fields = asRecord(entry);
  // The label is not known yet, so this message names the entry by its index from 0; later
  // messages can quote the label.
  const unnamed = `constraints[${index}] 必须明确 inputPath 和 label。`;
  const inputPath = nonBlankText(fields.inputPath, unnamed);
  const label = nonBlankText(fields.label, unnamed);
  return {
    inputPath,
    label,
    band: integerWithin(fields.band, 1, Infinity, `硬约束“${label}”的 band 必须是从 1 开始的整数。`),
    rule: readRule(fields, label),
    scale: finiteParameter(fields.scale, 1, `${label}.scale`),
    offset: finiteParameter(fields.offset, 0, `${label}.offset`),
    /** As it was supplied: everything but "allow" excludes. */
    noDataPolicy: fields.noDataPolicy ?? 'exclude',
  };
}

/** The first of the ascending values that is not below `bound`. */
function firstFrom(ascending: Float64Array, bound: number): number {
  // Values before `low` are below the bound and those from `high` on are not. For 1, 3, 5 and
  // bound 2, the search tries 3, then 1, and ends at 3. Past the last value the result is
  // Infinity.
  let low = 0;
  for (let high = ascending.length; low < high; ) {
    const middle = (low + high) >> 1;
    if (ascending[middle]! < bound) low = middle + 1;
    else high = middle;
  }
  return ascending[low] ?? Infinity;
}

/** The test of a physical value. Unscaled values are compared with the rule's numbers as the raster stores numbers. */
export function constraintAllows({ rule, scale, offset }: Constraint, asStored: (value: number) => number) {
  // A scaled or shifted value is no longer a number as the raster stored it, so rounding the
  // rule's numbers to that format would move the limits.
  const comparable = scale === 1 && offset === 0 ? asStored : (value: number) => value;
  if (rule.rule === 'range') {
    const minimum = comparable(rule.range.minimum ?? -Infinity);
    const maximum = comparable(rule.range.maximum ?? Infinity);
    // NaN fails both comparisons and is refused.
    return (value: number) => value >= minimum && value <= maximum;
  }
  const tolerance = rule.valueTolerance;
  // A typed array sorts by number, whereas a plain array would sort as text and break the binary
  // search.
  const ascending = Float64Array.from(rule.allowedValues, comparable).sort();
  // One candidate is enough: earlier values are too low, and later ones are farther above. With 1,
  // 3, 5 and tolerance 0.5, the value 3.2 finds 3 and passes, while 4 finds 5 and fails.
  return (value: number) => Math.abs(firstFrom(ascending, value - tolerance) - value) <= tolerance;
}

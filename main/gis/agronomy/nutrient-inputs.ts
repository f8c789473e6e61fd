// The parameters of a nutrient balance in the form in which its file records them. A null counts as absent.

import { asRecord, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { isAbsent, listWithin, nonBlankText } from '../frame/arguments.ts';
import { finite } from './numbers.ts';

/**
 * This order is also the order of the warnings in the report.
 */
export const nutrients = ['N', 'P2O5', 'K2O'] as const;
export type Nutrient = (typeof nutrients)[number];

const MAX_YIELD_T_PER_HA = 500;
const MAX_DEMAND_KG_PER_TONNE = 1000;
/**
 * Bounds both the soil supply and the upper limits. Organic inputs and product rates have the
 * wider bound below, as they are amounts applied.
 */
const MAX_NUTRIENT_KG_PER_HA = 5000;
const MAX_APPLIED_KG_PER_HA = 20_000;
const MAX_ITEMS = 30;
const MAX_ASSUMPTIONS = 50;
const MAX_EVIDENCE = 100;
const MAX_NOTE_CHARS = 1000;

/**
 * Derived from the reader, so a member added there reaches the balance and the recorded file
 * without a second declaration.
 */
export type NutrientInputs = ReturnType<typeof readNutrientInputs>;

/**
 * Calls in the order N, P2O5, K2O, so when several values are bad, the error names the first of
 * them.
 */
export function byNutrient<Value>(valueOf: (nutrient: Nutrient) => Value): Record<Nutrient, Value> {
  return { N: valueOf('N'), P2O5: valueOf('P2O5'), K2O: valueOf('K2O') };
}

/**
 * All three nutrients are required, and 0 and the maximum are both allowed. A bare number such as
 * 20 is refused as a whole before any member is looked up.
 */
function validateNutrients(value: unknown, label: string, maximum: number) {
  if (!isRecord(value)) throw new Error(`${label} 缺少 N、P2O5 或 K2O。`);
  return byNutrient((nutrient) => finite(value[nutrient], `${label}.${nutrient}`, 0, maximum));
}

function readRecovery(value: unknown) {
  const recovery = validateNutrients(value, 'mineralRecoveryFraction', 1);
  // Zero passes the range check above but would be a divisor in the balance, so it is refused here
  // by name.
  const zero = nutrients.find((nutrient) => recovery[nutrient] === 0);
  if (zero) throw new Error(`mineralRecoveryFraction.${zero} 必须大于 0 且不超过 1。`);
  return recovery;
}

/** Nothing for an empty list. Each item is checked before their number is. */
function readItems<Item>(value: unknown, tooMany: string, readItem: (fields: JsonObject, index: number) => Item) {
  // The infinite maximum lets every item be read first, so a faulty item is reported ahead of an
  // excessive count.
  const items = listWithin(value ?? [], 0, Infinity, tooMany)
    .map(asRecord)
    .map(readItem);
  if (items.length > MAX_ITEMS) throw new Error(tooMany);
  // Undefined keeps the member out of the recorded file and lets the balance fall back to its own
  // defaults.
  return items.length > 0 ? items : undefined;
}

function readOrganicInput(fields: JsonObject, index: number) {
  // Field paths count from 0 as in the arguments, while the message about a missing name counts
  // from 1.
  const label = `organicInputs[${index}]`;
  return {
    name: nonBlankText(fields.name, `第 ${index + 1} 个有机投入缺少名称。`).trim(),
    appliedKgPerHa: validateNutrients(fields.appliedKgPerHa, `${label}.appliedKgPerHa`, MAX_APPLIED_KG_PER_HA),
    firstSeasonAvailabilityFraction: validateNutrients(
      fields.firstSeasonAvailabilityFraction,
      `${label}.firstSeasonAvailabilityFraction`,
      1,
    ),
  };
}

/**
 * Each fraction may be up to 1 on its own. Their sum isn't refused here; the balance warns about
 * it.
 */
function readProduct(fields: JsonObject, index: number) {
  const label = `plannedProducts[${index}]`;
  return {
    name: nonBlankText(fields.name, `第 ${index + 1} 个肥料产品缺少名称。`).trim(),
    rateKgPerHa: finite(fields.rateKgPerHa, `${label}.rateKgPerHa`, 0, MAX_APPLIED_KG_PER_HA),
    nutrientFraction: validateNutrients(fields.nutrientFraction, `${label}.nutrientFraction`, 1),
  };
}

function readUpperLimits(value: unknown) {
  const given = value ?? {};
  // A bare number would otherwise be dropped, and the dose come out uncapped.
  if (!isRecord(given)) throw new Error('upperLimitsKgPerHa 缺少 N、P2O5 或 K2O。');
  // An object of nulls counts as no limits at all and leaves no member in the file.
  if (nutrients.every((nutrient) => isAbsent(given[nutrient]))) return undefined;
  // With { N: 250, P2O5: null } N is capped at 250, and the other two stay undefined and so
  // uncapped.
  return byNutrient((nutrient) =>
    isAbsent(given[nutrient])
      ? undefined
      : finite(given[nutrient], `upperLimitsKgPerHa.${nutrient}`, 0, MAX_NUTRIENT_KG_PER_HA),
  );
}

/** Nothing for an absent or empty list; a list of blanks comes out empty. */
function cleanNotes(values: unknown, label: string, maximum: number): string[] | undefined {
  // Here the count is checked before the entries are read, and blanks count towards it.
  const notes = listWithin(values ?? [], 0, maximum, `${label} 最多支持 ${maximum} 条。`);
  if (notes.length === 0) return undefined;
  // Nulls go first, or they would be written as the text "null". Other values that aren't text are
  // kept as JSON, and trimming comes before the cut, so outer blanks don't use up the length.
  return notes
    .filter((note) => !isAbsent(note))
    .map((note) => (typeof note === 'string' ? note : JSON.stringify(note)).trim().slice(0, MAX_NOTE_CHARS))
    .filter(Boolean);
}

/**
 * The order of the members is their order in the file, and the order of the calls decides which of
 * several errors is reported.
 */
export function readNutrientInputs(args: JsonObject) {
  const basics = {
    title: nonBlankText(args.title, '养分平衡计算必须有可识别的方案标题。').trim(),
    targetYieldTPerHa: finite(args.targetYieldTPerHa, 'targetYieldTPerHa', 0.001, MAX_YIELD_T_PER_HA),
    cropDemandKgPerTonne: validateNutrients(args.cropDemandKgPerTonne, 'cropDemandKgPerTonne', MAX_DEMAND_KG_PER_TONNE),
    indigenousSupplyKgPerHa: validateNutrients(
      args.indigenousSupplyKgPerHa,
      'indigenousSupplyKgPerHa',
      MAX_NUTRIENT_KG_PER_HA,
    ),
    mineralRecoveryFraction: readRecovery(args.mineralRecoveryFraction),
    organicInputs: readItems(args.organicInputs, `有机投入来源最多支持 ${MAX_ITEMS} 项。`, readOrganicInput),
  };
  // Read before the upper limits but recorded after them, so a faulty product is reported ahead of
  // a faulty limit.
  const plannedProducts = readItems(args.plannedProducts, `肥料产品最多支持 ${MAX_ITEMS} 项。`, readProduct);
  return {
    ...basics,
    upperLimitsKgPerHa: readUpperLimits(args.upperLimitsKgPerHa),
    plannedProducts,
    assumptions: cleanNotes(args.assumptions, 'assumptions', MAX_ASSUMPTIONS),
    evidence: cleanNotes(args.evidence, 'evidence', MAX_EVIDENCE),
  };
}

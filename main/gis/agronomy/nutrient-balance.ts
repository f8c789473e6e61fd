// A target-yield balance of N, P2O5 and K2O. Every parameter is explicit: no crop, region or regulation is built in.

import { asText, type JsonObject } from '../../../contracts/values.ts';
import { writeSingleText } from '../frame/outputs.ts';
import { hasExtension } from '../frame/paths.ts';
import { jsonText, warningsOf } from '../frame/report.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { round } from './numbers.ts';
import { byNutrient, type Nutrient, type NutrientInputs, nutrients, readNutrientInputs } from './nutrient-inputs.ts';

/**
 * Both bounds count as usual. Values outside them are still calculated and only raise a warning.
 */
const USUAL_RECOVERY = { minimum: 0.15, maximum: 0.9 };
const HIGH_YIELD_T_PER_HA = 100;
/**
 * The margin above 1 keeps fractions that add up to 100% from raising a warning through
 * floating-point rounding.
 */
const MAX_FRACTION_SUM = 1.001;

function sumOf<Item>(items: readonly Item[], amountOf: (item: Item) => number): number {
  return items.reduce((sum, item) => sum + amountOf(item), 0);
}

/**
 * Works in unrounded kg per hectare throughout and rounds only the reported figures, so rounding
 * errors don't carry over from step to step.
 */
function balanceNutrient(inputs: NutrientInputs, nutrient: Nutrient) {
  const { organicInputs = [], plannedProducts } = inputs;
  const supply = inputs.indigenousSupplyKgPerHa[nutrient];
  const recovery = inputs.mineralRecoveryFraction[nutrient];
  // Undefined means no limit. A limit of 0 is a real one and brings the recommendation down to 0.
  const limit = inputs.upperLimitsKgPerHa?.[nutrient];
  const organic = sumOf(
    organicInputs,
    (input) => input.appliedKgPerHa[nutrient] * input.firstSeasonAvailabilityFraction[nutrient],
  );
  // Stays undefined without products, so that the report leaves out the comparison instead of
  // showing a plan of 0.
  const planned =
    plannedProducts && sumOf(plannedProducts, (product) => product.rateKgPerHa * product.nutrientFraction[nutrient]);

  const demand = inputs.targetYieldTPerHa * inputs.cropDemandKgPerTonne[nutrient];
  // Keeps its sign for the surplus warning. With a demand of 200 and a supply of 250 it is −50:
  // the gap becomes 0 and the warning names 50.
  const rawGap = demand - supply - organic;
  const gap = Math.max(0, rawGap);
  const uncapped = gap / recovery;
  // Recovery is above 0 but may be tiny. The rounded value is tested because rounding multiplies
  // by 1000 first and can overflow where the quotient itself is still finite; JSON would then
  // record null.
  if (!Number.isFinite(round(uncapped)))
    throw new Error(`mineralRecoveryFraction.${nutrient} 过小，无法算出有限的需求量。`);
  const recommended = Math.min(uncapped, limit ?? Infinity);
  // Only the recovered part of the mineral dose counts. A dose without a cap closes the gap to
  // about 0; a dose capped at 250 with a recovery of 0.4 brings 100 of the 120 needed and leaves
  // −20.
  const balance = supply + organic + recommended * recovery - demand;

  const figures = {
    cropDemandKgPerHa: round(demand),
    indigenousSupplyKgPerHa: round(supply),
    availableOrganicKgPerHa: round(organic),
    gapBeforeMineralKgPerHa: round(gap),
    uncappedMineralRequirementKgPerHa: round(uncapped),
    recommendedMineralNutrientKgPerHa: round(recommended),
    upperLimitKgPerHa: limit === undefined ? undefined : round(limit),
    projectedCropAvailableBalanceKgPerHa: round(balance),
    plannedProductNutrientKgPerHa: planned === undefined ? undefined : round(planned),
    plannedMinusRecommendedKgPerHa: planned === undefined ? undefined : round(planned - recommended),
  };
  // The first two warnings exclude each other: a surplus makes the uncapped need 0, and no limit
  // is below 0.
  const warnings = warningsOf(
    rawGap < 0 &&
      `${nutrient} 的土壤供给与当季可利用有机投入合计高于目标吸收量 ${round(-rawGap)} kg·ha⁻¹；本模型将矿质${nutrient}设为 0，但仍需核查环境风险和供给估算。`,
    recommended < uncapped &&
      `${nutrient} 受用户给定上限约束，仍有约 ${round(Math.abs(balance))} kg·ha⁻¹ 的作物有效态缺口；不得把受限结果表述为已满足需求。`,
    (recovery < USUAL_RECOVERY.minimum || recovery > USUAL_RECOVERY.maximum) &&
      `${nutrient} 的当季表观利用率为 ${round(recovery * 100, 1)}%，处于需要重点复核的范围。`,
  );
  return { figures, warnings };
}

/**
 * These concern the whole plan, so they are raised once and follow the warnings of the single
 * nutrients.
 */
function planWarnings({ targetYieldTPerHa, evidence, plannedProducts = [] }: NutrientInputs): string[] {
  return warningsOf(
    targetYieldTPerHa > HIGH_YIELD_T_PER_HA &&
      `目标产量超过 ${HIGH_YIELD_T_PER_HA} t·ha⁻¹；仅部分高生物量作物可能合理，必须用当地品种、气候和多年田间记录复核。`,
    !evidence && '未记录参数证据来源；结果可用于情景核算，但不能直接作为生产处方或合规文件。',
    plannedProducts.some(
      ({ nutrientFraction }) => sumOf(nutrients, (nutrient) => nutrientFraction[nutrient]) > MAX_FRACTION_SUM,
    ) && '至少一个肥料产品的 N+P2O5+K2O 质量分数之和超过 100%，请复核产品标识口径。',
  );
}

export async function calculateNutrientBalance(root: string, args: JsonObject, signal?: StopSignal) {
  const path = asText(args.path);
  if (!hasExtension(path, ['.json'])) throw new Error('养分平衡审计结果必须写入 .json 文件。');
  const inputs = readNutrientInputs(args);
  // Calculated once for each nutrient, since the report lists the figures and the warnings in
  // separate places.
  const balances = byNutrient((nutrient) => balanceNutrient(inputs, nutrient));
  // The inputs are recorded as they were read, trimmed and converted to numbers, so the file shows
  // what the figures were calculated from. The formula texts describe the steps of
  // `balanceNutrient` and have to change together with them.
  const result = {
    schemaVersion: '1.0',
    title: inputs.title,
    method: '目标产量养分平衡情景核算（显式土壤供给、有机投入当季有效量与矿质养分表观利用率）',
    units: {
      yield: 't·ha⁻¹',
      demandCoefficient: 'kg nutrient·t⁻¹ harvested product',
      nutrientRate: 'kg nutrient·ha⁻¹',
      phosphorusBasis: 'P2O5',
      potassiumBasis: 'K2O',
      fractions: '0–1',
    },
    inputs,
    formula: [
      '作物目标吸收量 = 目标产量 × 单位产量养分需求',
      '有机投入当季可利用量 = Σ(投入养分量 × 当季有效系数)',
      '施用前养分缺口 = max(0, 作物目标吸收量 − 土壤当季供给量 − 有机投入当季可利用量)',
      '矿质养分需求量 = 施用前养分缺口 ÷ 矿质养分当季表观利用率',
      '推荐矿质养分量 = min(矿质养分需求量, 用户给定上限〔若有〕)',
    ],
    nutrients: byNutrient((nutrient) => balances[nutrient].figures),
    warnings: [...nutrients.flatMap((nutrient) => balances[nutrient].warnings), ...planWarnings(inputs)],
    limitations: [
      '该结果是参数驱动的养分平衡情景，不内置任何地区、作物或法规限量，也不替代当地田间试验、土壤测试校准和技术规程。',
      '土壤测试值不能未经校准直接当作绝对供肥量；indigenousSupplyKgPerHa 应来自当地试验、校正系数或经审查的模型。',
      '输出仅计算施用量，不自动决定肥料品种、施用时期、位置、方式、盐分风险、磷流失风险或经济最优量。',
      'P 和 K 分别以 P2O5、K2O 计；输入数据若以元素 P、K 表示，必须先统一换算。',
    ],
  };
  // The caller also gets the result as an object. Members that are undefined there are missing
  // from the file.
  return { ...(await writeSingleText(root, path, jsonText(result), signal)), result };
}

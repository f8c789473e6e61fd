/*
 * Declares four farm planning tools: suitability overlay, region extraction, nutrient balance and
 * randomized block design. Each record gives defineGisTool a schema, a card, the names of the
 * arguments that hold output paths, a selector for the engine and a present function. Present
 * divides the engine's result into findings for the model and a short detail line for the person,
 * cutting long lists on the way. Agronomic values such as thresholds, weights and recovery rates
 * have to come in as arguments; the descriptions forbid guessing them.
 */
import { shownCount, shownText } from '../../activity-card.ts';
import {
  choice,
  integer,
  list,
  number,
  nutrientValuesSchema,
  objectSchema,
  partialNutrientValuesSchema,
  text,
} from '../../schema.ts';
import { bandNumber, integerChoice, metresOnly } from './parameters.ts';
import { preparationAdvice } from './raster-preparation.ts';
import { defineGisTool } from './tool-record.ts';

/**
 * A call may ask for up to 20,000 regions, far more than the model should read back, so the
 * findings stop here.
 */
const MAX_SHOWN_REGIONS = 500;
/**
 * The schema allows 100 treatments in 50 blocks, which makes 5,000 plots; the findings list only
 * the first 100.
 */
const MAX_SHOWN_PLOTS = 100;
/**
 * A seed may have 200 characters. Only the detail line is cut; the findings carry the seed whole,
 * as it is needed to repeat the design.
 */
const MAX_SHOWN_SEED_CHARS = 48;

/**
 * The schema can bound each score but not the order of the nodes; that the values must strictly
 * increase is told in the description alone. Between nodes the curve is linear: with (5, 0) and
 * (7, 100), a value of 6 scores 50.
 */
const curvePoint = objectSchema(
  { value: number('严格递增的物理量节点'), score: number('节点适宜性分数', { minimum: 0, maximum: 100 }) },
  ['value', 'score'],
);

/**
 * Scale applies before offset, and the curve's nodes are in the resulting unit: a raw 65 with
 * scale 0.1 and offset 0 is looked up as 6.5. Weights are relative, so 2 and 6 count as 0.25 and
 * 0.75.
 */
const criterion = objectSchema(
  {
    inputPath: text('项目空间内已对齐 .tif/.tiff'),
    band: bandNumber(),
    label: text('经核验的指标名称'),
    unit: text('物理量单位'),
    weight: number('显式相对权重；运行时自动归一化', { exclusiveMinimum: 0 }),
    scale: number('原始值缩放，默认 1'),
    offset: number('缩放后偏移，默认 0'),
    scoreCurve: list(curvePoint, '可表达递增、递减、最适区间或非单调响应的显式分段线性曲线', {
      minItems: 2,
      maxItems: 16,
    }),
    outsideCurve: choice(['clamp', 'nodata'], '曲线范围外取端点分数或视为缺失，默认 clamp'),
  },
  ['inputPath', 'band', 'label', 'unit', 'weight', 'scoreCurve'],
);

/**
 * The rule decides which optional fields count: range reads minimum and maximum, both inclusive,
 * while values reads allowedValues and valueTolerance. The schema does not tie them together.
 */
const constraint = objectSchema(
  {
    inputPath: text('与共同网格严格对齐的约束栅格'),
    band: bandNumber(),
    label: text(),
    rule: choice(['range', 'values']),
    minimum: number('range 允许下限（含）'),
    maximum: number('range 允许上限（含）'),
    allowedValues: list(number(), 'values 允许值', { maxItems: 10_000 }),
    valueTolerance: number('values 数值容差，默认 0', { minimum: 0 }),
    scale: number(),
    offset: number(),
    noDataPolicy: choice(['exclude', 'allow'], '默认 exclude'),
  },
  ['inputPath', 'band', 'label', 'rule'],
);

/**
 * The missing policy settles what happens where a criterion has no data. With weights 2, 3 and 5
 * and the last one missing, half of the weight is left: strict gives no score, while renormalize
 * uses 0.4 and 0.6, provided minimumWeightFraction is at most 0.5. The NoData value must lie
 * outside 0–100, or it could pass for a score.
 */
const buildAgriculturalSuitability = defineGisTool({
  name: 'build_agricultural_suitability',
  description:
    '按显式的 0–100 分段线性评分曲线和权重，叠加 2–12 个严格对齐的土壤、地形、遥感、气候或基础设施 GeoTIFF 指标，生成适宜性栅格、权重完整度栅格、硬约束审计和逐项权重敏感性。拒绝静默重投影或重采样；不内置任何作物、地区或地类阈值。' +
    preparationAdvice('网格不一致的栅格先对齐到同一范围和行列数', 'gdalwarp -te … -ts …'),
  parameters: objectSchema(
    {
      criteria: list(criterion, undefined, { minItems: 2, maxItems: 12 }),
      constraints: list(constraint, '可选硬约束；全部按逻辑 AND 组合', { maxItems: 8 }),
      outputPath: text('0–100 Float32 适宜性 .tif/.tiff'),
      completenessPath: text('0–1 有效指标权重比例 Float32 .tif/.tiff'),
      summaryPath: text('评分、权重、约束、血缘、敏感性与限制 .json'),
      sourceCrs: text('所有栅格共同且已核验的米制投影 CRS'),
      coordinateUnit: metresOnly(),
      missingPolicy: choice(
        ['strict', 'renormalize'],
        'strict 要求所有权重；renormalize 在达到门槛后按可用权重重归一化',
      ),
      minimumWeightFraction: number(undefined, { exclusiveMinimum: 0, maximum: 1 }),
      sensitivityDeltaFraction: number('单项权重正负扰动比例，默认 0.1', { exclusiveMinimum: 0, maximum: 0.5 }),
      outputNoData: number('不得位于 0–100，默认 -9999'),
    },
    ['criteria', 'outputPath', 'completenessPath', 'summaryPath', 'sourceCrs', 'coordinateUnit'],
  ),
  card: (args) => ({ label: '构建多源农业适宜性', kind: 'compute', detail: `指标：${shownCount(args.criteria)} 项` }),
  outputs: ['outputPath', 'completenessPath', 'summaryPath'],
  // Hands back the engine function without calling it.
  engine: (engines) => engines.buildAgriculturalSuitability,
  // The fields are named one by one, so a field added to the engine's summary stays hidden from
  // the model until it is listed here.
  present: ({ summary: { method, quality, criteria, constraints, sensitivity, warnings, limitations } }) => ({
    findings: { method, quality, criteria, constraints, sensitivity, warnings, limitations },
    label: '完成多源农业适宜性分析',
    detail: `已按 ${criteria.length} 项显式指标和 ${constraints.length} 项硬约束生成适宜性/完整度栅格；有效像元 ${quality.validSuitabilityPixels.toLocaleString()}。`,
  }),
});

/**
 * Areas are in hectares while the grid is in metres: a 10 m pixel is 0.01 ha, so a minimum of 0.5
 * ha drops regions of fewer than 50 pixels. Connectivity 8 also joins pixels that touch only at a
 * corner, 4 does not.
 */
const extractAgriculturalRegions = defineGisTool({
  name: 'extract_agricultural_regions',
  description:
    '按显式的分数阈值和质量门槛，从适宜性栅格或其他连续的 PixelIsArea GeoTIFF 中提取 4/8 连通区域，剔除小于最小面积的区域，输出沿真实仿射像元边界的 Polygon/MultiPolygon GeoJSON。不猜测阈值、不平滑边界、不填充孔洞，也不在 EPSG:3857 中计算面积。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内连续 .tif/.tiff'),
      outputPath: text('连通区域 .geojson'),
      summaryPath: text('阈值、连通域、面积、血缘与限制 .json'),
      sourceCrs: text('已核验米制投影 CRS'),
      coordinateUnit: metresOnly(),
      band: bandNumber(),
      minimumScore: number(),
      maximumScore: number(),
      qualityPath: text('可选严格对齐的质量/完整度栅格'),
      qualityBand: bandNumber(),
      minimumQuality: number(),
      connectivity: integerChoice([4, 8], '默认 8'),
      minimumAreaHectares: number(undefined, { minimum: 0 }),
      maximumRegions: integer('防止碎片化输出失控，默认 5000', { minimum: 1, maximum: 20_000 }),
    },
    ['inputPath', 'outputPath', 'summaryPath', 'sourceCrs', 'coordinateUnit', 'band', 'minimumScore'],
  ),
  card: (args) => ({ label: '提取连续农业候选区域', kind: 'compute', detail: `输入：${shownText(args.inputPath)}` }),
  outputs: ['outputPath', 'summaryPath'],
  engine: (engines) => engines.extractAgriculturalRegions,
  // With 700 regions the model gets the first 500 and regionsTruncated true; the components and
  // the detail line still give the uncut totals.
  present: ({ summary: { method, selection, components, regions, warnings, limitations } }) => ({
    findings: {
      method,
      selection,
      components,
      regions: regions.slice(0, MAX_SHOWN_REGIONS),
      regionsTruncated: regions.length > MAX_SHOWN_REGIONS,
      warnings,
      limitations,
    },
    label: '完成农业候选区域提取',
    detail: `已从 ${selection.selectedPixels.toLocaleString()} 个阈值像元识别 ${components.detected} 个连通域，保留 ${components.retained} 个区域（${components.retainedAreaHectares.toFixed(4)} ha）。`,
  }),
});

/**
 * Only the share available in the first season counts for the crop: 100 kg/ha of nitrogen at a
 * fraction of 0.3 supplies 30 kg/ha.
 */
const organicInput = objectSchema(
  {
    name: text(),
    appliedKgPerHa: nutrientValuesSchema('投入养分量，kg·ha⁻¹'),
    firstSeasonAvailabilityFraction: nutrientValuesSchema('当季有效系数，0–1'),
  },
  ['name', 'appliedKgPerHa', 'firstSeasonAvailabilityFraction'],
);

/**
 * Fractions are by mass, not percent: 200 kg/ha of a product with 0.46 nitrogen brings 92 kg/ha.
 */
const product = objectSchema(
  {
    name: text(),
    rateKgPerHa: number(undefined, { minimum: 0 }),
    nutrientFraction: nutrientValuesSchema('产品养分质量分数，0–1'),
  },
  ['name', 'rateKgPerHa', 'nutrientFraction'],
);

/**
 * In the target-yield method, 8 t/ha at 25 kg per tonne demands 200 kg/ha. Less 80 from the soil
 * and 30 from organic inputs, 90 remain, and a recovery of 0.4 turns them into 225 kg/ha of
 * mineral nutrient. Recovery is a divisor, so a value of 0 has no meaningful answer where a need
 * remains.
 */
const calculateNutrientBalance = defineGisTool({
  name: 'calculate_nutrient_balance',
  description:
    '用显式参数按目标产量法核算 N、P2O5、K2O 养分平衡，并保存可审计 JSON。目标产量、单位产量养分需求、土壤供给、有机投入当季有效比例和矿质养分当季利用率必须来自用户资料或经过核验的来源；不得仅凭作物名称编造施肥处方。',
  parameters: objectSchema(
    {
      path: text('项目空间内以 .json 结尾的审计结果路径'),
      title: text(),
      targetYieldTPerHa: number(undefined, { exclusiveMinimum: 0, maximum: 500 }),
      cropDemandKgPerTonne: nutrientValuesSchema('单位产量养分需求，kg·t⁻¹'),
      indigenousSupplyKgPerHa: nutrientValuesSchema('土壤及非肥料来源当季供给，kg·ha⁻¹'),
      mineralRecoveryFraction: nutrientValuesSchema('矿质养分当季表观利用率，0–1'),
      organicInputs: list(organicInput, undefined, { maxItems: 30 }),
      upperLimitsKgPerHa: partialNutrientValuesSchema('用户依据当地规范或风险评估给出的矿质养分上限，kg·ha⁻¹'),
      plannedProducts: list(product, undefined, { maxItems: 30 }),
      assumptions: list(text(), undefined, { maxItems: 50 }),
      evidence: list(text(), '参数的文献、报告、田间试验或标准来源', { maxItems: 100 }),
    },
    [
      'path',
      'title',
      'targetYieldTPerHa',
      'cropDemandKgPerTonne',
      'indigenousSupplyKgPerHa',
      'mineralRecoveryFraction',
    ],
  ),
  card: (args) => ({ label: '核算施肥养分平衡', kind: 'compute', detail: `审计结果：${shownText(args.path)}` }),
  outputs: ['path'],
  engine: (engines) => engines.calculateNutrientBalance,
  // The detail line gives only the number of warnings; their text reaches the model through the
  // findings.
  present: ({ result: { nutrients, warnings, limitations } }) => ({
    findings: { nutrients, warnings, limitations },
    label: '完成施肥养分平衡核算',
    detail: `已计算 N、P₂O₅、K₂O 并保存可审计参数、公式和 ${warnings.length} 条风险提示。`,
  }),
});

/**
 * A complete block holds every treatment once, so 6 treatments in 4 blocks make 24 plots. The
 * GeoJSON needs both geoJsonPath and origin, a pairing that the schema leaves to the description.
 */
const designRandomizedBlockExperiment = defineGisTool({
  name: 'design_randomized_block_experiment',
  description:
    '生成可复现的随机完全区组设计（RCBD）CSV；提供米制投影坐标原点时，还可生成小区边界 GeoJSON。每个处理在每个区组中恰好出现一次，随机种子和空间参数会被完整记录。',
  parameters: objectSchema(
    {
      path: text('项目空间内以 .csv 结尾的随机化表路径'),
      geoJsonPath: text('可选，以 .geojson 结尾；提供时必须同时提供 origin'),
      title: text(),
      blockFactor: text('区组用于控制的主要梯度，如坡位、初始 SOC 或灌溉方向'),
      treatments: list(objectSchema({ id: text(), label: text() }, ['id', 'label']), undefined, {
        minItems: 2,
        maxItems: 100,
      }),
      blocks: integer(undefined, { minimum: 2, maximum: 50 }),
      seed: text('1–200 字符的可复现随机种子'),
      plotWidthM: number(undefined, { exclusiveMinimum: 0 }),
      plotLengthM: number(undefined, { exclusiveMinimum: 0 }),
      plotAlleyM: number(undefined, { minimum: 0 }),
      blockAlleyM: number(undefined, { minimum: 0 }),
      blockDirection: choice(['rows', 'columns']),
      origin: objectSchema(
        { x: number(), y: number(), crs: text('米制投影坐标系，如 EPSG:32650'), coordinateUnit: choice(['m']) },
        ['x', 'y', 'crs', 'coordinateUnit'],
      ),
      rotationDegrees: number(undefined, { minimum: -3600, maximum: 3600 }),
    },
    ['path', 'title', 'blockFactor', 'treatments', 'blocks', 'seed', 'plotWidthM', 'plotLengthM'],
  ),
  card: (args) => ({
    label: '随机化区组试验并生成小区布局',
    kind: 'compute',
    detail: `随机化表：${shownText(args.path)}`,
  }),
  outputs: ['path'],
  optionalOutputs: ['geoJsonPath'],
  engine: (engines) => engines.designRandomizedBlockExperiment,
  // Here plots is a number and assignments is the list. The flag compares the number with the
  // limit, so 100 plots are shown whole and 101 set it.
  present: ({ files, seed, plots, assignments, warnings }) => ({
    findings: {
      seed,
      plots,
      assignments: assignments.slice(0, MAX_SHOWN_PLOTS),
      truncated: plots > MAX_SHOWN_PLOTS,
      warnings,
    },
    label: '完成随机区组试验设计',
    detail: `已按种子“${seed.slice(0, MAX_SHOWN_SEED_CHARS)}”生成 ${plots} 个小区、${files.length} 个可复核文件。`,
  }),
});

export const agronomyTools = [
  buildAgriculturalSuitability,
  extractAgriculturalRegions,
  calculateNutrientBalance,
  designRandomizedBlockExperiment,
];

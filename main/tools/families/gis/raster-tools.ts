/*
 * Describes the raster tools as records: a parameter schema, a card, the keys of the output paths,
 * the engine function to use and a way to present its report. The engine arrives as an argument,
 * so this module needs no import of it, although main loads the tool table as well as the worker.
 * What present returns as findings is joined to the file listing in the worker and becomes the
 * JSON output. The order in outputs is binding: prepareCall reads the earlier states in that
 * order, and the worker pairs them with the engine's files by position.
 */
import { shownText } from '../../activity-card.ts';
import { choice, integer, list, number, objectSchema, text } from '../../schema.ts';
import { anyCoordinateUnit, bandNumber, integerChoice } from './parameters.ts';
import { preparationAdvice } from './raster-preparation.ts';
import { defineGisTool } from './tool-record.ts';

/** The whole lists stay in the audit files. */
const MAX_SHOWN_ENTRIES = 500;

/**
 * At most 20 bands fit in one call, so a raster with 50 needs three. A maxSamplePixels beyond its
 * range doesn't end in a refusal; the hostile input test counts it among the lenient numbers.
 */
const analyzeGeoTiff = defineGisTool({
  name: 'analyze_geotiff',
  description:
    '读取真实 GeoTIFF/COG 的尺寸、波段、分块、NoData、GeoKeys、EPSG、范围、分辨率、像元面积和抽样统计，并保存带 SHA-256 的审计 JSON：本工具写出文件，要列入执行计划。不会根据文件名或波段序号猜测传感器、物理量或缩放系数。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 .tif/.tiff 输入'),
      outputPath: text('项目空间内 .json 审计输出'),
      bands: list(bandNumber(), '可选，1 基波段序号；超过 20 波段时必须选择', { minItems: 1, maxItems: 20 }),
      maxSamplePixels: integer('每波段快速统计的最大抽样像元数', { minimum: 10_000, maximum: 4_000_000 }),
    },
    ['inputPath', 'outputPath'],
  ),
  // The kind isn't only for the card: runCall asks for the card again after the run and copies its
  // kind into the result.
  card: (args) => ({ label: '质检 GeoTIFF 与波段统计', kind: 'verify', detail: `输入：${shownText(args.inputPath)}` }),
  outputs: ['outputPath'],
  engine: (engines) => engines.analyzeGeoTiff,
  // With a single output, the engine hands over a report; the tools below with several files hand
  // over a summary instead.
  present: ({ report: { raster, georeference, bands, warnings } }) => ({
    findings: { raster, georeference, bands, warnings },
    label: '完成 GeoTIFF 专业质检',
    detail: `已核验 ${raster.width} × ${raster.height} 像元、${raster.bands} 个波段，并保存空间参考与抽样统计。`,
  }),
});

/**
 * Class names come from classLabels alone, and a code without an entry stays unnamed. Labels that
 * match no class return as unusedLabels, which points to a wrong dictionary or band.
 */
const summarizeCategoricalRaster = defineGisTool({
  name: 'summarize_categorical_raster',
  description:
    '对真实分类 GeoTIFF 的一个波段逐像元精确统计各类别编码的像元数、NoData、比例和可核验的米制面积，并保存带源文件 SHA-256 的审计 JSON。类别名称只来自显式的 classLabels，不根据编码、颜色或文件名猜测；不把类别编码当作连续变量求均值；本工具不是分类精度评价。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 .tif/.tiff 分类栅格'),
      outputPath: text('项目空间内 .json 精确频数与面积报告'),
      band: bandNumber('要统计的 1 基分类波段'),
      classLabels: list(
        objectSchema({ value: number('栅格中的真实类别值'), label: text('经数据字典或资料核验的类别名称') }, [
          'value',
          'label',
        ]),
        '可选显式类别字典；未提供的值保持无标签',
        { maxItems: 5000 },
      ),
    },
    ['inputPath', 'outputPath', 'band'],
  ),
  card: (args) => ({ label: '统计分类栅格类别与面积', kind: 'compute', detail: `输入：${shownText(args.inputPath)}` }),
  outputs: ['outputPath'],
  engine: (engines) => engines.summarizeCategoricalRaster,
  // Only the output is shortened. The farm raster has 572 classes, so 500 are listed and
  // classesTruncated is true, while totals still says 572. With exactly 500 classes nothing is cut
  // and the flag stays false.
  present: ({ report: { source, georeference, totals, classes, unusedLabels, warnings, limitations } }) => ({
    findings: {
      source,
      georeference,
      totals,
      classes: classes.slice(0, MAX_SHOWN_ENTRIES),
      classesTruncated: classes.length > MAX_SHOWN_ENTRIES,
      unusedLabels: unusedLabels.slice(0, MAX_SHOWN_ENTRIES),
      warnings,
      limitations,
    },
    label: '完成分类栅格精确统计',
    detail: `已统计 ${totals.validPixels.toLocaleString()} 个有效像元、${totals.classes} 个类别，NoData ${totals.noDataPixels.toLocaleString()} 个。`,
  }),
});

/**
 * Scale and offset are asked for each band because they act differently on the ratio. A scale
 * common to both cancels out, but an offset doesn't: 0.3 and 0.1 give 0.2 / 0.4 = 0.5, and with
 * 0.1 taken off each they give 0.2 / 0.2 = 1.
 */
const calculateNormalizedDifference = defineGisTool({
  name: 'calculate_normalized_difference_raster',
  description:
    '用同一 GeoTIFF 中两个显式指定的波段计算 (A-B)/(A+B)，输出保留空间参考的 Float32 GeoTIFF 与审计 JSON。两个波段的物理含义、缩放和偏移必须明确，不得仅凭卫星名称猜测波段。适用于 NDVI、NDWI、NBR 等经过核验的双波段指数。' +
    preparationAdvice('影像超过 25,000,000 个像元时，先裁剪研究区', 'gdal_translate -projwin'),
  parameters: objectSchema(
    {
      inputPath: text('项目空间内多波段 .tif/.tiff'),
      outputPath: text('项目空间内 .tif/.tiff 指数栅格'),
      summaryPath: text('项目空间内 .json 审计文件'),
      numeratorBand: bandNumber('公式 A 的 1 基波段序号'),
      denominatorBand: bandNumber('公式 B 的 1 基波段序号'),
      indexName: text('指数名称，如 NDVI；仅用于记录，不改变公式'),
      numeratorLabel: text('A 波段经核验的物理含义'),
      denominatorLabel: text('B 波段经核验的物理含义'),
      numeratorScale: number('A 缩放系数，默认 1'),
      numeratorOffset: number('A 偏移，默认 0'),
      denominatorScale: number('B 缩放系数，默认 1'),
      denominatorOffset: number('B 偏移，默认 0'),
      outputNoData: number('输出 NoData，默认 -9999'),
    },
    [
      'inputPath',
      'outputPath',
      'summaryPath',
      'numeratorBand',
      'denominatorBand',
      'indexName',
      'numeratorLabel',
      'denominatorLabel',
    ],
  ),
  card: (args) => ({ label: '计算标准化差异指数栅格', kind: 'compute', detail: `输出：${shownText(args.outputPath)}` }),
  outputs: ['outputPath', 'summaryPath'],
  engine: (engines) => engines.calculateNormalizedDifference,
  // The name in the detail is the caller's indexName, a mere record: calling the index NDVI
  // doesn't choose the bands.
  present: ({ summary: { formula, index, statistics, quality, warnings } }) => ({
    findings: { formula, index, statistics, quality, warnings },
    label: '完成标准化差异指数栅格',
    detail: `已按显式波段和缩放参数计算 ${index.name}，有效像元 ${statistics.validCount}，并输出 Float32 GeoTIFF 与审计 JSON。`,
  }),
});

/**
 * Zones and raster must share one CRS, since nothing is reprojected here. subpixelSamples counts
 * per axis and matters to the fractional mode: 4 means 16 samples in a cell, so coverage moves in
 * steps of 1/16, and 8 means 64.
 */
const summarizeRasterByPolygons = defineGisTool({
  name: 'summarize_raster_by_polygons',
  description:
    '把土壤、遥感、产量或环境等连续栅格汇总到地块或管理分区的 Polygon/MultiPolygon，输出带覆盖加权统计的 GeoJSON 与审计 JSON。矢量与栅格的 CRS、NoData、物理量、缩放和边界覆盖方式均须显式说明；支持像元中心法或确定性的子像元覆盖；不会静默重投影。',
  parameters: objectSchema(
    {
      zonesPath: text('项目空间内 Polygon/MultiPolygon .geojson/.json 分区'),
      rasterPath: text('与分区处于相同 CRS 的 .tif/.tiff 连续栅格'),
      outputPath: text('带分区统计字段的 .geojson 输出'),
      summaryPath: text('带 SHA-256、仿射参数、覆盖策略和限制的 .json 审计输出'),
      sourceCrs: text('矢量与栅格共同且已核验的 CRS，如 EPSG:32651'),
      coordinateUnit: anyCoordinateUnit(),
      zoneIdField: text('分区中非空且唯一的标识字段'),
      band: bandNumber('要统计的 1 基波段'),
      valueLabel: text('经核验的物理量名称，如土壤有机碳含量'),
      valueUnit: text('物理量单位，如 g·kg⁻¹'),
      scale: number('原始像元缩放系数，默认 1'),
      offset: number('原始像元偏移，默认 0'),
      coverageMode: choice(['center', 'fractional'], 'center 按像元中心；fractional 用规则子样本估计边界覆盖'),
      subpixelSamples: integerChoice([2, 4, 8], 'fractional 模式每轴子样本数，默认 4'),
    },
    [
      'zonesPath',
      'rasterPath',
      'outputPath',
      'summaryPath',
      'sourceCrs',
      'coordinateUnit',
      'zoneIdField',
      'band',
      'valueLabel',
      'valueUnit',
    ],
  ),
  card: (args) => ({ label: '汇总栅格到农业分区', kind: 'compute', detail: `栅格：${shownText(args.rasterPath)}` }),
  outputs: ['outputPath', 'summaryPath'],
  engine: (engines) => engines.summarizeRasterByPolygons,
  // The detail takes its counts from totals, so they cover all zones even when the list is cut to
  // 500. A zone without valid data still counts as a zone, hence the two numbers.
  present: ({ summary: { variable, coverage, totals, zones, warnings, limitations } }) => ({
    findings: {
      variable,
      coverage,
      totals,
      zones: zones.slice(0, MAX_SHOWN_ENTRIES),
      zonesTruncated: zones.length > MAX_SHOWN_ENTRIES,
      warnings,
      limitations,
    },
    label: '完成矢量—栅格分区统计',
    detail: `已将栅格汇总到 ${totals.zones} 个分区；${totals.zonesWithValidData} 个分区具有有效数据，并保留 NoData 与覆盖权重。`,
  }),
});

/**
 * verticalScaleToMetres must be above zero, as 0 would flatten the terrain and a negative value
 * would turn slopes around. Heights in centimetres take 0.01, so 12,345 becomes 123.45 m. The
 * offset is added after that and leaves slopes alone, which depend on differences. A cell of
 * 0.0005° lies under the default threshold of 0.001°, so its aspect becomes NoData.
 */
const deriveTerrainFromDem = defineGisTool({
  name: 'derive_terrain_from_dem',
  description:
    '用 Horn 3×3 梯度从 DEM 派生坡度和坡向 Float32 GeoTIFF，并保存完整的审计 JSON。米制投影和经纬度 DEM 都可直接使用，经纬度按每行纬度换算为米；拒绝 EPSG:3857。支持旋转或剪切的米制网格；NoData 严格传播；坡向为自北顺时针的下坡方向。用户想看图时，在同一计划里接着用 run_statistical_analysis 画出 PNG。' +
    preparationAdvice('超过 8,000,000 个像元的先裁剪', 'gdal_translate'),
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 DEM .tif/.tiff'),
      slopePath: text('坡度（度）.tif/.tiff 输出'),
      aspectPath: text('坡向（0°北、90°东）.tif/.tiff 输出'),
      summaryPath: text('方法、统计、血缘和限制 .json'),
      sourceCrs: text('已核验的 CRS，如 EPSG:4547 或 EPSG:4326'),
      coordinateUnit: anyCoordinateUnit('经纬度 DEM 为 degrees，米制投影为 metres'),
      band: bandNumber('DEM 的 1 基高程波段'),
      elevationLabel: text('高程物理含义，如正高或椭球高'),
      verticalUnitLabel: text('原始高程单位'),
      verticalScaleToMetres: number('原始高程乘以此值换算为米', { exclusiveMinimum: 0 }),
      verticalOffsetMetres: number('缩放后追加的米制偏移，默认 0'),
      outputNoData: number('输出 NoData，默认 -9999'),
      flatSlopeThresholdDegrees: number('低于该坡度的像元坡向记为 NoData，默认 0.001°', { minimum: 0, maximum: 10 }),
    },
    [
      'inputPath',
      'slopePath',
      'aspectPath',
      'summaryPath',
      'sourceCrs',
      'coordinateUnit',
      'band',
      'elevationLabel',
      'verticalUnitLabel',
      'verticalScaleToMetres',
    ],
  ),
  card: (args) => ({ label: '计算 DEM 坡度与坡向', kind: 'compute', detail: `DEM：${shownText(args.inputPath)}` }),
  outputs: ['slopePath', 'aspectPath', 'summaryPath'],
  engine: (engines) => engines.deriveTerrainFromDem,
  // The source is used for the size in the detail and isn't repeated in the findings. The count is
  // that of slope cells; aspect can have fewer, because flat cells have no direction.
  present: ({ summary: { source, method, statistics, warnings, limitations } }) => ({
    findings: { method, statistics, warnings, limitations },
    label: '完成 DEM 坡度与坡向分析',
    detail: `已生成 ${source.width} × ${source.height} 坡度/坡向栅格；有效坡度像元 ${statistics.slopeDegrees.validCount.toLocaleString()}。`,
  }),
});

/**
 * The constants above aren't exported, so a new definition stays out of reach until it is listed
 * here.
 */
export const rasterTools = [
  analyzeGeoTiff,
  summarizeCategoricalRaster,
  calculateNormalizedDifference,
  summarizeRasterByPolygons,
  deriveTerrainFromDem,
];

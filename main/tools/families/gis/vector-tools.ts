/*
 * Declares five tools over GeoJSON files and exports them as one list. Each record goes through
 * defineGisTool, which adds a perform that picks the engine function, awaits it with the root, the
 * arguments and the stop signal, and hands its result to present. The records do no geometry and
 * touch no files themselves. In present the engine's result is divided: findings go to the model
 * in capped form, while label and detail sum the run up in one line. The records share no state,
 * so their order matters only for the list at the end.
 */
import type { JsonObject } from '../../../../contracts/values.ts';
import { listing } from '../../../gis/listing.ts';
import { shownText } from '../../activity-card.ts';
import { choice, flag, integer, list, number, objectSchema, text } from '../../schema.ts';
import { anyCoordinateUnit, metresOnly } from './parameters.ts';
import { defineGisTool } from './tool-record.ts';

/**
 * Cuts only what the model is told: of 250 skipped records the first 100 enter the findings, in
 * the engine's order.
 */
const MAX_SHOWN_SKIPS = 100;
/**
 * Applied to the unmatched points and to the overlap conflicts separately, so up to 100 entries
 * can appear in all.
 */
const MAX_SHOWN_POINTS = 50;
/**
 * Handed over once per layer path, because the overlay card puts two paths on one line.
 */
const MAX_SHOWN_LAYER_CHARS = 120;

/**
 * The arguments are plain JSON without checked types here, so both values pass through shownText
 * instead of going into the text as they are.
 */
function inputToOutput(args: JsonObject): string {
  return `${shownText(args.inputPath)} → ${shownText(args.outputPath)}`;
}

/**
 * The report is the one file this tool writes, so outputs has a single entry. idField is left out
 * of the required list, and a file without an identifier can still be checked.
 */
const analyzeGeoJson = defineGisTool({
  name: 'analyze_geojson',
  description:
    '对项目空间内真实的 GeoJSON FeatureCollection 执行农业 GIS 与国土空间质检，并保存可审计 JSON：几何类型、坐标范围、属性结构、空几何、重复标识、OGC 有效性、面积与长度，并返回各要素的面积或长度。必须显式声明 CRS 和坐标单位；EPSG:3857 不用于面积或距离决策。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 .geojson/.json 输入'),
      outputPath: text('项目空间内 .json 质检报告输出，不能覆盖输入'),
      sourceCrs: text('经过核验的 CRS，如 EPSG:4326、EPSG:4490、EPSG:32651'),
      coordinateUnit: anyCoordinateUnit('输入坐标单位；禁止猜测'),
      idField: text('可选唯一标识字段，如地块编号或区县名；用于查重，并标明各要素的面积或长度'),
    },
    ['inputPath', 'outputPath', 'sourceCrs', 'coordinateUnit'],
  ),
  // A card sees the arguments but no result, so it can name the input and not yet say anything
  // about its content.
  card: (args) => ({ label: '质检 GeoJSON 与空间计量', kind: 'verify', detail: `输入：${shownText(args.inputPath)}` }),
  outputs: ['outputPath'],
  // A selector instead of an import: the function is looked up when perform passes the engines in,
  // so building this record loads no engine.
  engine: (engines) => engines.analyzeGeoJson,
  // The per-feature measures come beside the report, not in it, and are spread into the findings
  // through listing. coordinateCount is used only for the detail line.
  present: ({ report: { featureCount, coordinateCount, geometryTypes, bbox, metrics, warnings }, measures }) => ({
    findings: { featureCount, geometryTypes, bbox, metrics, ...listing('measures', measures), warnings },
    label: '完成 GeoJSON 专业质检',
    detail: `已核验 ${featureCount} 个要素、${coordinateCount} 个坐标节点，并保存 CRS、几何、属性与计量审计。`,
  }),
});

/** What the buffers cover together is what users ask for; only where that is unknown, their areas are added up. */
function describeArea({ areaHectares, coveredAreaHectares }: { areaHectares: number; coveredAreaHectares?: number }) {
  // Compares with undefined because 0 is a real result: a covered area of 0 reads 0.000 ha and
  // does not fall back to the sum. Two buffers of 2 ha and 3 ha that share 1 ha have a sum of 5
  // but cover 4, and 4.000 is shown.
  return coveredAreaHectares === undefined
    ? `面积合计 ${areaHectares.toFixed(3)} ha`
    : `共覆盖 ${coveredAreaHectares.toFixed(3)} ha`;
}

/**
 * Two numeric bounds cannot leave out a value between them, so it is the parameter's text that
 * says the distance must not be 0. The signs differ in meaning: a negative distance shrinks and is
 * meant for polygons alone.
 */
const bufferGeoJson = defineGisTool({
  name: 'buffer_geojson',
  description:
    '用 OGC 拓扑运算对项目空间内的点、线或面 GeoJSON 执行真实的平面缓冲，输出 GeoJSON 与审计 JSON。只接受显式声明的米制投影 CRS，拒绝经纬度和 EPSG:3857。输出保留源属性、源文件 SHA-256 以及每个要素的缓冲距离和面积，并返回各要素的面积和重叠部分只计一次的总覆盖面积。缓冲阈值必须来自研究设计、法规或专业判断；不得把几何距离直接解释为风险区或管理边界。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 .geojson/.json 输入'),
      outputPath: text('缓冲面 .geojson 输出，不能覆盖输入'),
      summaryPath: text('缓冲参数、面积、跳过记录和方法边界 .json'),
      sourceCrs: text('经过核验的米制投影 CRS，如 EPSG:32651'),
      coordinateUnit: metresOnly('必须明确为 metres'),
      distanceMetres: number('非零缓冲距离；负值仅适用于面内缩', { minimum: -1_000_000, maximum: 1_000_000 }),
      quadrantSegments: integer('每四分之一圆的线段数，默认 8', { minimum: 1, maximum: 32 }),
      idField: text('可选要素标识字段，用于错误定位'),
      invalidGeometryPolicy: choice(['error', 'skip'], '无效几何处理策略；正式分析默认 error'),
    },
    ['inputPath', 'outputPath', 'summaryPath', 'sourceCrs', 'coordinateUnit', 'distanceMetres'],
  ),
  card: (args) => ({ label: '生成米制投影缓冲区', kind: 'compute', detail: inputToOutput(args) }),
  outputs: ['outputPath', 'summaryPath'],
  engine: (engines) => engines.bufferGeoJson,
  // describeArea gets the whole output object, so areaHectares has to stay a number there, while
  // coveredAreaHectares may be absent. Parameters and limitations are passed on whole; only
  // skipped is cut here.
  present: ({ summary: { parameters, output, skipped, warnings, limitations }, buffers }) => ({
    findings: {
      parameters,
      output,
      ...listing('buffers', buffers),
      skipped: skipped.slice(0, MAX_SHOWN_SKIPS),
      warnings,
      limitations,
    },
    label: '完成米制投影缓冲分析',
    detail: `已生成 ${output.features} 个缓冲面、${output.coordinateCount} 个坐标节点，${describeArea(output)}。`,
  }),
});

/**
 * One sourceCrs and one coordinateUnit stand for both layers, so a layer in another CRS has to be
 * reprojected before it can be used here. The two ID fields are required, since each piece is
 * traced back to its sources by them.
 */
const overlayGeoJsonPolygons = defineGisTool({
  name: 'overlay_geojson_polygons',
  description:
    '用 OGC 拓扑运算对处于同一米制投影 CRS 的两个 Polygon/MultiPolygon 图层求相交或差集，输出 GeoJSON 与审计 JSON。相交保留双方唯一 ID、每个图斑的面积及其占双方的比例，并在结果中逐个列出；差集按顺序逐个扣除覆盖要素。拒绝经纬度和 EPSG:3857。覆盖图层内部若有重叠，逐对相交的面积之和会重复计算，工具会明确提示。',
  parameters: objectSchema(
    {
      subjectPath: text('主体面 .geojson/.json'),
      overlayPath: text('覆盖/约束面 .geojson/.json'),
      outputPath: text('叠加结果 .geojson'),
      summaryPath: text('来源哈希、候选对、面积和边界 .json'),
      sourceCrs: text('两个图层共同且经核验的米制投影 CRS'),
      coordinateUnit: metresOnly(),
      operation: choice(['intersection', 'difference']),
      subjectIdField: text('主体面非空唯一 ID 字段'),
      overlayIdField: text('覆盖面非空唯一 ID 字段'),
      subjectFields: list(text(), '可选，输出为 subject_ 前缀字段', { maxItems: 30 }),
      overlayFields: list(text(), '可选，intersection 输出为 overlay_ 前缀字段', { maxItems: 30 }),
      invalidGeometryPolicy: choice(['error', 'skip'], '默认 error，避免静默丢失地块'),
    },
    [
      'subjectPath',
      'overlayPath',
      'outputPath',
      'summaryPath',
      'sourceCrs',
      'coordinateUnit',
      'operation',
      'subjectIdField',
      'overlayIdField',
    ],
  ),
  // Shows the two inputs and not the outputs, each with its own substitute text and the same
  // length limit.
  card: (args) => ({
    label: '执行面图层拓扑叠加',
    kind: 'compute',
    detail: [
      shownText(args.subjectPath, '主体待核验', MAX_SHOWN_LAYER_CHARS),
      shownText(args.overlayPath, '覆盖层待核验', MAX_SHOWN_LAYER_CHARS),
    ].join(' × '),
  }),
  outputs: ['outputPath', 'summaryPath'],
  engine: (engines) => engines.overlayGeoJsonPolygons,
  // The label follows the operation that the summary reports, not the argument. Whatever is not an
  // intersection gets the difference label, so a third operation would need its own case here.
  present: ({
    summary: { operation, subject, overlay, processing, output, skipped, warnings, limitations },
    pieces,
  }) => ({
    findings: {
      operation,
      subject,
      overlay,
      processing,
      output,
      ...listing('pieces', pieces),
      skipped: skipped.slice(0, MAX_SHOWN_SKIPS),
      warnings,
      limitations,
    },
    label: operation === 'intersection' ? '完成面图层相交叠加' : '完成面图层差集叠加',
    detail: `已输出 ${output.features} 个面要素、${output.coordinateCount} 个坐标节点，面积 ${output.areaHectares.toFixed(3)} ha。`,
  }),
});

/**
 * Takes no coordinate unit, unlike the other tools here. The two definitions are optional because
 * they are needed just for a CRS that is not built in.
 */
const reprojectGeoJson = defineGisTool({
  name: 'reproject_geojson',
  description:
    '用 proj4 把 GeoJSON 的全部坐标从经过核验的源 CRS 转换到目标 CRS，并保存数据血缘。已内置基于 WGS 84、CGCS2000、GRS80 的 EPSG 定义；未内置的 CRS 必须提供取自权威来源的 PROJ 或 WKT 定义（可用 .prj 文件的文本），不得仅凭 EPSG 编号猜测。',
  parameters: objectSchema(
    {
      inputPath: text('项目空间内 .geojson/.json 输入'),
      outputPath: text('项目空间内 .geojson 输出，不能覆盖输入'),
      sourceCrs: text(),
      targetCrs: text(),
      sourceDefinition: text('可选，经过核验的源 PROJ/WKT 定义'),
      targetDefinition: text('可选，经过核验的目标 PROJ/WKT 定义'),
    },
    ['inputPath', 'outputPath', 'sourceCrs', 'targetCrs'],
  ),
  card: (args) => ({ label: '重投影 GeoJSON', kind: 'compute', detail: inputToOutput(args) }),
  outputs: ['outputPath'],
  engine: (engines) => engines.reprojectGeoJson,
  // The one present here that reads the arguments: it takes the count from the result and repeats
  // the CRS names as the caller gave them.
  present: ({ coordinateCount }, { sourceCrs, targetCrs }) => ({
    findings: { coordinateCount, sourceCrs, targetCrs },
    label: '完成 GeoJSON 重投影',
    detail: `已转换 ${coordinateCount} 个坐标节点，并记录源/目标 CRS、轴顺序和输入 SHA-256。`,
  }),
});

/**
 * overlapPolicy is required although it has a preferred value, so the caller has to decide how a
 * point in several polygons counts. With all, such a point can add to more than one zone.
 */
const summarizePointsByPolygon = defineGisTool({
  name: 'summarize_points_by_polygon',
  description:
    '把土壤采样点、监测点或调查点汇总到地块或分区面，输出带点数及可选数值统计的 GeoJSON 与审计 JSON，并返回各分区的统计。两个图层必须使用同一个经过核验的 CRS；边界点和重叠面的处理策略会被显式记录，禁止静默重复计数。',
  parameters: objectSchema(
    {
      pointsPath: text('只含 Point 的 .geojson/.json'),
      polygonsPath: text('只含 Polygon/MultiPolygon 的 .geojson/.json'),
      outputPath: text('带汇总字段的 .geojson 输出'),
      summaryPath: text('可审计 .json 汇总'),
      sourceCrs: text(),
      coordinateUnit: anyCoordinateUnit(),
      polygonIdField: text('面数据中非空、唯一的分区标识字段'),
      pointIdField: text('可选点标识字段'),
      pointValueField: text('可选数值字段，计算 count/mean/min/max/SD'),
      overlapPolicy: choice(['error', 'first', 'all'], '点落入多个面时的策略；正式分析优先 error'),
      includeBoundary: flag('边界点是否计入，默认 true'),
    },
    [
      'pointsPath',
      'polygonsPath',
      'outputPath',
      'summaryPath',
      'sourceCrs',
      'coordinateUnit',
      'polygonIdField',
      'overlapPolicy',
    ],
  ),
  card: (args) => ({ label: '汇总采样点到地块分区', kind: 'compute', detail: `输出：${shownText(args.outputPath)}` }),
  outputs: ['outputPath', 'summaryPath'],
  // The engine function has another name than the tool, so a search for the tool name does not
  // lead to it.
  engine: (engines) => engines.spatialJoinPointsToPolygons,
  // The counts are passed on whole while both lists of points are cut, so the totals can be larger
  // than the lists. policy.overlap is returned under the name of the argument that set it.
  present: ({ summary: { counts, policy, zones, unmatchedPointIds, overlapConflicts } }) => ({
    findings: {
      counts,
      ...listing('zones', zones),
      overlapPolicy: policy.overlap,
      unmatchedPointIds: unmatchedPointIds.slice(0, MAX_SHOWN_POINTS),
      overlapConflicts: overlapConflicts.slice(0, MAX_SHOWN_POINTS),
    },
    label: '完成采样点—地块空间汇总',
    detail: `已汇总 ${counts.points} 个点至 ${counts.polygons} 个分区；匹配 ${counts.matchedPoints} 点，未匹配 ${counts.unmatchedPoints} 点。`,
  }),
});

/**
 * The order here carries over into GIS_TOOL_TABLE, and a record that is defined above but not
 * listed would not reach it.
 */
export const vectorTools = [
  analyzeGeoJson,
  bufferGeoJson,
  overlayGeoJsonPolygons,
  reprojectGeoJson,
  summarizePointsByPolygon,
];

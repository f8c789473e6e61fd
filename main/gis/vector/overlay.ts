/*
 * Runs a polygon overlay of two GeoJSON layers, from raw arguments to a written map and its audit
 * report. Arguments are checked before either layer is parsed, and layer sizes before the engine
 * starts, so a hopeless request fails early. Within the engine both layers are prepared, then the
 * subjects pass one by one through a shared collector. Afterwards only its features and counters
 * and the areas of the polygons are needed to build the map and the summary, which are written
 * together at the end.
 */
import { asRecord, asText, isOneOf, type JsonObject } from '../../../contracts/values.ts';
import { listWithin, nonBlankText } from '../frame/arguments.ts';
import { hectares, requireProjectedMetres } from '../frame/crs.ts';
import { grouped, MAX_OVERLAY_FEATURES_PER_LAYER, MAX_OVERLAY_PAIR_TESTS } from '../frame/limits.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, sha256Of, warningsOf } from '../frame/report.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { requireFittingSpace } from './contradicted-crs.ts';
import { withGeometryEngine } from './geometry-engine.ts';
import { assertGeoJsonSourceUnchanged, type Feature, layerSource, type ParsedGeoJson, parseGeoJson } from './layer.ts';
import { mapText } from './map-text.ts';
import { type OverlaySide, type PreparedPolygon, prepare } from './overlay-layer.ts';
import { OverlayPieces } from './overlay-pieces.ts';
import { invalidGeometryPolicyOf } from './unusable-feature.ts';

/**
 * These names are also the method names of OverlayPieces, through which the chosen operation is
 * called. A new entry needs a method of the same name there.
 */
const OPERATIONS = ['intersection', 'difference'] as const;
const MAX_COPIED_FIELDS = 30;
const MAX_FIELD_CHARS = 120;
const MISSING_ID_FIELD = '主体面和覆盖面都必须提供非空唯一标识字段。';

/**
 * A missing list means that no fields are copied. A bad entry refuses the whole request instead of
 * being dropped, so the caller never gets fewer columns than asked for.
 */
function readFieldList(value: unknown, label: string): string[] {
  const list = listWithin(value ?? [], 0, MAX_COPIED_FIELDS, `${label} 最多选择 ${MAX_COPIED_FIELDS} 个字段。`);
  const fields = list.map(asText);
  // Blank names are found by trimming, but the names themselves are passed on untrimmed.
  if (fields.some((field) => !field.trim() || field.length > MAX_FIELD_CHARS)) {
    throw new Error(`${label} 包含空字段名或过长字段名。`);
  }
  // For "code", "code" the set has size 1 against a list of 2. Both entries would otherwise fall
  // on the same prefixed property.
  if (new Set(fields).size < fields.length) throw new Error(`${label} 不能包含重复字段。`);
  return fields;
}

/**
 * Everything that can be judged from the arguments alone comes first; the two layers are parsed
 * last because that is the expensive part.
 */
async function readRequest(root: string, args: JsonObject) {
  const subjectPath = requireExtension(args.subjectPath, EXTENSIONS.layer, '主体面输入');
  const overlayPath = requireExtension(args.overlayPath, EXTENSIONS.layer, '覆盖面输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '叠加矢量输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '叠加审计输出');
  // All four paths take part, so that an output can replace neither a source nor the other output.
  await requireDifferentPaths(root, {
    主体输入: subjectPath,
    覆盖输入: overlayPath,
    矢量输出: outputPath,
    审计输出: summaryPath,
  });
  // Areas and shares are computed in the plane, which makes sense only for projected coordinates
  // in metres.
  const space = requireProjectedMetres(args, '面叠加分析');
  const { operation } = args;
  if (!isOneOf(OPERATIONS, operation)) throw new Error('operation 必须是 intersection 或 difference。');
  const subjectIdField = nonBlankText(args.subjectIdField, MISSING_ID_FIELD);
  const overlayIdField = nonBlankText(args.overlayIdField, MISSING_ID_FIELD);
  const subjectFields = readFieldList(args.subjectFields, 'subjectFields');
  const overlayFields = readFieldList(args.overlayFields, 'overlayFields');
  const policy = invalidGeometryPolicyOf(args.invalidGeometryPolicy);

  // The layers are parsed side by side, but the results keep the order of the calls: subject
  // first, overlay second.
  const layers = await Promise.all([parseGeoJson(root, subjectPath), parseGeoJson(root, overlayPath)]);
  const subject: OverlaySide = { name: 'subject', layer: layers[0], idField: subjectIdField, fields: subjectFields };
  const overlay: OverlaySide = { name: 'overlay', layer: layers[1], idField: overlayIdField, fields: overlayFields };
  return { outputPath, summaryPath, space, operation, policy, subject, overlay };
}

/**
 * Bounds the work by layer size and by product: 2,000 subjects and 3,000 overlays make 6,000,000
 * pairs. It counts features before unusable ones are skipped, so the result is an upper bound for
 * the pairs that are really computed.
 */
function countPairTests(subject: ParsedGeoJson, overlay: ParsedGeoJson): number {
  if (Math.max(subject.features.length, overlay.features.length) > MAX_OVERLAY_FEATURES_PER_LAYER) {
    throw new Error(`面叠加每个图层最多支持 ${grouped(MAX_OVERLAY_FEATURES_PER_LAYER)} 个要素。`);
  }
  const pairs = subject.features.length * overlay.features.length;
  if (pairs <= MAX_OVERLAY_PAIR_TESTS) return pairs;
  throw new Error(
    `主体面与覆盖面的候选组合为 ${grouped(pairs)}，超过 ${grouped(MAX_OVERLAY_PAIR_TESTS)} 上限；请先按行政区、网格或空间索引分块。`,
  );
}

/**
 * The hash ties the map to the exact content of the source that was read.
 */
function sideLineage({ layer, idField }: OverlaySide) {
  return { path: layer.path, sha256: layer.sha256, idField };
}

/**
 * The input count covers the whole layer, the processed count and the area only its usable
 * polygons. Where polygons of one layer overlap, the shared part is in the total twice.
 */
function sideReport({ layer }: OverlaySide, polygons: PreparedPolygon[]) {
  return {
    ...layerSource(layer),
    inputFeatures: layer.features.length,
    processedFeatures: polygons.length,
    totalAreaSquareMetres: polygons.reduce((sum, { area }) => sum + area, 0),
  };
}

/** What a piece is and how large, without the properties that it carries on. */
function pieceReport({ properties }: Feature) {
  const added = asRecord(properties);
  return {
    subjectId: added._vesk_subject_id,
    overlayId: added._vesk_overlay_id,
    areaSquareMetres: added._vesk_area_m2,
    subjectShare: added._vesk_subject_share ?? added._vesk_remaining_share,
  };
}

/**
 * Returns what the writer reports plus a short entry per piece, in the order of the map's
 * features. These entries are not part of the summary.
 */
export async function overlayGeoJsonPolygons(root: string, args: JsonObject, signal?: StopSignal) {
  const { outputPath, summaryPath, space, operation, policy, subject, overlay } = await readRequest(root, args);
  // Has to come before the engine block, since it is what keeps the pairwise work within bounds.
  const possiblePairTests = countPairTests(subject.layer, overlay.layer);
  requireFittingSpace([subject.layer, overlay.layer], space);

  // The prepared shapes come from this engine, so all work on them stays inside the callback.
  const { subjects, overlays, pieces } = await withGeometryEngine((engine) => {
    const subjects = prepare(engine, subject, policy, signal);
    const overlays = prepare(engine, overlay, policy, signal);
    // Takes only the overlays that survived preparation, so a skipped overlay neither cuts nor
    // subtracts anything.
    const pieces = new OverlayPieces(engine, overlays.polygons, signal);
    // Subjects are handled in layer order, which also fixes the order of the output features.
    for (const polygon of subjects.polygons) pieces[operation](polygon);
    return { subjects, overlays, pieces };
  });
  // Both sources are checked again after the computation and before anything is written, so that
  // the recorded hashes do not describe files that changed meanwhile.
  await Promise.all([subject, overlay].map(({ layer }) => assertGeoJsonSourceUnchanged(root, layer)));

  const { features, zeroAreaResults } = pieces;
  const lineage = { ...space, subject: sideLineage(subject), overlay: sideLineage(overlay) };
  // Built before the summary, which needs the hash of these very bytes. An oversized map throws
  // here, before any output exists.
  const map = mapText({ features, operation, lineage, crs: space.sourceCrs }, '面叠加结果超过 64 MB，请分区处理。');
  // Entries of both layers share one list; each carries the name of its side.
  const skipped = [...subjects.skipped, ...overlays.skipped];
  // The pair counts differ on purpose: 2 subjects and 3 overlays give 6 possible tests, but if
  // only 4 pairs of boxes meet, an intersection reports 4 candidates. A difference can report
  // fewer still, because it stops once a subject is used up.
  const summary = {
    ...reportHead('polygon overlay'),
    operation,
    ...space,
    subject: sideReport(subject, subjects.polygons),
    overlay: sideReport(overlay, overlays.polygons),
    processing: {
      possiblePairTests,
      bboxCandidatePairs: pieces.candidatePairs,
      polygonResults: features.length,
      zeroAreaResults,
      invalidGeometryPolicy: policy,
    },
    output: {
      path: outputPath,
      sha256: sha256Of(map),
      features: features.length,
      coordinateCount: pieces.coordinateCount,
      areaSquareMetres: pieces.area,
      areaHectares: hectares(pieces.area),
    },
    skipped,
    warnings: warningsOf(
      skipped.length > 0 && `${skipped.length} 个输入要素按 skip 策略排除；详见 skipped。`,
      zeroAreaResults > 0 && `${zeroAreaResults} 个候选结果仅接触、为空或面积极小，未输出为面要素。`,
      operation === 'intersection' &&
        '相交结果为逐主体—逐覆盖配对；若覆盖图层内部存在重叠，输出面积之和会重复计算重叠部分。',
    ),
    limitations: [
      '叠加使用显式同一米制投影 CRS 的平面 OGC 拓扑；未自动猜测或仅改写 CRS 标签。自定义 CRS 的定义、适用范围和形变仍需专业核验。',
      '相交输出按要素配对保留双方 ID；覆盖层内部重叠会导致汇总面积重复。差集按覆盖要素顺序连续扣除，几何结果不重复计数。',
      '几何叠加描述空间关系，不自动构成土地权属、用途管制、生态红线、污染责任或施肥禁限区结论。',
    ],
  };
  // The literal type of kind would widen to string in a separate constant without "as const".
  const outputs = [{ path: outputPath, kind: 'map' as const, content: map }];
  const written = await writeWithSummary(root, outputs, summaryPath, summary, signal);
  return { ...written, pieces: features.map(pieceReport) };
}

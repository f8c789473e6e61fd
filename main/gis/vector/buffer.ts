/*
 * Buffers each feature of a GeoJSON layer by a fixed distance in projected metres and writes a map
 * and an audit summary. bufferGeoJson checks paths, coordinate system and parameters, then feeds
 * the features one by one to a BufferedLayer, which collects buffers, areas and skipped features.
 * The geometry engine is needed while features are added and while the covered area is computed,
 * so both happen inside withGeometryEngine. What comes out is plain data for the reports. The
 * source is checked for changes before the output texts are built.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { checkedNumber, integerWithin, optionalText } from '../frame/arguments.ts';
import { hectares, requireProjectedMetres } from '../frame/crs.ts';
import { grouped, MAX_BUFFER_FEATURES, MAX_COORDINATES } from '../frame/limits.ts';
import { writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, sha256Of, warningsOf } from '../frame/report.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { requireFittingSpace } from './contradicted-crs.ts';
import { explainingFailure, type GeometryEngine, INVALID_GEOMETRY, withGeometryEngine } from './geometry-engine.ts';
import { countPositions, hasCoordinates, isWellFormed, type Polygonal, withoutBbox } from './geometry.ts';
import {
  assertGeoJsonSourceUnchanged,
  type Feature,
  featureIdentifier,
  geometryOf,
  layerSource,
  parseGeoJson,
  valueAsText,
  withAddedProperties,
} from './layer.ts';
import { mapText } from './map-text.ts';
import { planarPolygonArea } from './measures.ts';
import { featureName, invalidGeometryPolicyOf, skipReason, UnusableFeature } from './unusable-feature.ts';

const MAX_DISTANCE_METRES = 1_000_000;
const MAX_QUADRANT_SEGMENTS = 32;
const DEFAULT_QUADRANT_SEGMENTS = 8;

/**
 * Zero is refused as a distance, while a negative one is valid and shrinks polygons. The magnitude
 * is limited in both directions.
 */
function readParameters(args: JsonObject) {
  return {
    distanceMetres: checkedNumber(
      args.distanceMetres,
      `缓冲距离必须是非零有限数值，绝对值不得超过 ${grouped(MAX_DISTANCE_METRES)} m。`,
      (distance) => distance !== 0 && Math.abs(distance) <= MAX_DISTANCE_METRES,
    ),
    quadrantSegments: integerWithin(
      args.quadrantSegments ?? DEFAULT_QUADRANT_SEGMENTS,
      1,
      MAX_QUADRANT_SEGMENTS,
      `quadrantSegments 必须是 1–${MAX_QUADRANT_SEGMENTS} 的整数。`,
    ),
    invalidGeometryPolicy: invalidGeometryPolicyOf(args.invalidGeometryPolicy),
    idField: optionalText(args.idField),
  };
}

/** The corners lie on the circle, so that its area is missed by what the chords cut off. */
function arcLimitation(quadrantSegments: number): string {
  // The angle that one chord spans at the centre. The polygon covers sin(angle) / angle of the
  // circle: with 8 segments the angle is π/16, the ratio about 0.9936 and the shortfall 0.64%;
  // with 1 segment it is 36%.
  const angle = Math.PI / (2 * quadrantSegments);
  const shortfall = (1 - Math.sin(angle) / angle) * 100;
  // At the maximum there is no finer setting left to recommend.
  const remedy = quadrantSegments < MAX_QUADRANT_SEGMENTS ? '；增大 quadrantSegments 可更接近真圆' : '';
  return `圆弧以每四分之一圆 ${quadrantSegments} 段折线近似，整圆（点的缓冲区）的面积比真圆小约 ${shortfall.toPrecision(2)}%${remedy}。`;
}

/** The buffers of one layer, gathered feature by feature. */
class BufferedLayer {
  readonly features: Feature[] = [];
  readonly areas: { index: number; id?: string; areaSquareMetres: number }[] = [];
  readonly skipped: { index: number; id?: string; reason: string }[] = [];
  /**
   * Kept beside the features so that coveredArea can join the bare geometries at the end.
   */
  private readonly polygons: Polygonal[] = [];
  coordinateCount = 0;
  /**
   * Counts source polygons that passed validation, including those whose negative buffer then
   * comes out empty. Points and lines add nothing.
   */
  sourcePolygonArea = 0;
  area = 0;

  constructor(
    private readonly engine: GeometryEngine,
    private readonly parameters: ReturnType<typeof readParameters>,
  ) {}

  /**
   * Buffers one feature and files it either as a result or under skipped. Errors raised in between
   * go to skipReason together with the chosen policy: if it returns a reason, the feature is
   * recorded and the run goes on; if it throws, the run ends.
   */
  add(feature: Feature, index: number): void {
    const id = featureIdentifier(feature, this.parameters.idField);
    try {
      const geometry = explainingFailure(
        () => this.engine.scoped(() => this.bufferOf(feature)),
        (message) => new UnusableFeature(`缓冲拓扑计算失败：${message}`),
      );
      const { positions, unusable } = countPositions(geometry);
      if (unusable > 0) throw new Error(`第 ${index + 1} 个缓冲结果包含非有限坐标。`);
      // A buffer without positions is a regular outcome, such as a narrow polygon shrunk to
      // nothing. It is recorded as skipped, so that its absence from the map is explained.
      if (positions > 0) this.append(feature, { index, id }, geometry, positions);
      else this.skipped.push({ index, id, reason: '负缓冲后几何为空。' });
    } catch (error) {
      const reason = skipReason(error, this.parameters.invalidGeometryPolicy, featureName(index, id));
      this.skipped.push({ index, id, reason });
    }
  }

  /**
   * The checks build on one another: a geometry must exist, have coordinates and be well formed
   * before the engine is asked whether it is valid. Its area is measured only after that.
   */
  private bufferOf(feature: Feature): Polygonal {
    const source = geometryOf(feature);
    if (!source) throw new UnusableFeature('缺少几何。');
    if (!hasCoordinates(source)) throw new UnusableFeature(`的 ${valueAsText(source.type)} 几何不支持缓冲。`);
    if (!isWellFormed(source)) throw new UnusableFeature(INVALID_GEOMETRY);
    const shape = this.engine.readValid(source);
    if (!shape) throw new UnusableFeature(INVALID_GEOMETRY);
    if (source.type === 'Polygon' || source.type === 'MultiPolygon')
      this.sourcePolygonArea += planarPolygonArea(source);

    const { distanceMetres, quadrantSegments } = this.parameters;
    const buffer = this.engine.write(this.engine.buffer(shape, distanceMetres, quadrantSegments));
    if (buffer.type !== 'Polygon' && buffer.type !== 'MultiPolygon') throw new UnusableFeature('缓冲结果不是面几何。');
    return buffer;
  }

  /** What the buffers cover together, each place counted once; nothing when the engine can't join so many. */
  coveredArea(): number | undefined {
    // A single buffer cannot overlap another, and without any the sum is 0, so the engine is not
    // needed.
    if (this.polygons.length < 2) return this.area;
    try {
      // Two buffers of 100 m² that share 20 m² give 180 here, while `area` holds 200.
      const joined = this.engine.scoped(() => this.engine.write(this.engine.union(this.polygons)));
      return joined.type === 'Polygon' || joined.type === 'MultiPolygon' ? planarPolygonArea(joined) : undefined;
    } catch {
      // A failed union costs only this one figure. The separate buffers stay valid, and the
      // summary leaves the covered area out and words its limitation accordingly.
      return undefined;
    }
  }

  /**
   * Adds one buffer to the totals and lists. The limit on coordinates applies to the sum over all
   * buffers and is tested before the new one is stored.
   */
  private append(feature: Feature, source: { index: number; id?: string }, geometry: Polygonal, positions: number) {
    this.coordinateCount += positions;
    if (this.coordinateCount > MAX_COORDINATES) {
      throw new Error(`缓冲结果坐标节点超过 ${grouped(MAX_COORDINATES)}；请降低圆弧分段数或分块处理。`);
    }
    const area = planarPolygonArea(geometry);
    this.area += area;
    this.polygons.push(geometry);
    this.areas.push({ ...source, areaSquareMetres: area });
    const { distanceMetres } = this.parameters;
    // The index is the feature's position in the source layer, counted from 0. It still points to
    // the right source when earlier features were skipped.
    const added = { _vesk_source_index: source.index, _vesk_buffer_m: distanceMetres, _vesk_area_m2: area };
    // A bounding box taken from the source would no longer fit the enlarged or shrunken shape, so
    // it is dropped before the new geometry goes in.
    this.features.push(withAddedProperties({ ...withoutBbox(feature), geometry }, added));
  }
}

export async function bufferGeoJson(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.layer, '缓冲输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '缓冲矢量输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '缓冲审计输出');
  await requireDifferentPaths(root, { 输入: inputPath, 矢量输出: outputPath, 审计输出: summaryPath });
  const space = requireProjectedMetres(args, '缓冲分析');
  const parameters = readParameters(args);
  const layer = await parseGeoJson(root, inputPath);
  // Tested before the geometry engine is requested, so an oversized layer is turned away without
  // any buffering.
  if (layer.features.length > MAX_BUFFER_FEATURES) {
    throw new Error(`单次缓冲最多处理 ${grouped(MAX_BUFFER_FEATURES)} 个要素；请先按研究区或图层分块。`);
  }
  requireFittingSpace([layer], space);

  const { buffered, coveredArea } = await withGeometryEngine((engine) => {
    const buffered = new BufferedLayer(engine, parameters);
    for (const [index, feature] of layer.features.entries()) {
      // Asked before each feature, so a stop request takes effect between two buffers, not in the
      // middle of one.
      throwIfStopped(signal);
      buffered.add(feature, index);
    }
    return { buffered, coveredArea: buffered.coveredArea() };
  });
  const { features, skipped, coordinateCount, sourcePolygonArea, area } = buffered;
  await assertGeoJsonSourceUnchanged(root, layer);

  // Separates idField from the settings that describe the computation: the lineage in the map goes
  // without it, while the parameters in the summary keep it.
  const { idField: _idField, ...method } = parameters;
  const lineage = { sourcePath: inputPath, sourceSha256: layer.sha256, ...space, ...method };
  // The text is built once, then hashed for the summary and written as the map, so the recorded
  // hash belongs to this exact content.
  const map = mapText(
    { features, operation: 'planar-buffer', lineage, crs: space.sourceCrs },
    '缓冲结果超过 64 MB，请降低圆弧分段数或分区处理。',
  );
  const summary = {
    ...reportHead('projected vector buffer'),
    source: {
      ...layerSource(layer),
      crs: space.sourceCrs,
      coordinateUnit: space.coordinateUnit,
      features: layer.features.length,
    },
    parameters,
    output: {
      path: outputPath,
      sha256: sha256Of(map),
      features: features.length,
      coordinateCount,
      sourcePolygonAreaSquareMetres: sourcePolygonArea,
      areaSquareMetres: area,
      areaHectares: hectares(area),
      ...(coveredArea !== undefined && {
        coveredAreaSquareMetres: coveredArea,
        coveredAreaHectares: hectares(coveredArea),
      }),
    },
    skipped,
    warnings: warningsOf(
      skipped.length > 0 && `${skipped.length} 个要素未产生缓冲结果；详见 skipped。`,
      parameters.distanceMetres < 0 && '负缓冲可能消除狭窄或较小面；空结果已逐要素记录，不能解释为零风险或零面积。',
    ),
    limitations: [
      '距离与面积按输入的米制投影平面计算；Quillfen 验证显式单位并拒绝已知地理 CRS/EPSG:3857，但不能替代测绘人员对自定义 CRS 定义、适用范围和形变的核验。',
      arcLimitation(parameters.quadrantSegments),
      '缓冲区表示几何距离范围，不自动等同于施肥影响区、污染风险区、生态保护边界或任何法定控制线；阈值必须有专业依据。',
      coveredArea === undefined
        ? '输出保留各要素独立缓冲，重叠区域未自动融合，汇总面积可能重复计算；需要无重复总面积时应继续执行拓扑叠加或融合。'
        : '输出保留各要素独立缓冲，重叠区域未自动融合：areaHectares 是各缓冲面积之和，coveredAreaHectares 是重叠部分只计一次的总覆盖面积。',
    ],
  };
  const outputs = [{ path: outputPath, kind: 'map' as const, content: map }];
  // The area of each single buffer goes back to the caller only; the summary file carries the
  // totals.
  return { ...(await writeWithSummary(root, outputs, summaryPath, summary, signal)), buffers: buffered.areas };
}

/*
 * Reprojects a GeoJSON layer and writes it as a new map with its lineage. The arguments are
 * checked, the layer is parsed and a transformer is built from the two reference systems. The
 * source coordinates are then tested against the declared system, and only after that are they
 * moved. The move overwrites the positions of the parsed layer, so whatever needs the old
 * coordinates has to run before it.
 */
import { asText, type JsonObject } from '../../../contracts/values.ts';
import { isRecognizedGeographic, isUsableCrsText } from '../frame/crs.ts';
import { MAX_COORDINATES } from '../frame/limits.ts';
import { writeSingleText } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { requireFittingCrs } from './contradicted-crs.ts';
import { transformGeometry, withoutBbox } from './geometry.ts';
import { type Feature, geometryOf, parseGeoJson } from './layer.ts';
import { mapText } from './map-text.ts';
import { createTransformer, resolveProjection, type Transformer } from './projection.ts';

const MAX_DEFINITION_CHARS = 20_000;

/**
 * Changes the geometries it is given, because the transformer writes the new ordinates into the
 * same position. A second call would project coordinates that are already projected.
 */
function transformFeatures(sourceFeatures: Feature[], transformer: Transformer, signal?: StopSignal) {
  let coordinateCount = 0;
  const features = sourceFeatures.map((feature, index) => {
    throwIfStopped(signal);
    const geometry = geometryOf(feature);
    // Without geometry there is nothing to move or count, and the feature passes through as it is.
    if (!geometry) return feature;
    transformGeometry(geometry, (position) => {
      // The counter runs across all features, so the limit applies to the layer as a whole.
      if (++coordinateCount > MAX_COORDINATES) throw new Error(`GeoJSON 坐标节点超过 ${MAX_COORDINATES}。`);
      // One position without a finite image ends the run, as a partly moved layer would mix two
      // reference systems.
      if (!transformer.move(position)) throw new Error(`第 ${index + 1} 个要素重投影得到非有限坐标。`);
    });
    // A stored bounding box would still describe the source coordinates.
    return withoutBbox(feature);
  });
  return { features, coordinateCount };
}

export async function reprojectGeoJson(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.layer, 'GeoJSON 输入');
  const outputPath = requireExtension(args.outputPath, EXTENSIONS.map, '重投影输出');
  await requireDifferentPaths(root, { 输入: inputPath, 输出: outputPath });
  const [sourceCrs, targetCrs] = [asText(args.sourceCrs), asText(args.targetCrs)];
  if (!isUsableCrsText(sourceCrs) || !isUsableCrsText(targetCrs)) throw new Error('源 CRS 或目标 CRS 为空或过长。');
  const [sourceDefinition, targetDefinition] = [asText(args.sourceDefinition), asText(args.targetDefinition)];
  // Testing the longer of the two covers both definitions.
  if (Math.max(sourceDefinition.length, targetDefinition.length) > MAX_DEFINITION_CHARS) {
    throw new Error(`单个 CRS 定义不能超过 ${MAX_DEFINITION_CHARS} 个字符。`);
  }

  const layer = await parseGeoJson(root, inputPath);
  const transformer = await createTransformer(
    await resolveProjection(sourceCrs, sourceDefinition),
    await resolveProjection(targetCrs, targetDefinition),
  );
  // Must stay ahead of the transformation, which replaces the coordinates judged here.
  requireFittingCrs(layer, sourceCrs, transformer.hasGeographicSource);
  const { features, coordinateCount } = transformFeatures(layer.features, transformer, signal);

  const rfc7946Compliant = isRecognizedGeographic(targetCrs);
  const lineage = {
    sourcePath: inputPath,
    sourceSha256: layer.sha256,
    sourceCrs,
    targetCrs,
    axisOrder: 'x,y',
    coordinateCount,
    rfc7946Compliant,
    warning: rfc7946Compliant
      ? undefined
      : '投影坐标 GeoJSON 是常见工程交换形式，但不符合 RFC 7946 的 WGS 84 坐标要求。',
  };
  // The reference system is handed over only for a target that is not geographic, as mapText
  // expects.
  const map = mapText(
    { features, operation: 'reproject', lineage, crs: transformer.hasGeographicTarget ? undefined : targetCrs },
    '重投影结果超过 64 MB，请分层或分区处理。',
  );
  return { ...(await writeSingleText(root, outputPath, map, signal)), coordinateCount };
}

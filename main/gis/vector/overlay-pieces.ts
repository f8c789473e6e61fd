/*
 * Turns prepared polygons into the output features of an intersection or a difference. Each
 * subject passes through one of the two operations, which picks candidates by bounding box and has
 * the engine compute the geometry. Both then hand the result to one common step that drops pieces
 * without a real area, enforces the limits and adds to the totals. Features and counters live on
 * the instance and grow with every call, so one instance stands for one run.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { grouped, MAX_COORDINATES, MAX_FEATURES } from '../frame/limits.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { explainingFailure, type GeometryEngine } from './geometry-engine.ts';
import { bboxIntersects, countPositions, type Geometry, polygonalGeometry } from './geometry.ts';
import type { Feature } from './layer.ts';
import { planarPolygonArea } from './measures.ts';
import type { PreparedPolygon } from './overlay-layer.ts';

/**
 * Polygons that merely touch can leave a sliver from rounding; an area up to this size counts as
 * none.
 */
const MIN_PIECE_SQUARE_METRES = 1e-9;

/**
 * A piece of 25 in a whole of 100 gives 0.25. A whole without area gives undefined instead of a
 * division by zero.
 */
function share(area: number, whole: PreparedPolygon): number | undefined {
  return whole.area > 0 ? area / whole.area : undefined;
}

/** The pieces of an overlay, gathered subject by subject. */
export class OverlayPieces {
  readonly features: Feature[] = [];
  candidatePairs = 0;
  zeroAreaResults = 0;
  coordinateCount = 0;
  area = 0;

  constructor(
    private readonly engine: GeometryEngine,
    private readonly overlays: PreparedPolygon[],
    private readonly signal?: StopSignal,
  ) {}

  /** Adds one piece for each overlay polygon that the subject shares an area with. */
  intersection(subject: PreparedPolygon): void {
    const { engine } = this;
    for (const overlay of this.candidatesOf(subject)) {
      throwIfStopped(this.signal);
      this.candidatePairs++;
      // Only the written geometry leaves the scope, not the engine's intermediate shape.
      const piece = explainingFailure(
        () => engine.scoped(() => engine.write(engine.intersection(subject.shape, overlay.shape))),
        (message) => new Error(`主体“${subject.id}”与覆盖“${overlay.id}”相交运算失败：${message}`),
      );
      // Copied names start with "subject_" or "overlay_", so spreading them last cannot replace
      // the members above.
      this.appendResult(piece, (area) => ({
        _vesk_subject_id: subject.id,
        _vesk_overlay_id: overlay.id,
        _vesk_subject_share: share(area, subject),
        _vesk_overlay_share: share(area, overlay),
        ...subject.copiedProperties,
        ...overlay.copiedProperties,
      }));
    }
  }

  /** Adds what is left of the subject after all overlay polygons. */
  difference(subject: PreparedPolygon): void {
    let subtracted = 0;
    const rest = this.engine.scoped(() => {
      const remainder = this.engine.remainderOf(subject.shape);
      for (const overlay of this.candidatesOf(subject)) {
        explainingFailure(
          () => remainder.subtract(overlay.shape),
          (message) => new Error(`主体“${subject.id}”减去覆盖“${overlay.id}”失败：${message}`),
        );
        // Counts the subtractions carried out. If the second of three candidates uses up the
        // subject, the count is 2 and the third is not tried.
        subtracted++;
        if (remainder.isEmpty()) break;
      }
      return remainder.write();
    });
    this.candidatePairs += subtracted;
    this.appendResult(rest, (area) => ({
      _vesk_subject_id: subject.id,
      _vesk_overlay_count: subtracted,
      _vesk_remaining_share: share(area, subject),
      ...subject.copiedProperties,
    }));
  }

  private candidatesOf(subject: PreparedPolygon): PreparedPolygon[] {
    throwIfStopped(this.signal);
    // Disjoint boxes rule out a shared area, while boxes that meet prove nothing yet. Filtering
    // keeps the overlays in layer order.
    return this.overlays.filter((overlay) => bboxIntersects(subject.bbox, overlay.bbox));
  }

  private appendResult(result: Geometry, propertiesFor: (area: number) => JsonObject): void {
    const geometry = polygonalGeometry(result);
    // A result without polygons gets area 0 and ends in the same counter as a sliver.
    const area = geometry ? planarPolygonArea(geometry) : 0;
    if (!geometry || area <= MIN_PIECE_SQUARE_METRES) {
      this.zeroAreaResults++;
      return;
    }
    const { positions, unusable } = countPositions(geometry);
    if (unusable > 0) throw new Error('叠加结果包含非有限坐标。');
    // Summed over all pieces, so the limit holds for the whole output and not for one feature.
    this.coordinateCount += positions;
    if (this.coordinateCount > MAX_COORDINATES) {
      throw new Error(`叠加结果坐标节点超过 ${grouped(MAX_COORDINATES)}；请分区处理。`);
    }
    // Tested before the push, so the list never grows past the limit.
    if (this.features.length >= MAX_FEATURES) {
      throw new Error(`叠加结果超过 ${grouped(MAX_FEATURES)} 个面要素；请分区处理。`);
    }
    this.area += area;
    this.features.push({ type: 'Feature', properties: { ...propertiesFor(area), _vesk_area_m2: area }, geometry });
  }
}

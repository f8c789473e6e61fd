// Planar topology by GEOS. Its geometries live outside the garbage collector's reach, so each belongs to a scope.

import type initGeos from 'geos-wasm';
import { type Geometry, isWellFormed, type Position } from './geometry.ts';
import { readWkb, wkbByteLength, writeWkb } from './wkb.ts';

type Geos = Awaited<ReturnType<typeof initGeos>>;

/** A geometry inside the engine. */
export type Shape = number;

/** The engine has declined one computation and can go on with the next. Any other error leaves it unusable. */
class GeometryEngineError extends Error {}

export const INVALID_GEOMETRY = '未通过 OGC 几何有效性检查。';

const OUT_OF_MEMORY = 'std::bad_alloc';

// GEOS is one instance a thread, with one error handler.
let lastError = '';

export class GeometryEngine {
  private releases: (() => void)[] = [];

  constructor(private readonly geos: Geos) {}

  /** Frees every shape that `work` makes. */
  scoped<Result>(work: () => Result): Result {
    const outer = this.releases;
    this.releases = [];
    try {
      return work();
    } finally {
      for (const release of this.releases.reverse()) release();
      this.releases = outer;
    }
  }

  /** Nothing for a geometry that fails the OGC validity test. */
  readValid(geometry: Geometry): Shape | undefined {
    const { Module } = this.geos;
    const bytes = wkbByteLength(geometry);
    const buffer = this.allocate(bytes);
    writeWkb(new DataView(Module.HEAPU8.buffer, buffer, bytes), geometry);
    lastError = '';
    // Open or too short rings are refused here already.
    const shape = this.geos.GEOSGeomFromWKB_buf(buffer, bytes);
    Module._free(buffer);
    if (shape && this.geos.GEOSisValid(this.own(shape)) === 1) return shape;
    if (lastError.includes(OUT_OF_MEMORY)) throw new GeometryEngineError(lastError);
    return undefined;
  }

  isValid(geometry: unknown): geometry is Geometry {
    return isWellFormed(geometry) && this.scoped(() => this.readValid(geometry) !== undefined);
  }

  write(shape: Shape): Geometry {
    const { Module } = this.geos;
    const size = this.allocate(4);
    const buffer = this.geos.GEOSGeomToWKB_buf(shape, size);
    Module._free(size);
    if (!buffer) throw new GeometryEngineError(lastError);
    const geometry = readWkb(new DataView(Module.HEAPU8.buffer, buffer));
    this.geos.GEOSFree(buffer);
    return geometry;
  }

  /** With round caps and joins. */
  buffer(shape: Shape, distance: number, quadrantSegments: number): Shape {
    return this.own(this.geos.GEOSBuffer(shape, distance, quadrantSegments));
  }

  intersection(first: Shape, second: Shape): Shape {
    return this.own(this.geos.GEOSIntersection(first, second));
  }

  /** What geometries cover together. */
  union(geometries: Geometry[]): Shape {
    const collection = this.readValid({ type: 'GeometryCollection', geometries });
    if (!collection) throw new GeometryEngineError(lastError);
    return this.own(this.geos.GEOSUnaryUnion(collection));
  }

  /** A shape that is cut again and again, of which only the latest state is kept. */
  remainderOf(whole: Shape) {
    let current = whole;
    const release = () => current !== whole && this.geos.GEOSGeom_destroy(current);
    this.releases.push(release);
    return {
      subtract: (cut: Shape) => {
        const next = this.geos.GEOSDifference(current, cut);
        if (!next) throw new GeometryEngineError(lastError);
        release();
        current = next;
      },
      isEmpty: () => this.geos.GEOSisEmpty(current) === 1,
      write: () => this.write(current),
    };
  }

  /** The point-in-polygon test of a shape. It indexes the edges once it is used. */
  pointTest(shape: Shape, includeBoundary: boolean): (position: Position) => boolean {
    const prepared = this.geos.GEOSPrepare(shape);
    if (!prepared) throw new GeometryEngineError(lastError);
    this.releases.push(() => this.geos.GEOSPreparedGeom_destroy(prepared));
    return ([x, y]) => {
      const answer = includeBoundary
        ? this.geos.GEOSPreparedIntersectsXY(prepared, x, y)
        : this.geos.GEOSPreparedContainsXY(prepared, x, y);
      if (answer > 1) throw new GeometryEngineError(lastError);
      return answer === 1;
    };
  }

  private own(shape: Shape): Shape {
    if (!shape) throw new GeometryEngineError(lastError);
    this.releases.push(() => this.geos.GEOSGeom_destroy(shape));
    return shape;
  }

  private allocate(bytes: number): number {
    const pointer = this.geos.Module._malloc(bytes);
    if (!pointer) throw new GeometryEngineError(OUT_OF_MEMORY);
    return pointer;
  }
}

/** Loads the engine on first use and frees all shapes of `work` afterwards. */
export async function withGeometryEngine<Result>(work: (engine: GeometryEngine) => Result): Promise<Result> {
  const { default: init } = await import('geos-wasm');
  const geos = await init({
    errorHandler: (message) => (lastError = message),
    // Notices only say why a geometry is invalid.
    noticeHandler: () => undefined,
  });
  const engine = new GeometryEngine(geos);
  return engine.scoped(() => work(engine));
}

/** Runs a step of the engine and words its refusal. */
export function explainingFailure<Result>(step: () => Result, explain: (message: string) => Error): Result {
  try {
    return step();
  } catch (error) {
    throw error instanceof GeometryEngineError ? explain(error.message) : error;
  }
}

import { errorMessage } from '../../../contracts/errors.ts';
import { normalizedCrs } from '../frame/crs.ts';
import { finitePosition, isOnGlobe, type Position } from './geometry.ts';

const CGCS2000_DEFINITION = '+proj=longlat +ellps=GRS80 +no_defs +type=crs';
const CRS84_NAMES = ['OGC:CRS84', 'CRS84'];

export interface Transformer {
  hasGeographicSource: boolean;
  hasGeographicTarget: boolean;
  /** Replaces the first two ordinates. False when the position has no finite image. */
  move(position: Position): boolean;
}

async function loadProj4() {
  return (await import('proj4')).default;
}

/** The text that proj4 gets for a CRS: the caller's definition, or else what is known for the code. */
export async function resolveProjection(code: string, definition = ''): Promise<string> {
  if (definition.trim()) return definition.trim();
  if (normalizedCrs(code) === 'EPSG:4490') return CGCS2000_DEFINITION;
  if (CRS84_NAMES.includes(code)) return 'EPSG:4326';
  if (typeof (await loadProj4()).defs(code) === 'object') return code;
  const definitions: Record<string, string> = (await import('./epsg.generated.json')).default;
  const known = Object.hasOwn(definitions, code) ? definitions[code] : undefined;
  if (known) return known;
  throw new Error(`proj4 未内置“${code}”。请提供经过核验的 PROJ/WKT 定义，不能仅凭 EPSG 编号猜测。`);
}

async function readProjection(text: string) {
  const proj4 = await loadProj4();
  try {
    const projection = new proj4.Proj(text);
    return {
      projection,
      isGeographic: Reflect.get(projection, 'projName') === 'longlat',
      // proj4 ignores axes unless it may also swap them, but a south-oriented grid counts westwards and southwards.
      sign: projection.axis === 'wsu' ? -1 : 1,
    };
  } catch (refusal) {
    // proj4 throws plain strings.
    throw new Error(errorMessage(refusal));
  }
}

/** Both sides are x, then y, whatever order their definitions state. */
export async function createTransformer(sourceText: string, targetText: string): Promise<Transformer> {
  const source = await readProjection(sourceText);
  const target = await readProjection(targetText);
  const converter = (await loadProj4())(source.projection, target.projection);
  const isUsable = source.isGeographic ? isOnGlobe : finitePosition;
  return {
    hasGeographicSource: source.isGeographic,
    hasGeographicTarget: target.isGeographic,
    move(position) {
      if (!isUsable(position)) return false;
      const image = converter.forward<[number, number]>([position[0] * source.sign, position[1] * source.sign]);
      position[0] = image[0] * target.sign;
      position[1] = image[1] * target.sign;
      return finitePosition(position);
    },
  };
}

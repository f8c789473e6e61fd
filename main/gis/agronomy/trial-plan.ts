// The parameters of a randomized block trial. A null counts as absent.

import { asRecord, asText, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { isAbsent, listWithin, nonBlankText } from '../frame/arguments.ts';
import { isRecognizedGeographic, isWebMercator } from '../frame/crs.ts';
import { hasExtension } from '../frame/paths.ts';
import { areDegreesInMetres } from '../vector/contradicted-crs.ts';
import { finite } from './numbers.ts';

const MAX_TREATMENTS = 100;
const MAX_ID_CHARS = 80;
const MAX_LABEL_CHARS = 240;
const MAX_BLOCKS = 50;
const MAX_SEED_CHARS = 200;
const MIN_PLOT_METRES = 0.01;
const MAX_PLOT_METRES = 10_000;
const MAX_ALLEY_METRES = 1000;
/**
 * Ten full turns either way are accepted; the layout reduces them to less than one.
 */
const MAX_ROTATION_DEGREES = 3600;
const MAX_ORIGIN_METRES = 1e9;
/**
 * The bare codes must be the whole text, with or without the prefix, so a longer code that
 * contains 4326 doesn't match. CRS84 may stand anywhere, as it does at the end of a URN.
 */
const GEOGRAPHIC_SPELLINGS = /^(EPSG:)?(4326|4490)$|CRS\s*:?\s*84/i;
const GEOGRAPHIC_ORIGIN = '试验小区尺寸以米计算，不能直接在经纬度坐标系中生成；请提供米制投影坐标系原点。';
const UNTITLED = '随机区组设计必须填写试验标题和区组控制因素。';

export type TrialPlan = ReturnType<typeof readTrialPlan>;

/**
 * The order of the list matters: the shuffle starts from it, so listing the same treatments
 * differently changes the design under the same seed.
 */
function readTreatments(value: unknown) {
  const entries = listWithin(value, 2, MAX_TREATMENTS, `随机区组设计需包含 2–${MAX_TREATMENTS} 个处理。`);
  const treatments = entries.map(asRecord).map((fields, index) => {
    const [id, label] = [trimmedText(fields.id), trimmedText(fields.label)];
    if (!id || !label) throw new Error(`第 ${index + 1} 个处理缺少 id 或 label。`);
    if (id.length > MAX_ID_CHARS || label.length > MAX_LABEL_CHARS) throw new Error(`第 ${index + 1} 个处理标识过长。`);
    return { id, label };
  });
  // Ids 'a' and 'A' fold into one entry, and a set smaller than the list reveals the duplicate.
  if (new Set(treatments.map(({ id }) => id.toLowerCase())).size < treatments.length) {
    throw new Error('处理 id 必须唯一（不区分大小写）。');
  }
  return treatments;
}

function readRandomization(args: JsonObject) {
  const treatments = readTreatments(args.treatments);
  const blocks = finite(args.blocks, 'blocks', 2, MAX_BLOCKS);
  // The range check lets 2.5 through, but the blocks are counted and numbered as whole ones.
  if (!Number.isInteger(blocks)) throw new Error('blocks 必须是整数。');
  // Trimmed, so blanks around a seed don't change the design. The table and the result report this
  // trimmed form.
  const seed = trimmedText(args.seed);
  if (!seed || seed.length > MAX_SEED_CHARS) throw new Error(`随机化必须提供 1–${MAX_SEED_CHARS} 字符的可复现 seed。`);
  return { treatments, blocks, seed };
}

function readLayout(args: JsonObject) {
  const width = finite(args.plotWidthM, 'plotWidthM', MIN_PLOT_METRES, MAX_PLOT_METRES);
  const length = finite(args.plotLengthM, 'plotLengthM', MIN_PLOT_METRES, MAX_PLOT_METRES);
  const plotAlley = finite(args.plotAlleyM ?? 0, 'plotAlleyM', 0, MAX_ALLEY_METRES);
  // Falls back to the plot alley already checked: with a plot alley of 1 and no block alley both
  // are 1, while an explicit 0 stays 0.
  const blockAlley = finite(args.blockAlleyM ?? plotAlley, 'blockAlleyM', 0, MAX_ALLEY_METRES);
  const rotation = finite(args.rotationDegrees ?? 0, 'rotationDegrees', -MAX_ROTATION_DEGREES, MAX_ROTATION_DEGREES);
  // The remainder keeps its sign, so 450 becomes 90 and −450 becomes −90. Blocks stack along y
  // unless the direction is exactly 'columns'.
  return {
    width,
    length,
    plotAlley,
    blockAlley,
    rotationDegrees: rotation % 360,
    areBlocksColumns: args.blockDirection === 'columns',
  };
}

/**
 * Without an origin the trial stays in local metres, which is enough for the table but not for a
 * map.
 */
function projectedOrigin(value: unknown) {
  if (isAbsent(value)) return undefined;
  const fields = asRecord(value);
  const crs = nonBlankText(fields.crs, '提供空间原点时必须填写投影坐标参考系 crs。').trim();
  // Web Mercator's metres aren't the field's either: at 35° N a plot of 10 would measure 8.2.
  if (GEOGRAPHIC_SPELLINGS.test(crs) || isRecognizedGeographic(crs) || isWebMercator(crs)) {
    throw new Error(GEOGRAPHIC_ORIGIN);
  }
  if (fields.coordinateUnit !== 'm') throw new Error("空间原点必须明确使用 coordinateUnit='m' 的米制投影坐标。");
  const coordinate = (axis: string) => finite(fields[axis], `origin.${axis}`, -MAX_ORIGIN_METRES, MAX_ORIGIN_METRES);
  const [x, y] = [coordinate('x'), coordinate('y')];
  // The CRS name alone can't show this: x 114.2 and y 35 under a projected code look like degrees.
  // It has to wait until both coordinates are read as numbers.
  if (areDegreesInMetres(crs, [x, y])) throw new Error(GEOGRAPHIC_ORIGIN);
  return { x, y, crs };
}

/**
 * Everything is checked before the first draw and before any file is written, so a refused plan
 * leaves nothing behind.
 */
export function readTrialPlan(args: JsonObject) {
  const path = asText(args.path);
  if (!hasExtension(path, ['.csv'])) throw new Error('随机区组表必须写入 .csv 文件。');
  const title = nonBlankText(args.title, UNTITLED).trim();
  const blockFactor = nonBlankText(args.blockFactor, UNTITLED).trim();
  const randomization = readRandomization(args);
  const layout = readLayout(args);
  const origin = projectedOrigin(args.origin);
  // Blank text counts as no map requested, and both checks below are then skipped.
  const geoJsonPath = trimmedText(args.geoJsonPath);
  if (geoJsonPath && !origin) throw new Error('生成 GeoJSON 必须提供使用米制投影坐标系的 origin。');
  if (geoJsonPath && !hasExtension(geoJsonPath, ['.geojson'])) throw new Error('空间小区边界必须写入 .geojson 文件。');
  return { path, geoJsonPath, title, blockFactor, ...randomization, layout, origin };
}

// A randomized complete block design: every treatment once in every block, each plot a rectangle in metres.

import type { JsonObject } from '../../../contracts/values.ts';
import { namedCrsMember } from '../frame/crs.ts';
import { type Output, writeOutputs } from '../frame/outputs.ts';
import { jsonText } from '../frame/report.ts';
import type { StopSignal } from '../frame/stop-signal.ts';
import { round } from './numbers.ts';
import { randomGenerator, shuffle } from './random.ts';
import { readTrialPlan, type TrialPlan } from './trial-plan.ts';

/**
 * Micrometres. This removes the residue of sine and cosine at right angles, and even an origin of
 * 1e9 m scales to 1e15, which a double still holds exactly.
 */
const COORDINATE_DIGITS = 6;
/** Spreadsheet programs need it to read the table as UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF';
/** What a spreadsheet program would run as a formula. A signed number is none. */
const FORMULA_START = /^(?![+-]\d+(\.\d+)?$)[=+\-@]/;

type PlotAssignment = ReturnType<typeof assignBlock>[number];

/** Counter-clockwise about the local origin, then moved to the map. */
function rotatePoint(x: number, y: number, origin: TrialPlan['origin'], rotationDegrees: number): [number, number] {
  // At 90° the point (22, 22) becomes (−22, 22). Without an origin the result stays in local
  // metres around (0, 0).
  const angle = (rotationDegrees * Math.PI) / 180;
  return [
    round(x * Math.cos(angle) - y * Math.sin(angle) + (origin?.x ?? 0), COORDINATE_DIGITS),
    round(x * Math.sin(angle) + y * Math.cos(angle) + (origin?.y ?? 0), COORDINATE_DIGITS),
  ];
}

/** `block` and `position` count from 0. */
function placePlot({ layout, origin }: TrialPlan, block: number, position: number) {
  // The pitch is a plot's size plus the alley after it, so no alley lies before the first plot or
  // block.
  const { width, length, plotAlley, blockAlley } = layout;
  const [x, y] = layout.areBlocksColumns
    ? [block * (width + blockAlley), position * (length + plotAlley)]
    : [position * (width + plotAlley), block * (length + blockAlley)];
  // Offsets are added before the turn, so the whole trial rotates as one rigid body about its
  // origin and not each plot about its own corner.
  const at = (right: number, up: number) => rotatePoint(x + right, y + up, origin, layout.rotationDegrees);
  const [centerX, centerY] = at(width / 2, length / 2);
  // The corners run counter-clockwise and the first is repeated, because a GeoJSON ring must be
  // closed.
  return { centerX, centerY, polygon: [at(0, 0), at(width, 0), at(width, length), at(0, length), at(0, 0)] };
}

/**
 * `block` counts from 1 here. Each shuffle takes one draw fewer than there are treatments from the
 * shared generator, so with four treatments block 2 starts at the fourth draw and depends on block
 * 1 having been drawn before it.
 */
function assignBlock(plan: TrialPlan, block: number, random: () => number) {
  const order = shuffle(plan.treatments, random);
  const isComplete =
    order.length === plan.treatments.length && new Set(order.map(({ id }) => id)).size === order.length;
  if (!isComplete) throw new Error(`区组 ${block} 的随机化完整性校验失败。`);
  // The ids are padded to sort as text: the plan's limits of 50 blocks and 100 treatments fit into
  // two and three digits.
  return order.map((treatment, position) => ({
    plotId: `B${String(block).padStart(2, '0')}-P${String(position + 1).padStart(3, '0')}`,
    block,
    sequence: position + 1,
    treatmentId: treatment.id,
    treatmentLabel: treatment.label,
    ...placePlot(plan, block - 1, position),
  }));
}

/**
 * The table and the map both take these members from here, so their rows can be joined under the
 * same names.
 */
function plotIdentity({ plotId, block, sequence, treatmentId, treatmentLabel }: PlotAssignment) {
  return { plot_id: plotId, block, sequence, treatment_id: treatmentId, treatment_label: treatmentLabel };
}

/**
 * The apostrophe goes in before the quoting, so a text can get both. '=A1' becomes "'=A1", while
 * the text '-5' stays as it is; real numbers skip the formula test.
 */
function csvCell(value: string | number): string {
  const text = typeof value === 'string' && FORMULA_START.test(value) ? `'${value}` : String(value);
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

function randomizationTable({ layout, origin, seed, blockFactor }: TrialPlan, assignments: PlotAssignment[]): string {
  // The order of these members is the column order of the file. Values of the whole trial are
  // repeated in each row, so a single row still tells its layout, CRS and seed.
  const records = assignments.map((plot) => ({
    ...plotIdentity(plot),
    center_x: plot.centerX,
    center_y: plot.centerY,
    plot_width_m: layout.width,
    plot_length_m: layout.length,
    plot_alley_m: layout.plotAlley,
    block_alley_m: layout.blockAlley,
    rotation_degrees: layout.rotationDegrees,
    crs: origin?.crs ?? 'LOCAL_METRIC',
    random_seed: seed,
    block_factor: blockFactor,
  }));
  // The header comes from the first record. There is one, because a plan has at least two blocks
  // of two treatments.
  const lines = [Object.keys(records[0] ?? {}), ...records.map((record) => Object.values(record))];
  return BYTE_ORDER_MARK + lines.map((cells) => `${cells.map(csvCell).join(',')}\r\n`).join('');
}

function plotBoundaries(
  { title, layout, seed, blockFactor }: TrialPlan,
  crs: string,
  assignments: PlotAssignment[],
): string {
  return jsonText({
    type: 'FeatureCollection',
    name: title,
    crs: namedCrsMember(crs),
    metadata: {
      coordinateUnit: 'm',
      randomSeed: seed,
      blockFactor,
      design: 'randomized complete block design',
      note: 'Projected-coordinate GeoJSON for desktop GIS; preserve the declared CRS when importing.',
    },
    features: assignments.map((plot) => ({
      type: 'Feature',
      id: plot.plotId,
      properties: {
        ...plotIdentity(plot),
        plot_width_m: layout.width,
        plot_length_m: layout.length,
        random_seed: seed,
      },
      geometry: { type: 'Polygon', coordinates: [plot.polygon] },
    })),
  });
}

export async function designRandomizedBlockExperiment(root: string, args: JsonObject, signal?: StopSignal) {
  const plan = readTrialPlan(args);
  const { origin, geoJsonPath, seed } = plan;
  // One generator serves all blocks. Creating it anew for each block would give every block the
  // same order.
  const random = randomGenerator(seed);
  // The blocks must be drawn in ascending order: any other order gives the same seed another
  // design.
  const assignments = Array.from({ length: plan.blocks }, (_, index) => assignBlock(plan, index + 1, random)).flat();

  const outputs: Output[] = [{ path: plan.path, kind: 'csv', content: randomizationTable(plan, assignments) }];
  // The plan already refuses a map without an origin; the second condition gives the compiler the
  // same fact.
  if (geoJsonPath && origin)
    outputs.push({ path: geoJsonPath, kind: 'geojson', content: plotBoundaries(plan, origin.crs, assignments) });
  return {
    files: await writeOutputs(root, outputs, signal),
    assignments,
    seed,
    plots: assignments.length,
    warnings: [
      '随机化仅控制处理分配；实施前仍需核查地形、边界、灌排、道路、保护行和机械作业约束。',
      '区组控制因素必须在现场具有明确方向或梯度，统计分析中应保留区组项。',
      origin
        ? 'GeoJSON 使用用户声明的米制投影坐标；导入 GIS 时必须指定并核对该 CRS，不能按 WGS84 经纬度解释。'
        : 'CSV 使用局部米制坐标；如需落地到地图，请补充米制投影坐标原点后重新生成 GeoJSON。',
    ],
  };
}

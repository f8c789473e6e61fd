/*
 * Runs the whole extraction on small rasters in a temporary folder and checks the written map and
 * the returned summary. The cases cover connectivity, ring geometry, rotated grids, threshold
 * rounding and refusals. Expected values follow from the drawings, with pixels of 10 by 10 metres
 * in those that check areas or coordinates.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { randomGenerator } from '../agronomy/random.ts';
import { FARM_SPACE, gridOf, MAP_OUTPUTS, propertiesOf, rasterOf, readJson } from '../fixtures/farm.ts';
import { extractAgriculturalRegions } from '../gis.ts';

/**
 * The two scores lie on either side of the minimumScore of 50 that `extract` sets.
 */
const drawn = (...rows: string[]) => rows.map((row) => Array.from(row, (pixel) => (pixel === '#' ? 90 : 10)));

/**
 * `more` is spread last, so a test can override any default argument, and `files` adds rasters
 * beside in.tif.
 */
async function extract(scores: Uint8Array, more: object = {}, files: Record<string, Uint8Array> = {}) {
  const root = temporaryFolder({ 'in.tif': scores, ...files });
  const args = { inputPath: 'in.tif', ...MAP_OUTPUTS, ...FARM_SPACE, band: 1, minimumScore: 50, ...more };
  return { root, summary: (await extractAgriculturalRegions(root, args)).summary };
}

// With 4, the three joined pixels form the largest region and come first. With 8, the top-left
// pixel touches them at a corner, which makes one region of 4 pixels in two parts, ordered by
// first pixel. The top-right pixel is two columns away from the nearest one and stays alone.
test.each([
  [4, ['region-00001 1/1 3px', 'region-00002 1/1 1px', 'region-00003 1/1 1px']],
  [8, ['region-00001 1/2 1px', 'region-00001 2/2 3px', 'region-00002 1/1 1px']],
])('pixels that meet at a corner under connectivity %i', async (connectivity, expected) => {
  const { root } = await extract(rasterOf(drawn('#...#', '.##..', '.#...')), { connectivity });
  const parts = propertiesOf(root).map((part) => [
    part._vesk_region_id,
    [part._vesk_part, part._vesk_parts].join('/'),
    `${Number(part._vesk_pixels)}px`,
  ]);
  expect(parts.map((words) => words.join(' '))).toEqual(expected);
});

test('a hole that touches the outside at a corner stays a hole, and straight edges have no extra vertices', async () => {
  // The empty centre and the empty bottom-right pixel meet at 20,-20. Both rings pass through that
  // point, but neither passes it twice.
  const { root, summary } = await extract(rasterOf(drawn('###', '#.#', '##.')));
  const rings: number[][][] = readJson(root).features[0].geometry.coordinates;
  expect(rings.map((ring) => ring.join(' '))).toEqual([
    '0,0 30,0 30,-20 20,-20 20,-30 0,-30 0,0',
    '10,-20 20,-20 20,-10 10,-10 10,-20',
  ]);
  // The rows hold 1, 2 and 1 runs, and 7 pixels of 100 square metres make 0.07 hectares.
  expect(summary.regions).toMatchObject([{ pixels: 7, runs: 4, areaHectares: 0.07, bbox: [0, -30, 30, 0] }]);
});

test('noise on a rotated grid becomes valid polygons of exactly its pixels, one for each piece', async () => {
  const random = randomGenerator('noise');
  const noise = gridOf(70, 60, () => random() * 125);
  const rotated = rasterOf(noise, { affine: [8.66, 5, 38_520_000.1, 5, -8.66, 3_880_000.7] });
  const { root, summary } = await extract(rotated);
  const parts = propertiesOf(root);
  // Part pixels are derived from polygon areas, so a lost hole or a doubled piece would change
  // this sum.
  expect(parts.reduce((sum, part) => sum + Number(part._vesk_pixels), 0)).toBe(summary.selection.selectedPixels);
  // A part is one 4-connected piece under either connectivity, so the parts must be as many as the
  // components found with 4.
  expect(parts.length).toBe((await extract(rasterOf(noise), { connectivity: 4 })).summary.components.detected);
});

test('thresholds meet 32-bit values, and each pixel counts in one class', async () => {
  // As 32-bit numbers, 0.7 and 0.9 lie slightly below their 64-bit values and 0.8 slightly above,
  // so an unrounded comparison would drop pixels that sit exactly on a limit.
  const scores = rasterOf([[0.7, 0.7, 0.2, 0.8, 0.2, 0.95, -9999.9, 0.7, 0.7]], { noData: -9999.9 });
  const quality = rasterOf([[0.9, 0.9, 1, 1, 1, 1, 1, 0.5, -9999]]);
  const { summary } = await extract(
    scores,
    { minimumScore: 0.7, maximumScore: 0.8, qualityPath: 'q.tif', minimumQuality: 0.9, minimumAreaHectares: 0.02 },
    { 'q.tif': quality },
  );
  expect(summary.selection).toEqual({
    totalPixels: 9,
    selectedPixels: 3,
    scoreNoDataPixels: 1,
    belowThresholdPixels: 2,
    aboveThresholdPixels: 1,
    qualityExcludedPixels: 2,
  });
  // The first two pixels reach 0.02 hectares together; the single 0.8 pixel has only 0.01 and is
  // filtered.
  expect(summary.components).toMatchObject({ detected: 2, retained: 1, retainedPixels: 2, filteredPixels: 1 });
});

test.each([
  [{ qualityBand: 1 }, 'qualityBand/minimumQuality 只能在提供 qualityPath 时使用。'],
  [{ qualityPath: 'in.tif', qualityBand: 2 }, 'qualityBand 必须位于 1–1。'],
  [{ minimumScore: 99 }, '没有可提取像元'],
  [{ minimumAreaHectares: 1 }, '共识别 2 个连通域，但均小于 minimumAreaHectares=1。'],
  [{ maximumRegions: 1 }, '阈值后保留 2 个区域，超过 maximumRegions=1'],
])('refuses %j', async (more, message) => {
  await expect(extract(rasterOf(drawn('#.#')), more)).rejects.toThrow(message);
});

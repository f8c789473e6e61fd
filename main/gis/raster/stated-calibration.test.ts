/*
 * Runs whole GIS operations on a raster that states its own scale and offset, and checks when the
 * summary warns that other ones were applied. Each call gets a temporary folder of its own, and
 * the other warnings are filtered out before the comparison. For the normalized difference the
 * mean is compared too, which shows what a forgotten offset does to the result.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { FARM_CALLS } from '../fixtures/farm-calls.ts';
import { farmFiles, fixture } from '../fixtures/farm.ts';
import * as gis from '../gis.ts';

const SCALES = { numeratorScale: 0.0001, denominatorScale: 0.0001 };
const OFFSETS = { numeratorOffset: -0.1, denominatorOffset: -0.1 };
const warningFor = (band: number) =>
  `文件为波段 ${band} 声明的比例为 0.0001、偏移为 -0.1，与本次计算采用的不同；请核对后重算。`;
/**
 * The phrase must stay part of the real warning: if the wording changed, this would return nothing
 * and the cases that expect no warning would pass regardless.
 */
const statedOnly = (warnings: string[]) => warnings.filter((warning) => warning.includes('声明的比例'));

/** The raster states one scale and one offset for both of its bands. */
async function ndvi(applied: object, raster = fixture('reflectance.tif')) {
  const args = { ...FARM_CALLS.calculate_normalized_difference_raster, inputPath: 'in.tif', ...applied };
  const { summary } = await gis.calculateNormalizedDifference(temporaryFolder({ 'in.tif': raster }), args);
  return { mean: Number(summary.statistics.mean?.toFixed(2)), warnings: statedOnly(summary.warnings) };
}

test('an index without the stated offsets comes with a warning for each band', async () => {
  // Scales cancel out in the index, offsets don't: 0.5 and 0.2 give 0.3 / 0.7 = 0.43, but less 0.1
  // each they give 0.3 / 0.5 = 0.6.
  const wrong = { mean: 0.43, warnings: [warningFor(2), warningFor(1)] };
  expect([await ndvi({}), await ndvi(SCALES)]).toEqual([wrong, wrong]);
  expect(await ndvi({ ...SCALES, ...OFFSETS })).toEqual({ mean: 0.6, warnings: [] });
});

test('a common scale makes no difference to an index', async () => {
  // The replacement is padded to the same 21 characters, and latin1 keeps one character per byte,
  // so the positions stored in the TIFF still hold.
  const text = fixture('reflectance.tif').toString('latin1').replaceAll('-0.100000000000000006', '0'.padEnd(21));
  const withoutOffsets = Buffer.from(text, 'latin1');
  expect((await ndvi({}, withoutOffsets)).warnings).toEqual([]);
  // A scale given for the numerator alone no longer cancels out.
  expect((await ndvi({ numeratorScale: 0.0001 }, withoutOffsets)).warnings).toHaveLength(1);
});

const { summarize_raster_by_polygons: zonal, derive_terrain_from_dem: terrain } = FARM_CALLS;
/**
 * The criteria are taken out so that each can be pointed at the test raster.
 */
const { criteria, ...suitability } = FARM_CALLS.build_agricultural_suitability;
const inputPath = 'reflectance.tif';

test.each([
  [gis.summarizeRasterByPolygons, { ...zonal, rasterPath: inputPath }, [warningFor(1)]],
  [gis.summarizeRasterByPolygons, { ...zonal, rasterPath: inputPath, scale: 0.0001, offset: -0.1 }, []],
  [gis.deriveTerrainFromDem, { ...terrain, inputPath }, [warningFor(1)]],
  [
    gis.buildAgriculturalSuitability,
    { ...suitability, criteria: criteria.map((criterion) => ({ ...criterion, inputPath })) },
    [`指标“坡度”：${warningFor(1)}`, `指标“NDVI”：${warningFor(1)}`],
  ],
])('%o compares what it applies with what the file states', async (operate, args, expected) => {
  const { summary } = await operate(temporaryFolder(farmFiles()), args);
  expect(statedOnly(summary.warnings)).toEqual(expected);
});

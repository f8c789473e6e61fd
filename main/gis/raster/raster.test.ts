/*
 * Exercises the raster tools from end to end: each test puts small GeoTIFFs and zone layers into a
 * temporary folder, runs a tool on them and checks its report or the raster it wrote. Expected
 * figures come from GDAL results kept as fixtures, from arithmetic on tiny grids, or, for zone
 * coverage, from a slower point test. Most grids have pixels of 10 m, so one pixel is 100 m² or
 * 0.01 ha.
 */
import { appendFileSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  box,
  FARM_SPACE,
  farmFiles,
  fixture,
  gdalFigures,
  gridOf,
  layerOf,
  LOCAL_SPACE,
  MAP_OUTPUTS,
  propertiesOf,
  rasterOf,
  readRaster,
} from '../fixtures/farm.ts';
import { randomGenerator } from '../agronomy/random.ts';
import {
  analyzeGeoTiff,
  calculateNormalizedDifference,
  deriveTerrainFromDem,
  summarizeCategoricalRaster,
  summarizeRasterByPolygons,
} from '../gis.ts';
import { withGeometryEngine } from '../vector/geometry-engine.ts';
import type { Polygonal, Position } from '../vector/geometry.ts';
import { pixelToWorld, rasterAffine } from './affine.ts';
import { ZoneCoverage } from './zone-coverage.ts';

/**
 * Shared by the audit and the category tests. The audit reads `bands` and ignores `band`.
 */
const INSPECTION = { inputPath: 'in.tif', outputPath: 'out.json', band: 1 };
/**
 * The sides of a 10 m pixel turned by 30°: about 8.66 and 5.
 */
const [COS, SIN] = [10 * Math.cos(Math.PI / 6), 10 * Math.sin(Math.PI / 6)];

/**
 * Wraps each figure in a matcher, so that toMatchObject can compare whole objects within a
 * tolerance of half a unit in the given decimal place.
 */
function near(figures: Record<string, number>, digits: number) {
  return Object.fromEntries(Object.entries(figures).map(([name, value]) => [name, expect.closeTo(value, digits)]));
}

describe('reading', () => {
  const read = (bytes: Uint8Array, band?: number) => readRaster(temporaryFolder({ 'in.tif': bytes }), 'in.tif', band);
  // Gives whole numbers from 0 to 2038 that vary along both axes, so swapped or shifted pixels
  // show up; column 1, row 1 gives 112,648 mod 2039 = 503. The fixture files hold these same
  // values, so the formula can't change without them.
  const noise = (column: number, row: number) => (column * 7919 + row * row * 104_729) % 2039;
  // A file added to this folder is tested without further code, provided its second band holds the
  // noise grid of 40 × 30. JPEG is lossy and can't match exactly, so it has a test of its own.
  const encodings = readdirSync(join(import.meta.dirname, '../fixtures/encodings')).filter(
    (name) => name !== 'jpeg.tif',
  );

  test.each(encodings)('%s has the values that GDAL wrote', async (name) => {
    expect((await read(fixture(`encodings/${name}`), 2)).values).toEqual(gridOf(40, 30, noise).flat());
  });

  test('the missing pixels of LERC are not read as zero', async () => {
    // Columns 0 to 15 are missing entirely, and beyond them the diagonal: 480 pixels and 14 more.
    // toEqual takes NaN as equal to NaN, so a gap read as 0 fails.
    const expected = gridOf(40, 30, (column, row) => (column < 16 || column === row ? Number.NaN : noise(column, row)));
    expect((await read(fixture('lerc-gaps.tif'))).values).toEqual(expected.flat());
  });

  test('JPEG bands are red, green and blue', async () => {
    for (const [index, level] of [200, 120, 40].entries()) {
      // A precision of −1 allows a difference of less than 5, which leaves room for the loss in
      // JPEG.
      expect((await read(fixture('encodings/jpeg.tif'), index + 1)).values[0]).toBeCloseTo(level, -1);
    }
  });

  test('a truncated file is refused, not filled with zeros', async () => {
    // Cutting off the last four bytes leaves the header readable and the pixel data too short.
    await expect(read(rasterOf([[1, 2, 3]]).subarray(0, -4))).rejects.toThrow('数据块缺失或不完整');
  });
});

describe('audit', () => {
  // Band 2 is asked for twice and before band 1: it must be reported once, and first. The extent
  // is 40 × 10 m by 30 × 10 m, and 1200 pixels are few enough to be read in full.
  test('reports the grid and the chosen bands', async () => {
    const { report } = await analyzeGeoTiff(temporaryFolder(farmFiles()), {
      ...INSPECTION,
      inputPath: 'image.tif',
      bands: [2, 2, 1],
    });
    expect(report).toMatchObject({
      raster: { width: 40, height: 30, bands: 2, noData: 0 },
      georeference: { crs: 'EPSG:4547', bbox: [520_000, 3_879_700, 520_400, 3_880_000], pixelAreaSquareMetres: 100 },
      bands: [
        { band: 2, bitsPerSample: 16, approximate: false, min: 2440, max: 4377 },
        { band: 1, missingCount: 1 },
      ],
      warnings: [],
    });
  });

  test('names each band, its unit and its calibration as GDAL does', async () => {
    const args = { ...INSPECTION, inputPath: 'reflectance.tif' };
    const { report } = await analyzeGeoTiff(temporaryFolder(farmFiles()), args);
    const [red, infrared] = report.bands.map(({ gdalMetadata }) => gdalMetadata);
    // The `<` has to come back as a plain character from the XML in which GDAL keeps its metadata.
    expect(red).toMatchObject({ DESCRIPTION: '红 < 700 nm', UNITTYPE: '反射率' });
    expect(infrared?.DESCRIPTION).toBe('近红外');
    expect([red?.SCALE, red?.OFFSET].map(Number)).toEqual([0.0001, -0.1]);
  });

  // With PixelIsPoint, the tie point names the centre of a pixel. The outer corner lies half a
  // pixel away, 5 m here, and has to be the origin in the report.
  test('places a raster of points where GDAL does', async () => {
    const args = { ...INSPECTION, inputPath: 'dem-points.tif' };
    const { georeference } = (await analyzeGeoTiff(temporaryFolder(farmFiles()), args)).report;
    expect(georeference).toMatchObject({
      origin: [520_000, 3_880_000, 0],
      bbox: [520_000, 3_879_700, 520_400, 3_880_000],
      pixelIsArea: false,
    });
  });

  test('interpolates percentiles, and samples a raster beyond its budget', async () => {
    const root = temporaryFolder({
      'in.tif': rasterOf([[4, 1, 3, 2, Infinity]]),
      'big.tif': rasterOf(gridOf(800, 400, (_, row) => row)),
    });
    const small = await analyzeGeoTiff(root, INSPECTION);
    // The infinite value counts as missing, which leaves 1, 2, 3 and 4. The 2nd percentile lies at
    // 0.02 × 3 = 0.06 of the way along the sorted values, hence 1.06; the 98th at 2.94, hence
    // 3.94.
    expect(small.report.bands[0]).toMatchObject(near({ p02: 1.06, median: 2.5, p98: 3.94, missingCount: 1 }, 9));
    const big = await analyzeGeoTiff(root, { ...INSPECTION, inputPath: 'big.tif', maxSamplePixels: 5000 });
    // The 5000 samples are raised to 10,000, which gives 141 × 71 pixels. As each value is its row
    // number, min and max show the first and last sampled row.
    expect(big.report.bands[0]).toMatchObject({
      sampledWidth: 141,
      sampledHeight: 71,
      validCount: 10_011,
      min: 2,
      max: 397,
    });
  });
});

describe('categories', () => {
  // −9999 is no-data, and −0 and 0 have to fall into one class. That leaves five valid pixels in
  // three classes: 0, 1 and 2.5.
  const classes = [
    [1, 1, 2.5],
    [-0, 0, -9999],
  ];
  const summarize = async (bytes: Uint8Array, more: object = {}) =>
    (await summarizeCategoricalRaster(temporaryFolder({ 'in.tif': bytes }), { ...INSPECTION, ...more })).report;

  test('are counted exactly and named only by the caller', async () => {
    const report = await summarize(rasterOf(classes), {
      classLabels: [
        { value: 1, label: ' 耕地 ' },
        { value: 7, label: '水' },
      ],
    });
    expect(report.totals).toEqual({
      pixels: 6,
      validPixels: 5,
      noDataPixels: 1,
      classes: 3,
      labeledClasses: 1,
      nonIntegerPixels: 1,
    });
    // Two of five valid pixels make 0.4, and 2 × 100 m² make 0.02 ha. The label comes back
    // trimmed.
    expect(report.classes[1]).toMatchObject({
      value: 1,
      label: '耕地',
      pixels: 2,
      fractionOfValid: 0.4,
      areaHectares: 0.02,
    });
    // A label whose value doesn't occur is reported rather than dropped.
    expect(report.unusedLabels).toEqual([7]);
    // One distinct value more than the limit of 10,000.
    await expect(summarize(rasterOf(gridOf(10_001, 1, (column) => column)))).rejects.toThrow('分类值超过 10,000 种');
  });

  // Key 3072 names a projected CRS and key 3076 the linear unit, where 9001 is the metre. Areas
  // need a confirmed metre and a CRS other than Web Mercator. Where areas are given, the first
  // warning is the one about the value 2.5; otherwise the reason for their absence comes first.
  test.each([
    ['a UTM zone', { 3072: 32651 }, 100, '非整数'],
    ['a custom projection in metres', { 1024: 1, 2048: 4326, 3072: 32767, 3076: 9001 }, 100, '非整数'],
    ['metres without any code', { 3076: 9001 }, undefined, '未提供可直接识别的 EPSG CRS'],
    ['Web Mercator', { 3072: 3857, 3076: 9001 }, undefined, 'EPSG:3857 仅用于显示'],
    ['an unconfirmed unit', { 3072: 4547 }, undefined, '未确认栅格线性单位为米'],
  ])('have areas or not in %s', async (_, geoKeys, pixelArea, firstWarning) => {
    const report = await summarize(rasterOf(classes, { geoKeys }));
    expect(report.georeference.pixelAreaSquareMetres).toBe(pixelArea);
    expect(report.warnings[0]).toContain(firstWarning);
  });
});

// The scale and offset are chosen so that some sums reach zero and others come close to it, which
// drives the index far beyond 1.
test('an index honours scales, no-data and zero denominators, and never takes 0 for no-data', async () => {
  const root = temporaryFolder(farmFiles());
  const { summary } = await calculateNormalizedDifference(root, {
    inputPath: 'image.tif',
    outputPath: 'ndvi.tif',
    summaryPath: 'ndvi.json',
    indexName: 'NDVI',
    numeratorBand: 2,
    numeratorLabel: '近红外',
    numeratorScale: 0.5,
    numeratorOffset: -2591,
    denominatorBand: 1,
    denominatorLabel: '红',
    outputNoData: 0,
  });
  const { raster, values } = await readRaster(root, 'ndvi.tif');
  // The file stores 32-bit floats, so the expected quotient has to be rounded with Math.fround. It
  // is about 139.2 and must not be clipped.
  expect(values.slice(0, 3)).toEqual([Number.NaN, Number.NaN, Math.fround((-631 - 622) / (-631 + 622))]);
  // The requested no-data value 0 is a possible index, so −9999 takes its place.
  expect(raster).toMatchObject({ noData: -9999, crs: 'EPSG:4547', geoKeys: { ProjLinearUnitsGeoKey: 9001 } });
  // The one pixel above the zero denominators is missing in the source itself.
  expect(summary.statistics.missingCount).toBe(summary.quality.zeroDenominatorPixels + 1);
  expect(summary.warnings[0]).toContain('个像元超出常见 [-1, 1] 范围');
});

describe('zonal statistics', () => {
  const args = {
    zonesPath: 'plots.geojson',
    rasterPath: 'dem.tif',
    ...MAP_OUTPUTS,
    ...FARM_SPACE,
    zoneIdField: 'plot',
    band: 1,
    valueLabel: '高程',
    valueUnit: 'm',
  };

  // Both files must give the same figures: whether pixels stand for areas or points may not shift
  // the zones by half a pixel.
  test.each(['dem.tif', 'dem-points.tif'])(
    'of %s agree with GDAL around holes and missing values',
    async (rasterPath) => {
      const root = temporaryFolder(farmFiles());
      const { summary } = await summarizeRasterByPolygons(root, { ...args, rasterPath });
      const expected = gdalFigures.zones.map(({ validCount, ...figures }) =>
        near({ validPixels: validCount, ...figures }, 9),
      );
      expect(summary.zones).toMatchObject(expected);
      // The zones keep the order of the input layer. 3.59 ha are 359 pixels of 100 m².
      expect(propertiesOf(root)[1]).toMatchObject({ plot: '东田', _vesk_nodata_px: 1, _vesk_area_ha: 3.59 });
    },
  );

  // The first zone is 12.5 m wide, so it covers the first pixel fully and a quarter of the second.
  // Scaled by 2, the values are 10 and 20: the mean is (10 + 0.25 × 20) / 1.25 = 12, the variance
  // (4 + 0.25 × 64) / 1.25 = 16, and the area 125 m².
  test('weight partly covered pixels, and leave a zone beyond the raster empty', async () => {
    const root = temporaryFolder({
      'dem.tif': rasterOf([[5, 10]], { geoKeys: {} }),
      'plots.geojson': layerOf([box(0, -10, 12.5, 0), { plot: 1 }], [box(50, 50, 60, 60), { plot: 2 }]),
    });
    const { summary } = await summarizeRasterByPolygons(root, {
      ...args,
      ...LOCAL_SPACE,
      coverageMode: 'fractional',
      scale: 2,
    });
    expect(summary.zones).toMatchObject([
      { mean: 12, standardDeviationPopulation: 4, areaSquareMetres: 125 },
      { candidatePixels: 0, mean: undefined, areaSquareMetres: 0 },
    ]);
  });

  // The zone listed first lies further down, so results must follow the layer's order and not the
  // order in which rows are read. Values are row numbers: rows 2500 to 2899 in two columns make
  // 800 pixels, rows 100 to 599 in eight columns 4000.
  test('sweep zones across the blocks of a tall raster', async () => {
    const root = temporaryFolder({
      'dem.tif': rasterOf(gridOf(8, 3000, (_, row) => row)),
      'plots.geojson': layerOf([box(0, -29_000, 20, -25_000), { plot: 1 }], [box(0, -6000, 80, -1000), { plot: 2 }]),
    });
    const { summary } = await summarizeRasterByPolygons(root, args);
    expect(summary.zones).toMatchObject([
      { validPixels: 800, min: 2500, max: 2899 },
      { validPixels: 4000, min: 100, max: 599 },
    ]);
  });

  test('give no areas in a geographic CRS, and refuse a contradicted one', async () => {
    // Without GeoKeys the file names no CRS, so the declared EPSG:4490 stands. As its unit is the
    // degree, square metres would be meaningless.
    const root = temporaryFolder({
      'dem.tif': rasterOf([[1]], { geoKeys: {} }),
      'plots.geojson': layerOf([box(0, -9, 9, 0), { plot: 1 }]),
    });
    const { summary } = await summarizeRasterByPolygons(root, { ...args, sourceCrs: 'EPSG:4490' });
    expect(summary.zones[0]).not.toHaveProperty('areaSquareMetres');
    const refused = summarizeRasterByPolygons(temporaryFolder(farmFiles()), { ...args, sourceCrs: 'EPSG:4548' });
    await expect(refused).rejects.toThrow('显式 sourceCrs（EPSG:4548）与 GeoTIFF 内嵌 CRS（EPSG:4547）不一致');
  });

  // Compares ZoneCoverage with a plain test of each sample point, on random polygons over a small
  // grid.
  test.each([1, 4])('hold exactly the %i² samples that a point test finds, boundary included', async (samples) => {
    // The affine part is a = 8, b = 4, c = 100, d = 2, e = −8, f = 50. Its axes are neither
    // aligned with the map nor at right angles, so a mix-up of rows and columns can't cancel out.
    const ModelTransformation = [8, 4, 0, 100, 2, -8, 0, 50, ...Array(8).fill(0)];
    const affine = rasterAffine({
      directory: { ImageWidth: 8, ImageLength: 8, ModelTransformation },
      pixelIsArea: true,
    });
    // A fixed seed, so a failing polygon comes up again in the next run.
    const random = randomGenerator('zones');
    // Vertices fall on pixel centres, or half a pixel outside the first column or row. With one
    // sample per pixel, that sample is the centre too, so many samples lie exactly on a corner or
    // an edge.
    const vertex = (): Position => pixelToWorld(affine, Math.floor(random() * 9) - 0.5, Math.floor(random() * 9) - 0.5);
    // Samples sit in the middle of equal parts: 0.5 for one, and 0.125, 0.375, 0.625 and 0.875 for
    // four, which makes 16 points per pixel.
    const offsets = Array.from({ length: samples }, (_, index) => (index + 0.5) / samples);
    await withGeometryEngine((engine) => {
      for (let round = 0; round < 600; round++) {
        const ring = Array.from({ length: 5 }, vertex);
        const zone: Polygonal = { type: 'Polygon', coordinates: [[...ring, ...ring.slice(0, 1)]] };
        const shape = engine.readValid(zone);
        // Five random points may fall on one line or coincide, and rings for which the engine
        // returns no shape are passed over.
        if (!shape) continue;
        const holds = engine.pointTest(shape, true);
        const coverage = new ZoneCoverage(zone, affine, [0, 0, 8, 8], samples);
        const expected = gridOf(
          8,
          8,
          (column, row) =>
            offsets.flatMap((x) => offsets.filter((y) => holds(pixelToWorld(affine, column + x, row + y)))).length,
        );
        // Rows are asked for from top to bottom, and each result is copied into a plain array,
        // which toEqual needs to match the expected rows.
        expect(expected.map((_, row) => [...coverage.countSamples(row)])).toEqual(expected);
      }
    });
  });
});

describe('terrain', () => {
  const args = {
    inputPath: 'dem.tif',
    slopePath: 'slope.tif',
    aspectPath: 'aspect.tif',
    summaryPath: 'out.json',
    ...FARM_SPACE,
    band: 1,
    elevationLabel: '正常高',
    verticalUnitLabel: 'm',
    verticalScaleToMetres: 1,
  };

  test('agrees with gdaldem', async () => {
    const root = temporaryFolder(farmFiles());
    const { statistics } = (await deriveTerrainFromDem(root, args)).summary;
    expect(statistics.slopeDegrees).toMatchObject(near(gdalFigures.slope, 3));
    // A slope needs all eight neighbours. The border of 40 × 30 pixels is 2 × 40 + 2 × 28 = 136,
    // and one missing height spoils the 3 × 3 pixels around it.
    expect(statistics.invalid).toEqual({ borderPixels: 136, noDataNeighborhoodPixels: 9 });
    // Pixels 200 to 239 are row 5 of a raster 40 wide. A negative aspect in the GDAL figures means
    // there is none, which is read back here as NaN.
    const aspects = (await readRaster(root, 'aspect.tif')).values.slice(200, 240);
    expect(aspects).toEqual(
      gdalFigures.aspectOfRow5.map((aspect) => (aspect < 0 ? Number.NaN : expect.closeTo(aspect, 2))),
    );
  });

  test('finds a plane the same on a rotated grid in feet', async () => {
    // Heights rise by 0.1 m per metre of easting and are then turned into feet. The slope must be
    // atan(0.1) = 5.7106° whatever the rotation, and ground rising to the east faces west, at
    // 270°.
    const feet = gridOf(3, 3, (column, row) => (0.1 * (COS * column + SIN * row)) / 0.3048);
    const root = temporaryFolder({ 'dem.tif': rasterOf(feet, { affine: [COS, SIN, 0, SIN, -COS, 0] }) });
    const { summary } = await deriveTerrainFromDem(root, { ...args, verticalScaleToMetres: 0.3048 });
    expect(summary.statistics.slopeDegrees.mean).toBeCloseTo(5.7106, 4);
    // Only the middle pixel of a 3 × 3 grid has all its neighbours, so a single sector holds a
    // single pixel.
    expect(summary.statistics.aspect).toMatchObject({ circularMeanDegrees: expect.closeTo(270, 3), sectors: { W: 1 } });
    expect(summary.warnings[0]).toContain('检测到旋转或剪切网格');
  });

  // The middle row has its centre at 60.015° − 1.5 × 0.01° = 60° north, the latitude for which the
  // expected lengths hold.
  test('takes degrees for what they span on the ground at their latitude', async () => {
    // Rises 100 m in every hundredth of a degree, to the north or to the east.
    const dem = (rise: (column: number, row: number) => number) =>
      rasterOf(gridOf(3, 3, rise), { affine: [0.01, 0, 116, 0, -0.01, 60.015], geoKeys: { 1024: 2, 2048: 4326 } });
    const root = temporaryFolder({
      'north.tif': dem((_, row) => -100 * row),
      'east.tif': dem((column) => 100 * column),
      'metres.tif': rasterOf(gridOf(3, 3, () => 1)),
    });
    const derive = async (inputPath: string) => {
      const space = { sourceCrs: 'EPSG:4326', coordinateUnit: 'degrees' };
      return (await deriveTerrainFromDem(root, { ...args, ...space, inputPath })).summary.statistics;
    };
    // A hundredth of a degree at 60° north is 1114.12 m of meridian and 558.00 m of parallel.
    const slopeOf = (metres: number) => (Math.atan(100 / metres) * 180) / Math.PI;
    // The same rise per degree gives about 5.13° along the meridian but 10.16° along the parallel,
    // where a degree is half as long.
    expect((await derive('north.tif')).slopeDegrees.mean).toBeCloseTo(slopeOf(1114.12), 4);
    expect(await derive('east.tif')).toMatchObject({
      slopeDegrees: { mean: expect.closeTo(slopeOf(558), 4) },
      aspect: { circularMeanDegrees: expect.closeTo(270, 6) },
    });
    // The raster's own keys name EPSG:4547, so declaring degrees can't override them.
    await expect(derive('metres.tif')).rejects.toThrow('与 GeoTIFF 内嵌 CRS（EPSG:4547）不一致');
  });

  // Heights grow with the row number, thus towards the south, and the slope faces north with an
  // aspect of exactly 0. If 0 were kept as no-data, the middle pixel would be read back as
  // missing.
  test('keeps north slopes when asked for a no-data value of 0', async () => {
    const root = temporaryFolder({ 'dem.tif': rasterOf(gridOf(3, 3, (_, row) => row)) });
    await deriveTerrainFromDem(root, { ...args, outputNoData: 0 });
    expect((await readRaster(root, 'aspect.tif')).values[4]).toBe(0);
  });

  test('carries a custom projection over, but refuses one in feet', async () => {
    // Unit 9002 is the foot, and no code for a projected CRS is given that could confirm metres
    // instead.
    const inFeet = rasterOf(
      gridOf(3, 3, () => 1),
      { geoKeys: { 1024: 1, 2048: 4326, 3076: 9002 } },
    );
    const root = temporaryFolder({ ...farmFiles(), 'feet.tif': inFeet });
    await deriveTerrainFromDem(root, { ...args, inputPath: 'albers.tif', sourceCrs: 'Albers' });
    const [source, slope] = [await readRaster(root, 'albers.tif'), await readRaster(root, 'slope.tif')];
    // toEqual also fails on a lost or added key, so the whole set has to survive the writing. The
    // parallel is stated once more, so that the test can't pass with both sides lacking it.
    expect(slope.raster.geoKeys).toEqual({ ...source.raster.geoKeys, ProjStdParallel2GeoKey: 47 });
    await expect(deriveTerrainFromDem(root, { ...args, inputPath: 'feet.tif' })).rejects.toThrow(
      '未确认水平线性单位为米',
    );
  });

  test('writes nothing when the DEM changes meanwhile', async () => {
    const root = temporaryFolder(farmFiles());
    // Stands in for a stop signal that never stops anything: each check for an abort appends a
    // byte to the DEM, which changes the file while the tool is at work.
    const meddler = { throwIfAborted: () => appendFileSync(join(root, 'dem.tif'), ' ') };
    await expect(deriveTerrainFromDem(root, args, meddler)).rejects.toThrow('源 GeoTIFF 已被其他程序修改');
    // The refusal has to come before the first output is written, not just before the summary.
    expect(existsSync(join(root, 'slope.tif'))).toBe(false);
  });
});

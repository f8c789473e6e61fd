/*
 * Runs the five map operations on small layers written into temporary folders, then checks the
 * returned report or summary, the files on disk, or the words of a refusal. Defaults are spread
 * first and a case's own arguments after them, so the case wins. Expected figures come from GDAL
 * through the fixtures, or from shapes simple enough to work out by hand. Refusals are matched on
 * their message text, so rewording a message in the operations breaks these tests too.
 */
import { existsSync, linkSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  box,
  FARM_SPACE,
  farmFiles,
  gdalFigures,
  layerOf,
  LOCAL_SPACE,
  MAP_OUTPUTS,
  point,
  propertiesOf,
  readJson,
} from '../fixtures/farm.ts';
import { jsonText, sha256Of } from '../frame/report.ts';
import {
  analyzeGeoJson,
  bufferGeoJson,
  overlayGeoJsonPolygons,
  reprojectGeoJson,
  spatialJoinPointsToPolygons,
} from '../gis.ts';

/**
 * The ring is closed, but its edges (0,0)–(10,10) and (10,0)–(0,10) cross at (5,5). It therefore
 * parses well and fails only the geometric validity check.
 */
const BOWTIE = {
  type: 'Polygon',
  coordinates: [
    [
      [0, 0],
      [10, 10],
      [10, 0],
      [0, 10],
      [0, 0],
    ],
  ],
};
/**
 * Three positions, the last unlike the first. A polygon ring needs at least four and must end
 * where it began, so this one is wrong in structure, before any geometry is computed.
 */
const OPEN_RING = {
  type: 'Polygon',
  coordinates: [
    [
      [0, 0],
      [10, 0],
      [10, 10],
    ],
  ],
};
/**
 * Builds matchers, not numbers, so a list can stand inside toEqual. With 3 digits each value may
 * be off by less than 0.0005.
 */
const near = (values: number[], digits: number) => values.map((value) => expect.closeTo(value, digits));

describe('audit', () => {
  const args = { inputPath: 'in.geojson', outputPath: 'out.json', ...LOCAL_SPACE };
  const audit = async (layer: string | Uint8Array, more: object = {}) =>
    (await analyzeGeoJson(temporaryFolder({ 'in.geojson': layer }), { ...args, ...more })).report;

  test('counts flaws instead of failing on them, and measures only what is valid', async () => {
    const line = {
      type: 'LineString',
      coordinates: [
        [0, 0, 5],
        [30, 40],
      ],
    };
    // Expected indexes refer to this order, from zero: 1, 4 and 5 are invalid, 2 has no geometry.
    // Three features share the id "a", and the duplicates list holds one entry for each repeat
    // after the first.
    const layer = layerOf(
      [box(0, 0, 100, 100), { constructor: 'a', soc: 1 }],
      [BOWTIE, { constructor: 'a', soc: null }],
      [null, { constructor: 'a' }],
      [line, {}],
      [OPEN_RING],
      [point(null, null)],
    );
    // JSON.parse rejects a byte order mark, so it has to be gone before parsing. The id field is
    // called `constructor` because every plain object inherits that name: a lookup that ignores
    // ownership would find an id on features that have none.
    expect(await audit(`\uFEFF${layer}`, { idField: 'constructor' })).toMatchObject({
      geometryTypes: { Polygon: 3, LineString: 1, Point: 1 },
      coordinateCount: 15,
      nullGeometryIndexes: [2],
      invalidFeatureIndexes: [1, 4, 5],
      duplicateIds: ['a', 'a'],
      bbox: [0, 0, 100, 100],
      propertySchema: { constructor: ['string'], soc: ['null', 'number'] },
      metrics: { mode: 'planar-metres', includedFeatures: 2, polygonAreaHectares: 1, lineLengthMetres: 50 },
      measures: [
        { index: 0, id: 'a', areaSquareMetres: 10_000 },
        { index: 3, lengthMetres: 50 },
      ],
      warnings: [expect.stringMatching(/^3 个要素未通过/), '1 个要素缺少几何。', '标识字段存在重复值，示例：a、a。'],
    });
  });

  // The box is one degree square at the equator, and its area must agree to within 5 m². The point
  // has latitude 114, beyond 90, which is how swapped axes show themselves. The CRS code is also
  // accepted in lower case with a space.
  test('measures a geographic layer on the ellipsoid whatever unit is declared, and finds swapped axes', async () => {
    const report = await audit(layerOf([box(0, 0, 1, 1)], [point(35, 114)]), { sourceCrs: 'epsg: 4490' });
    expect(report).toMatchObject({ invalidCoordinateCount: 1, invalidFeatureIndexes: [1] });
    expect(report.metrics.polygonAreaSquareMetres).toBeCloseTo(12_308_778_361, -1);
  });

  // Web Mercator stretches lengths with latitude, doubling them at 60° and so quadrupling areas.
  // toEqual, unlike toMatchObject, also fails if a measured figure appears beside the two members.
  test('measures nothing in Web Mercator', async () => {
    const { metrics } = await audit(layerOf([box(0, 0, 1, 1)]), { sourceCrs: 'EPSG:3857', coordinateUnit: 'degrees' });
    expect(metrics).toEqual({ mode: 'disabled-web-mercator', includedFeatures: 0 });
  });

  // The second layer holds bytes that are not valid UTF-8. The last two cases name inputs that the
  // folder doesn't contain, so they must be refused on the path alone; the final one matches its
  // input despite the backslashes, leading dot and capitals.
  test.each([
    ['[]', {}, '“in.geojson”必须是 GeoJSON FeatureCollection。'],
    [Buffer.from('{"type":"FeatureCollection","features":[],"name":"\xb5\xd8"}', 'latin1'), {}, '不是有效 JSON'],
    [layerOf(), { coordinateUnit: 'degrees' }, '坐标单位声明为 degrees，但 CRS“试验站坐标”'],
    [layerOf(), { inputPath: 'in.geo' }, 'GeoJSON 输入必须使用 .geojson/.json 扩展名。'],
    [layerOf(), { inputPath: 'a/in.json', outputPath: '.\\A\\IN.json' }, '输出不能与输入使用同一路径。'],
  ])('refusal %#', async (layer, more, message) => {
    await expect(audit(layer, more)).rejects.toThrow(message);
  });

  // Three spellings of one file, each harder to notice: normalising the path reveals the first and
  // resolving links the second, but a hard link keeps a path of its own, so just the file's
  // identity gives it away.
  test.each(['data/../data/in.json', 'alias/in.json', 'hard.json'])(
    'never overwrites its input as %s',
    async (outputPath) => {
      const root = temporaryFolder({ 'data/in.json': layerOf() });
      // The "junction" type matters on Windows alone, where it makes a folder link without special
      // rights; other systems ignore it.
      symlinkSync(join(root, 'data'), join(root, 'alias'), 'junction');
      linkSync(join(root, 'data/in.json'), join(root, 'hard.json'));
      await expect(analyzeGeoJson(root, { ...args, inputPath: 'data/in.json', outputPath })).rejects.toThrow(
        '同一路径',
      );
    },
  );
});

describe('reprojection', () => {
  // Every reprojection that succeeds here is also held to the layout of jsonText: parsing the
  // content and writing it again must give the same text.
  async function reproject(layer: string, sourceCrs: string, targetCrs: string, more: object = {}) {
    const args = { inputPath: 'in.geojson', outputPath: 'out.geojson', sourceCrs, targetCrs, ...more };
    const { content } = await reprojectGeoJson(temporaryFolder({ 'in.geojson': layer }), args);
    expect(content).toBe(jsonText(JSON.parse(content)));
    return JSON.parse(content);
  }
  const corner = layerOf([point(520_021, 3_879_982, 55)]);

  // Eight decimals of a degree allow an error of 5e-9°, about half a millimetre on the ground. The
  // height of 55 passes through unchanged, and the key list shows that a CRS84 map carries no
  // `crs` member.
  test.each([
    ['EPSG:4547', undefined, gdalFigures.cornerInDegrees],
    ['北京 54', gdalFigures.beijingPrj, gdalFigures.beijingCornerInDegrees],
  ])('from %s agrees with GDAL to a millimetre', async (sourceCrs, sourceDefinition, expected) => {
    const map = await reproject(corner, sourceCrs, 'OGC:CRS84', { sourceDefinition });
    expect(map.features[0].geometry.coordinates).toEqual([...near(expected, 8), 55]);
    expect(Object.keys(map)).toEqual(['type', 'features', 'quillfen']);
  });

  // Longitude 114 is the central meridian of zone 38 (38 × 3°), so the easting is the zone number
  // followed by the false easting of 500,000. Both `bbox` members go, since they would still
  // describe the source coordinates.
  test('names a projected target for desktop programs, drops stale boxes and keeps long codes', async () => {
    const layer = layerOf([
      { ...point(114, 35), bbox: [1] },
      { code: 1, note: ':12345678901234567890' },
      { bbox: [1] },
    ]);
    // The code goes in as text because a JavaScript number of that size moves in steps of 512 and
    // would lose its last digits. It comes out as a string, while the similar digits inside `note`
    // must stay untouched.
    const map = await reproject(layer.replace('"code":1', '"code":4101220010020000123'), 'EPSG:4490', 'EPSG:4526');
    expect(map.features).toEqual([
      {
        type: 'Feature',
        properties: { code: '4101220010020000123', note: ':12345678901234567890' },
        geometry: point(...near([38_500_000, 3_874_592.9], 1)),
      },
    ]);
    expect(Object.entries(map).at(-1)).toEqual(['crs', { type: 'name', properties: { name: 'EPSG:4526' } }]);
    expect(map.quillfen).toMatchObject({ rfc7946Compliant: false, coordinateCount: 1 });
  });

  // The ordinates in the second case are strings, which arithmetic would quietly convert, yet they
  // are refused. `constructor` guards the lookup of CRS names against inherited members.
  test.each([
    [point(35, 114), 'EPSG:4490', '图层坐标超出经纬度范围，与声明的坐标系“EPSG:4490”不符'],
    [point('114', '35'), 'EPSG:4490', '第 1 个要素重投影得到非有限坐标。'],
    [point(114, 35), 'EPSG:4214', 'proj4 未内置“EPSG:4214”。'],
    [point(114, 35), 'constructor', '未内置'],
  ])('refuses %j in %s', async (geometry, sourceCrs, message) => {
    await expect(reproject(layerOf([geometry]), sourceCrs, 'EPSG:4547')).rejects.toThrow(message);
  });

  // The source is under 1 MB, but each of its 400,000 zeros sits at least 100 levels deep. At two
  // spaces a level that is over 200 bytes of indentation for each, more than 80 MB in all, so the
  // limit has to be applied to the indented text.
  test('fails before writing when indentation takes the map past 64 MiB', async () => {
    const deep = JSON.parse(`${'['.repeat(100)}${Array(100_000).fill(0).join()}${']'.repeat(100)}`);
    const layer = layerOf([null, { deep }], [null, { deep }], [null, { deep }], [null, { deep }]);
    await expect(reproject(layer, 'WGS84', 'WGS84')).rejects.toThrow('重投影结果超过 64 MB');
  });
});

describe('buffer', () => {
  const args = { inputPath: 'plots.geojson', ...MAP_OUTPUTS, ...FARM_SPACE, distanceMetres: 15 };

  // The source area is compared with toBe, so it must equal the sum to the last bit, added in the
  // same order. The hash is taken from the file read back, which ties the summary to the bytes on
  // disk.
  test('has the areas that GDAL finds', async () => {
    const root = temporaryFolder(farmFiles());
    const { summary } = await bufferGeoJson(root, args);
    expect(propertiesOf(root).map((properties) => properties._vesk_area_m2)).toEqual(near(gdalFigures.bufferAreas, 3));
    expect(summary.output.sourcePolygonAreaSquareMetres).toBe(gdalFigures.plotAreas.reduce((sum, area) => sum + area));
    expect(summary.output.sha256).toBe(sha256Of(readFileSync(join(root, 'out.geojson'))));
    expect(readJson(root).crs.properties.name).toBe('EPSG:4547');
  });

  // A buffered point is a polygon inscribed in the circle. With n segments a quarter it has 4n
  // sides and falls short by about (2π/4n)²/6: 0.64% for n = 8, which the default matches, and
  // 0.040% for n = 32.
  test.each([
    [undefined, '0.64%；增大 quadrantSegments'],
    [32, '0.040%。'],
  ])('with %s segments a quarter, says how much of a circle is missing', async (quadrantSegments, words) => {
    const root = temporaryFolder({ 'plots.geojson': layerOf([{ type: 'Point', coordinates: [0, 0] }]) });
    const { summary } = await bufferGeoJson(root, { ...args, ...LOCAL_SPACE, distanceMetres: 100, quadrantSegments });
    // parseFloat stops at the percent sign, so the expected wording also supplies the expected
    // number.
    const missing = (1 - summary.output.areaSquareMetres / (Math.PI * 100 ** 2)) * 100;
    expect(missing).toBeCloseTo(Number.parseFloat(words), 2);
    expect(summary.limitations.join()).toContain(`比真圆小约 ${words}`);
  });

  // Two of the three equal buffers coincide. The sum counts three and the covered ground two,
  // hence the factor 2/3.
  test('counts what buffers share once in the area that they cover', async () => {
    const layer = layerOf([box(0, 0, 10, 10)], [box(0, 0, 10, 10)], [box(100, 0, 110, 10)]);
    const root = temporaryFolder({ 'plots.geojson': layer });
    const { output } = (await bufferGeoJson(root, { ...args, ...LOCAL_SPACE, distanceMetres: 5 })).summary;
    expect(output.coveredAreaSquareMetres).toBeCloseTo((output.areaSquareMetres * 2) / 3, 6);
  });

  // Shrinking by 20 m takes 40 m off each side: the box 10 m wide vanishes, and 90 × 90 becomes 50
  // × 50, or 2500 m². The strict run names the second feature, so the vanished first one is not
  // what stops it. Messages count features from one, `_vesk_source_index` from zero.
  test('stops at an unusable feature, or records it and goes on', async () => {
    const collection = { type: 'GeometryCollection', geometries: [] };
    const layer = layerOf([box(0, 0, 10, 90)], [null, { n: 'F-7' }], [collection], [BOWTIE], [box(0, 0, 90, 90)]);
    const root = temporaryFolder({ 'plots.geojson': layer });
    const shrink = { ...args, ...LOCAL_SPACE, distanceMetres: -20, idField: 'n' };
    await expect(bufferGeoJson(root, shrink)).rejects.toThrow('第 2 个要素（F-7）缺少几何。');
    const { summary } = await bufferGeoJson(root, { ...shrink, invalidGeometryPolicy: 'skip' });
    expect(summary.skipped.map(({ reason }) => reason)).toEqual([
      '负缓冲后几何为空。',
      '缺少几何。',
      '的 GeometryCollection 几何不支持缓冲。',
      '未通过 OGC 几何有效性检查。',
    ]);
    expect(propertiesOf(root)).toEqual([{ _vesk_source_index: 4, _vesk_buffer_m: -20, _vesk_area_m2: 2500 }]);
  });

  // The folder is empty, so each refusal must come before any file is read. In the first case both
  // unit and CRS are unfit, and the unit is reported. A distance given as a string is refused, not
  // converted.
  test.each([
    [{ coordinateUnit: 'degrees', sourceCrs: 'EPSG:3857' }, '缓冲分析必须在明确的米制投影坐标系中执行'],
    [{ sourceCrs: 'google' }, '缓冲分析拒绝使用 EPSG:3857'],
    [{ sourceCrs: 'WGS 84' }, '缓冲分析不能把地理坐标系“WGS 84”声明为 metres'],
    [{ sourceCrs: ' ' }, '缓冲分析的 CRS 为空或过长。'],
    [{ distanceMetres: '15' }, '绝对值不得超过 1,000,000 m。'],
    [{ quadrantSegments: 8.5 }, 'quadrantSegments 必须是 1–32 的整数。'],
  ])('refuses %j', async (more, message) => {
    await expect(bufferGeoJson(temporaryFolder(), { ...args, ...more })).rejects.toThrow(message);
  });

  test('lets the other write finish before it reports a failed one', async () => {
    // The file inside `out.json` makes that path a folder, so writing the report fails while the
    // map can still be written.
    const root = temporaryFolder({ ...farmFiles(), 'out.json/kept.txt': '' });
    await expect(bufferGeoJson(root, args)).rejects.toThrow('目标不是可写入的普通文件。');
    expect(propertiesOf(root)).toHaveLength(3);
  });

  // The abort reason is a plain string, yet the caller must receive an error named AbortError.
  test('writes nothing after a stop, or when the source changes meanwhile', async () => {
    const root = temporaryFolder(farmFiles());
    await expect(bufferGeoJson(root, args, AbortSignal.abort('why'))).rejects.toMatchObject({ name: 'AbortError' });
    // Takes the place of the signal and rewrites the source whenever the operation asks whether to
    // stop, so the change falls between reading and writing.
    const meddler = { throwIfAborted: () => writeFileSync(join(root, 'plots.geojson'), layerOf()) };
    await expect(bufferGeoJson(root, args, meddler)).rejects.toThrow('已被其他程序修改');
    expect(existsSync(join(root, 'out.geojson'))).toBe(false);
  });
});

describe('overlay', () => {
  // The third subject has two flaws, no geometry and a repeated id; the tests expect the id to be
  // reported.
  const subjects = layerOf(
    [box(0, 0, 10, 10), { id: 'A', crop: '麦' }],
    [box(50, 0, 60, 10), { id: 'B' }],
    [null, { id: 'A' }],
  );
  // Against subject A, the first overlay covers x from 5 to 10, the second x from 8 to 10, and the
  // third merely touches the edge y = 10. None reaches B.
  const overlays = layerOf(
    [box(5, 0, 25, 10), { id: 1, use: '林' }],
    [box(8, 0, 10, 10), { id: 2 }],
    [box(0, 10, 4, 20), { id: 3 }],
  );
  // `toString` is asked for but no feature owns it, so it must yield no column rather than the
  // inherited function.
  const args = {
    subjectPath: 's.json',
    overlayPath: 'o.json',
    ...MAP_OUTPUTS,
    ...LOCAL_SPACE,
    subjectIdField: 'id',
    overlayIdField: 'id',
    subjectFields: ['crop', 'toString'],
    overlayFields: ['use'],
    invalidGeometryPolicy: 'skip',
  };
  const workspace = () => temporaryFolder({ 's.json': subjects, 'o.json': overlays });

  // The first pair shares 5 × 10 = 50 m², which is 0.5 of A's 100 and 0.25 of the overlay's 200.
  // The pair that touches passes the box test and then gives zero area. The nine possible pairs
  // include the skipped subject.
  test('intersects pair by pair', async () => {
    const root = workspace();
    const { summary } = await overlayGeoJsonPolygons(root, { ...args, operation: 'intersection' });
    expect(propertiesOf(root).map((properties) => Object.values(properties))).toEqual([
      ['A', '1', 0.5, 0.25, '麦', '林', 50],
      ['A', '2', 0.2, 1, '麦', 20],
    ]);
    expect(summary.processing).toMatchObject({ possiblePairTests: 9, bboxCandidatePairs: 3, zeroAreaResults: 1 });
    expect(summary.skipped).toEqual([{ layer: 'subject', index: 2, id: 'A', reason: '的标识“A”重复。' }]);
  });

  // The second overlay lies within the first, so together they remove 50 m², not 70. The count of
  // 3 includes the overlay that only touches.
  test('subtracts one overlay after another', async () => {
    const root = workspace();
    await overlayGeoJsonPolygons(root, { ...args, operation: 'difference' });
    expect(propertiesOf(root)).toEqual([
      {
        _vesk_subject_id: 'A',
        _vesk_overlay_count: 3,
        _vesk_remaining_share: 0.5,
        subject_crop: '麦',
        _vesk_area_m2: 50,
      },
      { _vesk_subject_id: 'B', _vesk_overlay_count: 0, _vesk_remaining_share: 1, _vesk_area_m2: 100 },
    ]);
  });

  // An explicit undefined replaces "skip" from the defaults and so brings back the strict policy.
  // The large layers have no geometries either, which shows that the pair limit is checked before
  // the features.
  test('names the first unusable feature, and refuses too many pairs', async () => {
    const strict = { ...args, operation: 'difference', invalidGeometryPolicy: undefined };
    await expect(overlayGeoJsonPolygons(workspace(), strict)).rejects.toThrow(
      '主体图层第 3 个要素（A）的标识“A”重复。',
    );
    const many = layerOf(...Array.from({ length: 3000 }, (): [null] => [null]));
    const root = temporaryFolder({ 's.json': many, 'o.json': many });
    await expect(overlayGeoJsonPolygons(root, strict)).rejects.toThrow('候选组合为 9,000,000，超过 5,000,000 上限');
  });
});

describe('points by polygon', () => {
  // The third point lies on the edge x = 10 that both zones share, the fourth outside both. The
  // second zone has no id and is named by its position, as are the points.
  const files = {
    'p.json': layerOf([point(1, 1), { v: 1 }], [point(2, 2), { v: '12.5' }], [point(10, 5), { v: 3 }], [point(99, 99)]),
    'z.json': layerOf([box(0, 0, 10, 10), { id: 'W' }], [box(10, 0, 20, 10)]),
  };
  const args = {
    pointsPath: 'p.json',
    polygonsPath: 'z.json',
    ...MAP_OUTPUTS,
    ...LOCAL_SPACE,
    polygonIdField: 'id',
    pointValueField: 'v',
  };

  // The edge point goes to the first zone, to both, or, with boundaries excluded, to neither; in
  // that last case nothing is counted twice, so "error" lets the join pass.
  test.each([
    [{ overlapPolicy: 'first' }, [3, 0], ['point-4']],
    [{ overlapPolicy: 'all' }, [3, 1], ['point-4']],
    [{ overlapPolicy: 'error', includeBoundary: false }, [2, 0], ['point-3', 'point-4']],
  ])('counts a point on a shared edge under %j', async (policy, counts, unmatched) => {
    const { summary } = await spatialJoinPointsToPolygons(temporaryFolder(files), { ...args, ...policy });
    expect(summary.zones.map(({ pointCount }) => pointCount)).toEqual(counts);
    expect(summary.unmatchedPointIds).toEqual(unmatched);
  });

  // The text "12.5" counts as missing, not as a number. That leaves 1 and 3 in the first zone:
  // mean 2, and sample deviation √((1 + 1) / (2 − 1)) = √2. One value alone has no sample
  // deviation, hence null.
  test('refuses double counting under "error", and summarises only numbers', async () => {
    const root = temporaryFolder(files);
    const refused = spatialJoinPointsToPolygons(root, { ...args, overlapPolicy: 'error' });
    await expect(refused).rejects.toThrow(/^1 个点同时落入多个面.*point-3→W\/feature-2$/);
    await spatialJoinPointsToPolygons(root, { ...args, overlapPolicy: 'all' });
    expect(propertiesOf(root)).toMatchObject([
      { _vesk_value_count: 2, _vesk_value_missing: 1, _vesk_value_mean: 2, _vesk_value_sd: Math.SQRT2 },
      { _vesk_value_mean: 3, _vesk_value_sd: null },
    ]);
  });
});

/*
 * Calls the GIS and agronomy tools by name in workspaces filled with small farm files, and checks
 * both what a call returns and what it leaves on disk. The first test runs the whole FARM_CALLS
 * list in one workspace and pins the texts that come back. The others take one tool each to cover
 * a rule of the shared branch: shortened lists, path spelling and diffs, failures that write
 * nothing, and a stop while the worker runs. Each test sets up its own workspace, so none leans on
 * files left by another.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resultArtifacts, resultChanges } from '../../../../contracts/tools.ts';
import { FARM_CALLS } from '../../../gis/fixtures/farm-calls.ts';
import { farmFiles } from '../../../gis/fixtures/farm.ts';
import { auditUntrustedContent } from '../../../guards/untrusted-content-boundary.ts';
import { toolWorkspace } from '../../testing.ts';

// The calls run one after another in one workspace, so a later call can read what an earlier one
// wrote, and the order of FARM_CALLS matters. The time limit covers the sum of the calls, not one
// of them.
test('each tool reports its findings and tracks its files', { timeout: 120_000 }, async () => {
  const { root, run } = toolWorkspace(farmFiles());
  const lines: string[] = [];
  for (const [name, args] of Object.entries(FARM_CALLS)) {
    const result = await run(name, args);
    const changes = resultChanges(result);
    // Artifacts and changes match by position, as runCall maps both from the same files. A slip in
    // that order would show here as a raster marked text or a report marked binary.
    const files = resultArtifacts(result).map(
      (artifact, index) => `${artifact.name}:${artifact.type}:${changes[index]?.kind}`,
    );
    expect(changes.every(({ path, reversible }) => reversible && existsSync(join(root, path)))).toBe(true);
    lines.push(
      `${result.kind} ${result.label}：${result.detail}`,
      `  ${Object.keys(JSON.parse(result.output)).join(' ')}`,
      `  ${files.join(' ')}`,
    );
  }
  // A report that sounds like an order would make every write after its reading wait for the user.
  const reports = readdirSync(join(root, '成果')).filter((name) => name.endsWith('json'));
  // The filter goes by the ending json, so the .geojson layers are audited along with the .json
  // reports.
  const audits = reports.map((name) => auditUntrustedContent(readFileSync(join(root, '成果', name), 'utf8'), name));
  expect((await Promise.all(audits)).flatMap(({ findings }) => findings)).toEqual([]);
  // The counts can be checked by hand: 40 × 30 is 1,200 cells, 1,199 valid and 1 NoData. A 3 × 3
  // window fits 38 × 28 = 1,064 times, and the 9 windows that touch the NoData cell drop out,
  // which leaves the 1,055 slope cells. The key notice appears just for calls that write a
  // GeoTIFF.
  expect(lines.join('\n')).toMatchInlineSnapshot(`
    "verify 完成 GeoJSON 专业质检：已核验 3 个要素、23 个坐标节点，并保存 CRS、几何、属性与计量审计。
      ok path bytes featureCount geometryTypes bbox metrics measures measuresTruncated warnings
      质检.json:markdown:text
    compute 完成米制投影缓冲分析：已生成 4 个缓冲面、132 个坐标节点，共覆盖 0.281 ha。
      ok files parameters output buffers buffersTruncated skipped warnings limitations
      缓冲.geojson:map:text 缓冲.json:markdown:text
    compute 完成面图层差集叠加：已输出 3 个面要素、125 个坐标节点，面积 5.912 ha。
      ok files operation subject overlay processing output pieces piecesTruncated skipped warnings limitations
      差集.geojson:map:text 差集.json:markdown:text
    compute 完成 GeoJSON 重投影：已转换 23 个坐标节点，并记录源/目标 CRS、轴顺序和输入 SHA-256。
      ok path bytes coordinateCount sourceCrs targetCrs
      经纬度.geojson:map:text
    compute 完成采样点—地块空间汇总：已汇总 4 个点至 3 个分区；匹配 3 点，未匹配 1 点。
      ok files counts zones zonesTruncated overlapPolicy unmatchedPointIds overlapConflicts
      样点.geojson:map:text 样点.json:markdown:text
    verify 完成 GeoTIFF 专业质检：已核验 40 × 30 像元、1 个波段，并保存空间参考与抽样统计。
      ok path bytes raster georeference bands warnings
      高程质检.json:markdown:text
    compute 完成分类栅格精确统计：已统计 1,199 个有效像元、572 个类别，NoData 1 个。
      ok path bytes source georeference totals classes classesTruncated unusedLabels warnings limitations
      类别.json:markdown:text
    compute 完成标准化差异指数栅格：已按显式波段和缩放参数计算 NDVI，有效像元 1199，并输出 Float32 GeoTIFF 与审计 JSON。
      ok files notice formula index statistics quality warnings
      ndvi.tif:map:binary ndvi.json:markdown:text
    compute 完成矢量—栅格分区统计：已将栅格汇总到 3 个分区；3 个分区具有有效数据，并保留 NoData 与覆盖权重。
      ok files variable coverage totals zones zonesTruncated warnings limitations
      分区.geojson:map:text 分区.json:markdown:text
    compute 完成 DEM 坡度与坡向分析：已生成 40 × 30 坡度/坡向栅格；有效坡度像元 1,055。
      ok files notice method statistics warnings limitations
      坡度.tif:map:binary 坡向.tif:map:binary 地形.json:markdown:text
    compute 完成多源农业适宜性分析：已按 2 项显式指标和 0 项硬约束生成适宜性/完整度栅格；有效像元 1,055。
      ok files notice method quality criteria constraints sensitivity warnings limitations
      适宜性.tif:map:binary 完整度.tif:map:binary 适宜性.json:markdown:text
    compute 完成农业候选区域提取：已从 293 个阈值像元识别 7 个连通域，保留 4 个区域（2.8800 ha）。
      ok files method selection components regions regionsTruncated warnings limitations
      候选区.geojson:map:text 候选区.json:markdown:text
    compute 完成施肥养分平衡核算：已计算 N、P₂O₅、K₂O 并保存可审计参数、公式和 0 条风险提示。
      ok path bytes nutrients warnings limitations
      养分.json:markdown:text
    compute 完成随机区组试验设计：已按种子“2026”生成 9 个小区、2 个可复核文件。
      ok files seed plots assignments truncated warnings
      试验.csv:spreadsheet:text 小区.geojson:map:text"
  `);
});

test('an overlay tells the area of each piece, unless there are too many', async () => {
  // Lays rectangles side by side from x = 500,000, each size metres wide and 10 metres high, with
  // ids that count from 1.
  const squares = (count: number, size: number, field: string) => ({
    type: 'FeatureCollection',
    features: Array.from({ length: count }, (_, index) => {
      const [left, right] = [500_000 + index * size, 500_000 + (index + 1) * size];
      // The last corner repeats the first, as GeoJSON asks of a ring.
      const ring = [
        [left, 4_000_000],
        [right, 4_000_000],
        [right, 4_000_010],
        [left, 4_000_010],
        [left, 4_000_000],
      ];
      return {
        type: 'Feature',
        properties: { [field]: `${field}${index + 1}` },
        geometry: { type: 'Polygon', coordinates: [ring] },
      };
    }),
  });
  // The three layers span the same 60 metres: 3 × 20, 2 × 30 and 1,000 × 0.06. So each plot or
  // strip lies on soil.
  const { run } = toolWorkspace({
    'plots.geojson': JSON.stringify(squares(3, 20, '地块')),
    'soils.geojson': JSON.stringify(squares(2, 30, '土种')),
    'strips.geojson': JSON.stringify(squares(1_000, 0.06, '条')),
  });
  const overlay = async (subjectPath: string, subjectIdField: string) => {
    const { output } = await run('overlay_geojson_polygons', {
      ...FARM_CALLS.overlay_geojson_polygons,
      operation: 'intersection',
      subjectPath,
      subjectIdField,
      overlayPath: 'soils.geojson',
      overlayIdField: '土种',
    });
    return JSON.parse(output);
  };
  // The soils meet at 30 metres, in the middle of the second plot (20 to 40). That plot splits
  // into two pieces of 10 × 10 = 100 m², half of its 200 m² each, while its neighbours stay whole.
  expect(await overlay('plots.geojson', '地块')).toMatchObject({
    pieces: [
      { subjectId: '地块1', overlayId: '土种1', areaSquareMetres: 200, subjectShare: 1 },
      { subjectId: '地块2', overlayId: '土种1', areaSquareMetres: 100, subjectShare: 0.5 },
      { subjectId: '地块2', overlayId: '土种2', areaSquareMetres: 100, subjectShare: 0.5 },
      { subjectId: '地块3', overlayId: '土种2', areaSquareMetres: 200, subjectShare: 1 },
    ],
    piecesTruncated: false,
  });
  // A thousand strips are too many to list. The pieces are then left out altogether, not cut to a
  // first few, and the flag tells this apart from an overlay that found nothing.
  expect(await overlay('strips.geojson', '条')).toMatchObject({ pieces: [], piecesTruncated: true });
});

test('an output is compared with its earlier text, however its path is spelt', async () => {
  const { run } = toolWorkspace({ '成果/试验.csv': '旧表\n' });
  const args = {
    ...FARM_CALLS.design_randomized_block_experiment,
    path: ' .\\成果\\试验.csv ',
    geoJsonPath: ' ',
    blocks: 40,
  };
  const { changes, output } = await run('design_randomized_block_experiment', args);
  // The expected list has one entry, so the blank geoJsonPath must drop out of the change set. The
  // single deletion is the old line 旧表, which proves that the earlier text was found under the
  // tidied path.
  expect(changes).toMatchObject([{ path: '成果/试验.csv', operation: 'modified', deletions: 1, reversible: true }]);
  // 40 blocks of 3 plots make 120. The output lists 100 of them and says that it was cut.
  expect(JSON.parse(output)).toMatchObject({ plots: 120, assignments: { length: 100 }, truncated: true });
});

test.each([
  [{ summaryPath: ' ' }, '缺少工具参数：summaryPath。'],
  [{ sourceCrs: 'EPSG:3857' }, '缓冲分析拒绝使用 EPSG:3857'],
  [{ inputPath: '../samples.geojson' }, '路径超出 Quillfen 项目空间'],
])('the failure of %j leaves no file and lets the run go on', async (more, message) => {
  const { root, run } = toolWorkspace(farmFiles());
  const failure = run('buffer_geojson', { ...FARM_CALLS.buffer_geojson, ...more });
  await expect(failure).rejects.toMatchObject({ nothingDone: true, message: expect.stringContaining(message) });
  // The listing holds folders too, so even an empty folder made for the outputs would fail this.
  expect(readdirSync(root).sort()).toEqual(Object.keys(farmFiles()).sort());
});

test('a stop ends the worker and leaves the outputs as they were', async () => {
  const { root, run, services } = toolWorkspace({ ...farmFiles(), '成果/地形.json': '旧报告' });
  const stop = new AbortController();
  // Wraps the real service, so the change set is truly open when the stop comes. That puts the
  // stop after the capture and inside the worker's run.
  async function beginChangeSet(paths: string[]) {
    const capture = await services.beginChangeSet(paths);
    // The worker starts in this turn of the loop, and needs far longer than one to get to its writes.
    setImmediate(() => stop.abort());
    return capture;
  }
  const stopped = run('derive_terrain_from_dem', FARM_CALLS.derive_terrain_from_dem, { beginChangeSet }, stop.signal);
  await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });
  // Neither of the two rasters may appear, and the old report must keep its text.
  expect(readdirSync(join(root, '成果'))).toEqual(['地形.json']);
  expect(readFileSync(join(root, '成果/地形.json'), 'utf8')).toBe('旧报告');
});
